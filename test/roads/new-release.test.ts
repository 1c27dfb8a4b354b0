// What a release does around the work itself: it updates, sets a Mac up, and takes over what an older one remembered.

import { chmodSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { SCREEN_BROWSER_FOLDER } from '../../src/desktop/browser/browsers.ts';
import { RENDERER_INDEX_URL } from '../../src/main/shell/pages/app-scheme.ts';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { storeAsFilePage } from '../support/old-page-storage.ts';
import { putFiles } from '../support/temp-folder.ts';
import { startUpdateFeed } from '../support/update-feed.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { everyDraftIn, screenOf } from './screen.ts';

/** Each permission is granted while a file of its name lies in the working folder. */
const OSASCRIPT = `#!/bin/sh
case "$*" in
  *ScreenCapture*) [ -e screen ] && echo true || echo false ;;
  *Trusted*) [ -e access ] && echo true || echo false ;;
  *) [ -e events ] ;;
esac`;

// The program runs twice. The first run gets the update ready and just quits, the second asks for
// the restart with a freshly typed step still open.
test('an update is not installed by quitting, but on request, after the open SOP is saved', async () => {
  const feed = await startUpdateFeed();
  feed.publish();
  const computer = await newComputer({ env: { OSTREL_RELEASE: feed.releaseFile } });
  let program = await startSignedIn(computer);
  await screenOf(program.page).button('Update Available').click();
  await screenOf(program.page).button('Restart to Update').waitFor();
  expect(await program.quit()).toBe(0);

  program = await computer.start();
  const { button, startBlank } = screenOf(program.page);
  // Asks for the update at once, so the test need not wait for the program to look by itself.
  await program.bridge('checkForUpdates');
  await button('Update Available').click();
  await startBlank('Clean the vat');
  await button('+ Text').last().click();
  await program.page.keyboard.type('Stop the line.');
  // Checked in the second run, so it covers both the quitting and the new start: neither may have
  // installed anything.
  expect(feed.installed()).toBeNull();
  // The program may close its page before the click has returned, so the click's failure is
  // ignored. The exit code below is what counts.
  await button('Restart to Update')
    .click()
    .catch(() => {});
  expect(await program.ended).toBe(0);
  // Polled, because the installer may report only after the program has ended.
  await expect.poll(feed.installed).toBe('stable --silent --restart');
  // One draft with one step: the text typed just before the restart was not lost.
  expect(await everyDraftIn(computer.library)).toEqual([['Stop the line.']]);
});

test('on a Mac the wizard leads through its three permissions to the main window', async () => {
  const computer = await newComputer({ entry: path.join(import.meta.dirname, 'as-on-a-mac.ts') });
  const { home } = computer;
  // The script asks only whether the file exists, so an empty one will do, and a permission once
  // granted outlasts the restart.
  const grant = (permission: string) => putFiles(home, { [permission]: '' });
  putFiles(home, { osascript: OSASCRIPT, screencapture: '#!/bin/sh\n: > "$3"; : > warmed-up' });
  // Without the right to execute, neither script could be run as a command.
  for (const tool of ['osascript', 'screencapture']) chmodSync(path.join(home, tool), 0o700);
  async function startWizard() {
    const program = computer.launch();
    const page = await program.windowAt(loadableUrl('ostrel-app://setup/setup.html'));
    await screenOf(page).button('Begin Setup').click();
    return { program, page, ...screenOf(page) };
  }

  let { program, page, button, says } = await startWizard();
  // No events file exists yet, so the script's last branch fails and the wizard reports a denial.
  // After the grant the same button succeeds.
  await button('Ask macOS').click();
  await says('That permission got denied. Click 1 to try again.');
  grant('events');
  await button('Ask macOS').click();
  await button('Open System Settings').click();
  // The first Continue comes before the grant and must only bring the hint. The second, after it,
  // leads on to screen recording.
  await button('Continue').click();
  await says('then click 2 again.');
  grant('access');
  await button('Continue').click();
  await button('Allow Screen Recording').click();
  await says('Switched on? Click 3 to continue.');
  await expect.poll(() => existsSync(path.join(home, 'warmed-up'))).toBe(true);
  // The trial picture must be cleared from the temporary folder before the restart.
  await expect.poll(() => readdirSync(path.join(home, 'tmp')).join()).not.toContain('warmup');
  await button('Restart Ostrel')
    .click()
    .catch(() => {});
  expect(await program.ended).toBe(0);
  await expect.poll(() => existsSync(path.join(home, 'restarted'))).toBe(true);

  // The parentheses make this an assignment to the existing variables. The old helpers belong to a
  // window that is gone.
  ({ program, page, button, says } = await startWizard());
  await says('Already on. Click 1 to continue.');
  await button('Continue').click();
  await says('Already on. Click 2 to continue.');
  // Granted only now, so the first run ended without it and the third step finds it already on.
  grant('screen');
  await button('Continue').click();
  await says('Already on. Click 3 to continue.');
  await button('Continue')
    .click()
    .catch(() => {});
  await (await program.windowAt(loadableUrl(RENDERER_INDEX_URL))).getByLabel('I have read and agree').waitFor();
  await expect.poll(() => page.isClosed()).toBe(true);
});

test('what the pages of an older release remembered is there when the first screen shows', async () => {
  const computer = await newComputer();
  // Written before the first start. The key has letters inside Latin-1 and the value a sign
  // outside it, so both kinds of text must survive the move.
  await storeAsFilePage(path.join(computer.userData, SCREEN_BROWSER_FOLDER), {
    ostrel_dark_mode: 'true',
    'ostrel.größe': '→',
  });
  const { page } = await computer.start();
  await page.locator('body.dark').waitFor();
  expect(await page.evaluate(() => localStorage.getItem('ostrel.größe'))).toBe('→');
  const marker = JSON.parse(readFileSync(path.join(computer.userData, 'view-state-moved.json'), 'utf8'));
  // Both entries were found and both were moved, so none was dropped on the way.
  expect(marker).toMatchObject({ done: true, moved: 2, found: 2 });
});
