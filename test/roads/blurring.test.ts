// Hiding a name, in the real program with the real text reader, and looking for it at the other end.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { hasRedPixel, readPdf } from '../support/exported-files.ts';
import { boxOf, lightboxOn } from '../support/lightbox.ts';
import { LONG } from '../support/patience.ts';
import { orderScreen, SUPPLIER, SUPPLIER_BOX, textOn } from '../support/reading.ts';
import { says as modelSays, startScriptedModel } from '../support/scripted-model.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startTestService } from '../support/test-service.ts';
import { startSignedIn } from './first-steps.ts';
import { startWithCapture } from './left-capture.ts';
import { type Computer, newComputer } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Either word alone counts as a find, in any case, so a name that is only half covered still
 * fails.
 */
const NAME = /northgate|packaging/i;

/**
 * Reads the pictures with the text reader and demands two things. The number 488171 must still be
 * legible in each, which proves that the reader worked and that the cover did not swallow the
 * whole picture; and no part of the name may be found. The filled array also fixes how many
 * pictures there must be.
 */
async function expectOnlyTheNameGone(pictures: Uint8Array[], count: number) {
  const texts = await textOn(pictures);
  expect(texts).toEqual(Array(count).fill(expect.stringContaining('488171')));
  expect(texts.join()).not.toMatch(NAME);
}

/**
 * Joins all log files of this computer into one text. The folder carries the numeric user id,
 * which Node does not offer on every platform, hence the optional call.
 */
function logsOf({ home }: Computer): string {
  const folder = path.join(home, 'tmp', `ostrel-${process.getuid?.()}`);
  return readdirSync(folder)
    .map((name) => readFileSync(path.join(folder, name), 'utf8'))
    .join();
}

test('one box hides a name on every screenshot, and the model never gets it', async () => {
  // Four steps answer the four captures, so each screenshot finds a step of its own.
  const steps = ['Open it.', 'Check it.', 'Post it.', 'Print it.'].map((instruction) => ({ instruction }));
  const model = await startScriptedModel(() => modelSays({ title: 'Receive goods', steps }));
  const computer = await newComputer({ service: await startTestService({ model: model.setting }) });
  const program = await startWithCapture(computer, 4);
  const { page } = program;
  const { button } = screenOf(page);

  await page.getByRole('article', { name: 'Capture 1' }).getByRole('button', { name: 'Blur' }).click();
  const picture = page.getByRole('img', { name: 'Screenshot 1' });
  // Until the image is decoded its size may not be settled, and the corner measured next would be
  // wrong.
  await picture.evaluate((image: HTMLImageElement) => image.decode());
  const { x, y } = await boxOf(picture);
  const [left, top, width, height] = SUPPLIER_BOX;
  // The box is added to the picture's corner without scaling, which holds as long as the
  // screenshot is shown at its own size.
  await page.mouse.move(x + left, y + top);
  await page.mouse.down();
  await page.mouse.move(x + left + width, y + top + height);
  await page.mouse.up();
  await page.getByTitle('Click to remove this blur here').first().waitFor();
  await button('Done').click();
  // One box was drawn on the first capture, but all four must be marked. The long wait leaves time
  // for the pictures to be read.
  await expect.poll(() => page.getByText('Redacted').count(), LONG).toBe(4);
  // All that will be sent is there to see, with the part that its step will show.
  expect(await page.locator('.capture-card-frame').count()).toBe(4);
  await button(`Replace ${SUPPLIER} in the text, 1 place`).click();
  await expect.poll(() => page.getByLabel('New 2 text').inputValue()).toBe('Call █████.');

  // Submitting waits until the gate reports clear. Afterwards the captures must be gone, and no
  // PNG may be left in the blur folder.
  await expect.poll(() => program.bridge('stepBlurGate'), LONG).toMatchObject({ state: 'clear' });
  await button('Submit to AI').click();
  await expect.poll(() => readdirSync(path.join(computer.userData, 'captures')), LONG).toEqual([]);
  await expect
    .poll(() => readdirSync(path.join(computer.userData, 'blur'), { recursive: true }).join())
    .not.toMatch(/png/);

  const [file = ''] = readdirSync(computer.library, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.ostrel'),
  );
  const { manifest, pictures } = await readSop(path.join(computer.library, file));
  // Collects the pictures from all requests to the model. Exactly four were sent, while the SOP
  // may hold more than one per step, so the check below covers 4 plus however many are stored.
  const sent = model.requests.flatMap((request) => request.pictures);
  expect([sent.length, pictures.size >= 4]).toEqual([4, true]);
  await expectOnlyTheNameGone([...sent, ...pictures.values()], 4 + pictures.size);
  // Pictures were checked above; this covers the words: the texts sent to the model, the manifest
  // and the logs.
  expect(JSON.stringify([model.requests.map(({ text }) => text), manifest]) + logsOf(computer)).not.toMatch(NAME);
  expect(program.faults).toEqual([]);
});

/** White, with a red square at (40 %, 20 %) and one at (50 %, 60 %), each a twentieth of the width. */
function twoSquares(): Promise<Buffer> {
  const input = pngPicture(24, 24, [255, 0, 0]);
  // On 480 by 270 pixels, 192 is 40 % and 54 is 20 %; 240 is 50 % and 162 is 60 %. The drags in
  // the test below are given in the same percentages.
  const squares = [
    { input, left: 192, top: 54 },
    { input, left: 240, top: 162 },
  ];
  return sharp(pngPicture(480, 270, [255, 255, 255]))
    .composite(squares)
    .png()
    .toBuffer();
}

test('a name typed in an older SOP, and boxes on a photo that is turned, stay out of all that leaves', async () => {
  const library = tempFolder();
  const file = path.join(library, 'goods.ostrel');
  await writeSop(file, {
    title: 'Receive goods',
    warnings: ['Wear gloves.', `${SUPPLIER} delivers at night.`],
    provenance: { procedure_analysis: `An order from ${SUPPLIER}.` },
    steps: [
      { instruction: `Open the order of ${SUPPLIER}.`, image_caption: SUPPLIER, picture: await orderScreen() },
      { instruction: 'Check the seals.', picture: await twoSquares() },
    ],
  });
  const computer = await newComputer({ library });
  const program = await startSignedIn(computer);
  const { page } = program;
  const [{ button, field, edit }, box] = [screenOf(page), lightboxOn(page)];
  await edit('Receive goods');
  await page.getByRole('tab', { name: 'Blurs' }).click();
  await page.getByLabel('Text to blur').fill(SUPPLIER);
  await page.keyboard.press('Enter');
  // The button counts three places although the file names the supplier in four texts: a warning,
  // the analysis, an instruction and a caption. The search through the whole manifest at the end
  // covers the fourth too.
  await button(`Replace ${SUPPLIER} in the text, 3 places`).click();
  await page.locator('img[alt="Step 1"][src^="data:image/jpeg"]').waitFor(LONG);
  // Nothing of it is in the file yet, and the top bar does not pretend otherwise.
  await page.getByRole('banner').getByText('Edited', { exact: true }).waitFor();

  // A held field is typed in as it really is, and a held warning may change its place.
  const instruction = field('Step 1 instruction');
  expect(await instruction.inputValue()).toBe('Open the order of █████.');
  await instruction.press('End');
  await page.keyboard.type(' Now.');
  expect(await instruction.inputValue()).toBe(`Open the order of ${SUPPLIER}. Now.`);
  // The held warning moves from second to first place, and its blur has to move with it: the saved
  // list must read "█████ delivers at night."
  await button('Remove warning 1').click();

  await button('Export').click();
  await page.getByRole('radio', { name: 'PDF Document' }).check();
  await button('Export PDF').click();
  const pathField = (await program.dialog()).getByLabel('Path');
  await expect.poll(() => pathField.inputValue()).toMatch(/\.pdf$/);
  const exported = await pathField.inputValue();
  // Enter closes the dialog's window, which can cut the key press off before it reports back. That
  // error is expected; the notice on the page is the real check.
  await pathField.press('Enter').catch(() => {});
  await page.getByText(`Exported to ${exported}`).waitFor(LONG);
  // A working Undo could bring back the words that still held the name.
  expect(await button('Undo').isDisabled()).toBe(true);

  await box.open(2);
  await box.control('Blur').click();
  await box.dialog.getByText('Here', { exact: true }).click();
  // Covers the first square, which reaches from 40 to 45 % across and from 20 to about 29 % down.
  await box.drag([38, 17], [47, 32]);
  await box.dialog.locator('button.blur-cover').waitFor();
  await box.rotate();
  await box.control('Done').click();
  await box.open(2);
  await box.rotate();
  await box.control('Blur').click();
  await page.mouse.move(...(await box.onScreen([50, 40])));
  await page.mouse.wheel(0, -600);
  await expect.poll(box.zoom).not.toBe('100%');
  // The zoom is animated, and positions measured while it runs would be out of date when the mouse
  // gets there.
  await box.frame.evaluate((frame) => Promise.all(frame.getAnimations({ subtree: true }).map((one) => one.finished)));
  // After two quarter turns the picture stands on its head. The second square, at 50 to 55 %
  // across and 60 to 69 % down, now lies at 45 to 50 % and 31 to 40 %, which is inside this drag.
  await box.drag([43, 29], [52, 42]);
  await expect.poll(() => box.dialog.locator('button.blur-cover').count()).toBe(2);
  expect([await program.quit(), program.faults]).toEqual([0, []]);

  const pdf = await readPdf(readFileSync(exported));
  const { manifest, pictures } = await readSop(file);
  const [order, seals] = manifest.steps?.map((step) => pictures.get(step.frame_path ?? '') ?? Buffer.of()) ?? [];
  // Two steps, two pictures: a third in the package could be an earlier one without its covers.
  expect([pictures.size, manifest.warnings]).toEqual([2, ['█████ delivers at night.']]);
  expect(await hasRedPixel(seals ?? Buffer.of())).toBe(false);
  // Only the first picture of the PDF is read. The second was exported before its boxes were drawn
  // and has no text to look for.
  await expectOnlyTheNameGone([order ?? Buffer.of(), ...pdf.pictures.slice(0, 1)], 2);
  expect(pdf.pages.join()).toContain('Now.');
  expect(JSON.stringify([manifest, pdf.pages]) + logsOf(computer)).not.toMatch(NAME);
  expect(existsSync(path.join(computer.userData, 'blur'))).toBe(false);
});

test('a box, a turn and Done in one breath lose nothing by a kill, whether the pictures were read or not', async () => {
  const library = tempFolder();
  const file = path.join(library, 'goods.ostrel');
  const photos = await Promise.all([0, 1, 2, 3, 4, 5].map(orderScreen));
  await writeSop(file, { title: 'Receive goods', steps: photos.map((picture) => ({ instruction: 'Look.', picture })) });
  const computer = await newComputer({ library });
  const program = await startSignedIn(computer);
  const [{ button, edit }, box] = [screenOf(program.page), lightboxOn(program.page)];
  await edit('Receive goods');
  await box.open(1);
  const [left, top, width, height] = SUPPLIER_BOX;
  // Turns pixels of the 480 by 270 picture into the percentages that drawing expects: 240 and 135
  // become 50 and 50.
  const at = (x: number, y: number): [number, number] => [(x / 480) * 100, (y / 270) * 100];
  await box.draw('Blur', at(left, top), at(left + width, top + height));
  await box.rotate();
  await box.control('Done').click();
  await button('Done').click();
  // A quick machine has read them all by then, and writes the blurs at once.
  const waiting = program.page.getByRole('dialog', { name: 'Reading the pictures for your blurs' });
  await waiting.or(button('Edit')).waitFor(LONG);
  // The kill waits until the first step in the file points to an edited picture. The other five
  // may or may not be finished by then, and the next start has to cope with both.
  await expect.poll(async () => (await readSop(file)).manifest.steps?.[0]?.frame_path, LONG).toMatch(/edited_/);
  await program.kill();

  const again = await computer.start();
  const screen = screenOf(again.page);
  await screen.edit('Receive goods');
  await screen.button('Done').click();
  await screen.button('Edit').waitFor(LONG);
  const { manifest, pictures } = await readSop(file);
  const [first, ...others] = manifest.steps?.map((step) => pictures.get(step.frame_path ?? '') ?? Buffer.of()) ?? [];
  // The first picture was saved with its quarter turn, so it is turned back for the text reader.
  // Its one box must have hidden the name on all six.
  await expectOnlyTheNameGone([await sharp(first).rotate(-90).toBuffer(), ...others], photos.length);
  expect(again.faults).toEqual([]);
});
