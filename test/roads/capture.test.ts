// Capturing on a screen of its own, with real keys and a real mouse, while another program is in front.

import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { describe, expect, onTestFinished, test } from 'vitest';
import { WRITTEN_BY_RULE } from '../../src/shared/prompt-kinds.ts';
import { activeWindow, startOtherProgram } from '../desktop/other-program.ts';
import { canMakeScreen, startScreen } from '../desktop/virtual-screen.ts';
import { colorAt } from '../support/pictures.ts';
import { says as modelSays, startScriptedModel } from '../support/scripted-model.ts';
import { startTestService, type TestService } from '../support/test-service.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { screenOf } from './screen.ts';
import { captureByKey } from './screenshot-key.ts';

const [RED, BLUE, DESK] = [
  [255, 0, 0],
  [0, 0, 255],
  [0, 0, 0],
];
/**
 * The mail reaches to x 840 and y 560, the sheet begins at 700 and 460. They share 140 by 100
 * pixels at the mail's lower right corner, which the pixel checks rely on.
 */
const MAIL = { x: 200, y: 160, width: 640, height: 400 };
const SHEET = { x: 700, y: 460, width: 500, height: 300 };
const [D_KEY, X_KEY] = [40, 53];

/**
 * Sets up a screen, a signed-in program and another program on it. The resolution is written to
 * the screen before the program starts, so that it finds it there: scale 2 gives 192 dpi. Stopping
 * the screen is registered at once, so it also happens when a later step fails.
 */
async function workingDay({ scale = 1, service }: { scale?: number; service?: TestService } = {}) {
  const screen = await startScreen();
  onTestFinished(screen.stop);
  await screen.run(
    'xprop',
    '-root',
    '-f',
    'RESOURCE_MANAGER',
    '8s',
    '-set',
    'RESOURCE_MANAGER',
    `Xft.dpi:\t${96 * scale}\n`,
  );
  const computer = await newComputer({ service, env: { DISPLAY: screen.display, OSTREL_HEADLESS: '' } });
  const program = await startSignedIn(computer);
  const other = await startOtherProgram(screen);
  // The command is split at spaces, so no single argument may contain one.
  const xdo = (command: string) => screen.run('xdotool', ...command.split(' '));
  const frames = async () => (await program.bridge('captureStatus')).frames;

  return {
    screen,
    computer,
    program,
    other,
    xdo,
    frames,
    capture: (keys: string, meanwhile?: () => Promise<unknown>) =>
      captureByKey({ screen, program, other }, keys, meanwhile),
    /** The sheet lies over a corner of the mail. */
    async openWindows() {
      await other.open('Mail', 'Inbox — Secret (3)', 0xff0000, MAIL);
      return other.open('Sheets', 'Budget', 0x0000ff, SHEET);
    },
    async overlay() {
      const page = await program.windowAt('http://app.ostrel-app.localhost/capture-overlay/');
      // Mouse moves sent before the overlay fills the screen and shows its picture could miss it.
      await page.waitForFunction(() => innerHeight === window.screen.height && document.images[0]?.complete);
      return page;
    },
  };
}

/**
 * Gives the size first and then one colour for each point, in the order asked. Points count from
 * the picture's upper left corner, not the screen's.
 */
async function pictureOf(frame: { image_path: string } | undefined, ...points: [number, number][]) {
  const file = frame?.image_path ?? '';
  const { width, height } = await sharp(file).metadata();
  return [`${width}×${height}`, ...(await Promise.all(points.map((point) => colorAt(file, ...point))))];
}

describe.runIf(canMakeScreen)('a capture session', () => {
  test('is started from another program, survives a restart, and becomes an SOP', async () => {
    const { screen, computer, program, other, xdo, frames, ...day } = await workingDay();
    const { page } = program;
    const { button, says } = screenOf(page);
    const sheet = await day.openWindows();

    // Before a session begins, Ctrl+D still belongs to the other program, which must hear it. Only
    // after Ctrl+Shift+E does the same key take a screenshot.
    await xdo('mousemove 300 250 key ctrl+d');
    await expect.poll(() => other.keysHeard).toContain(D_KEY);
    await xdo('key ctrl+shift+e');
    await says('No captures yet.');

    await day.capture('ctrl+d');
    // The sheet is in front, but the mouse is over the mail, and that is the window taken. Its
    // last pixel is blue because the sheet covers that corner on the screen.
    expect(await pictureOf((await frames())[0], [0, 0], [639, 399])).toEqual(['640×400', RED, BLUE]);
    await page.getByRole('img', { name: 'Capture 1' }).waitFor();
    // xdotool fails when it finds no window, so the error is turned into an empty text and the
    // search goes on. Our window has to be visible again without taking the focus or the top place
    // from the sheet.
    await expect
      .poll(() => screen.run('xdotool', 'search', '--onlyvisible', '--class', 'Ostrel').catch(() => ''))
      .not.toBe('');
    await expect.poll(() => activeWindow(screen)).toBe(sheet);
    const stack = () => screen.run('xprop', '-root', '_NET_CLIENT_LIST_STACKING');
    // The list runs from bottom to top, so the sheet's id must be its last entry.
    await expect.poll(stack).toMatch(new RegExp(`0x${sheet.toString(16)}$`));

    // Whoever goes on typing while a screenshot is taken loses no letter to our window.
    const heard = () => other.keysHeard.filter((key) => key === X_KEY).length;
    let typed = 0;
    await day.capture('ctrl+d', () => {
      // Counted inside the callback, so the sum stays right however often the capture calls it.
      // Eighty keys at 20 ms keep the typing going for about 1.6 seconds.
      typed += 80;
      return xdo(`type --delay 20 ${'x'.repeat(80)}`);
    });
    await expect.poll(heard).toBe(typed);
    await page.getByRole('article', { name: 'Capture 2' }).getByRole('button', { name: 'Remove' }).click();

    await page.getByTitle('Fullscreen').click();
    await day.capture('ctrl+l');
    // In a full screen picture the points are screen positions: 210, 170 is just inside the mail,
    // and 1199, 759 is the sheet's last pixel.
    expect(await pictureOf((await frames())[1], [210, 170], [1199, 759], [1300, 200], [400, 800])).toEqual([
      '1600×1000',
      RED,
      BLUE,
      DESK,
      DESK,
    ]);

    await page.getByTitle('Selection').click();
    await button('Take screenshot').click();
    await day.overlay();
    // Dragged backwards, from the lower right to the upper left, which must give the same kind of
    // selection: 900 − 600 by 660 − 400 is 300×260. Point 99, 59 is screen position 699, 459,
    // still mail; one pixel further the sheet begins.
    await xdo('mousemove 900 660 mousedown 1 mousemove 700 500 mousemove 600 400 mouseup 1');
    await page.getByRole('img', { name: 'Capture 3' }).waitFor();
    expect(await pictureOf((await frames())[2], [99, 59], [100, 60], [299, 0])).toEqual(['300×260', RED, BLUE, DESK]);

    await page.getByLabel('Note for capture 3').fill('Check the total.');
    await page.getByRole('article', { name: 'Capture 3' }).getByRole('button', { name: 'Move up' }).click();
    await page.getByRole('article', { name: 'Capture 1' }).getByRole('button', { name: 'Crop' }).click();
    await button('Reset').click();
    await button('Done').click();
    // Resetting leaves the whole picture as the crop, in fractions of its size and marked as a
    // default, not as a choice of the person.
    await expect
      .poll(async () => (await frames())[0]?.crop_hint)
      .toEqual({ x: 0, y: 0, width: 1, height: 1, source: 'default' });
    const captures = path.join(computer.userData, 'captures');
    // The mask drops the file type and leaves the permission bits. The set folds equal modes
    // together, so one entry remains for the files however many there are, provided they all
    // agree. Folder and files must be open to their owner alone.
    const modes = [captures, ...readdirSync(captures).map((name) => path.join(captures, name))].map(
      (file) => statSync(file).mode & 0o777,
    );
    expect([modes[0], ...new Set(modes.slice(1))]).toEqual([0o700, 0o600]);
    // A kill gives the program no chance to tidy up or save, so the three captures, their order
    // and the note must already be on the disk.
    await program.kill();

    const again = await computer.start();
    const shown = screenOf(again.page);
    await shown.says('3 captures from your last session restored');
    await shown.button('Submit to AI').click();
    await shown.button('Open').click();
    // No model is set up here, so the step's sentence is made from the window title and the
    // program's name, and the SOP says that it was written by rule.
    for (const words of [
      'In “Inbox — Secret (3)” (Mail), do what this picture shows.',
      'Check the total.',
      WRITTEN_BY_RULE,
    ])
      await shown.says(words);
    await again.page.getByRole('img', { name: 'Step 3' }).waitFor();
    expect(readdirSync(captures)).toEqual([]);
    expect([...program.faults, ...again.faults]).toEqual([]);

    const logs = path.join(computer.home, 'tmp', `ostrel-${process.getuid?.()}`);
    const logged = readdirSync(logs).map((name) => readFileSync(path.join(logs, name), 'utf8'));
    // Window titles and notes belong in the SOP, but neither the program's logs nor the service's
    // may repeat them.
    expect([...logged, ...computer.service.logged].join()).not.toMatch(/Secret|Budget|the total/);
  });

  test('takes real pixels on a dense screen, follows a changed shortcut, and is written up by the model', async () => {
    const steps = [{ instruction: 'Open the budget.' }, { instruction: 'Read the mail.' }];
    const model = await startScriptedModel(() => modelSays({ title: 'Check the budget', steps }));
    const { program, xdo, frames, ...day } = await workingDay({
      scale: 2,
      service: await startTestService({ model: model.setting }),
    });
    const { page } = program;
    const { button, says } = screenOf(page);
    await button('Settings').click();
    await button('Record primary shortcut').click();
    await page.keyboard.press('Control+Alt+K');
    // The new key has to be shown in the settings before it is pressed for real, or the old
    // shortcut might still be in force.
    await page.getByRole('region', { name: 'Shortcuts' }).getByText('K', { exact: true }).waitFor();
    await day.openWindows();

    await xdo('mousemove 1000 700 key ctrl+shift+e');
    await says('No captures yet.');
    await day.capture('ctrl+alt+k');
    // The sheet comes out at its full 500×300 pixels; a picture measured in the scaled units would
    // be 250×150.
    expect(await pictureOf((await frames())[0], [0, 0], [499, 299])).toEqual(['500×300', BLUE, BLUE]);

    await button('Take screenshot').click();
    const cancelled = await day.overlay();
    // Listening for the close starts before Escape is sent, since the overlay could otherwise be
    // gone before anyone listens. The next picture is "Capture 2", so the cancelled one left
    // nothing behind.
    await Promise.all([cancelled.waitForEvent('close'), xdo('key Escape')]);
    await button('Take screenshot').click();
    await day.overlay();
    // A click without a drag takes the whole window under the mouse, here the mail.
    await xdo('mousemove 300 250 click 1');
    await page.getByRole('img', { name: 'Capture 2' }).waitFor();
    expect(await pictureOf((await frames())[1], [0, 0], [639, 399])).toEqual(['640×400', RED, BLUE]);

    await button('Submit session').click();
    await button('Submit').click();
    await button('Open').click();
    await says('Read the mail.');
    // The mouse position is told relative to the window and in scaled units: (1000 − 700) / 2 is
    // 150 and (700 − 460) / 2 is 120.
    expect(model.requests[0]?.blocks[0]).toBe('Screenshot 1 — captured in Sheets - Budget (mouse at 150, 120)');

    // The session has ended with its SOP, so the shortcut starts the next.
    await xdo('key ctrl+shift+e');
    await says('No captures yet.');
  });
});
