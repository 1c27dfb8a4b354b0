/*
 * Puts photos into the steps of an SOP by each way a user has: dropping, pasting and choosing a
 * file. The outcome is read where it ends up, in the document or the saves that the fake main
 * process received, and mostly compared as a whole data URL, so a changed byte would show. Several
 * tests slow down or take over a piece of the browser, such as the file reader or the file
 * chooser, and have to do so before the photo is handed in.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { tempFolder } from '../support/temp-folder.ts';
import { drop, openEditor } from './editor-window.ts';

const SAMPLES = join(import.meta.dirname, '../../src/pages/screens/account/sample');
const [LIST, DETAIL] = [join(SAMPLES, 'portal-list.png'), join(SAMPLES, 'portal-detail.png')];
const REFUSED = 'That file isn’t a picture that Ostrel can show.';

const dataUrlOf = (path: string) => `data:image/png;base64,${readFileSync(path, 'base64')}`;
const zoneOf = (step: Locator) => step.getByRole('button', { name: 'Add a photo to this step' });
/**
 * Only the width varies, so the same drawing serves as a picture that is accepted at 16 and
 * refused at 70,000.
 */
const svg = (width: number) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="9"><rect width="9" height="9"/></svg>`;

test('of two dropped files the first is taken, byte for byte', async () => {
  const { step, file } = await openEditor();
  await drop(zoneOf(step(2)), [DETAIL, LIST]);
  await expect.poll(() => file.doc.steps.map(({ image_data }) => image_data)).toEqual([null, dataUrlOf(DETAIL)]);
});

test('other kinds of picture become a PNG, and what cannot be drawn is refused', async () => {
  const { page, step, file, button } = await openEditor();
  const folder = tempFolder();
  const fileWith = (name: string, content: string) => {
    writeFileSync(join(folder, name), content);
    return [join(folder, name)];
  };
  // Three ways to fail: no picture by name or content, a picture by name only, and a real one of a
  // size that is refused. Each must leave the zone ready for the next, as all go to the same step.
  for (const [name, content] of Object.entries({ 'notes.txt': 'x', 'broken.png': 'x', 'endless.svg': svg(70_000) })) {
    await drop(zoneOf(step(1)), fileWith(name, content));
    await page.getByText(REFUSED).waitFor();
    await step(1).getByText('Drop or paste a photo').waitFor();
  }
  // A refused file must not leave an entry in the history that undoes nothing.
  expect(await button('Undo').isDisabled()).toBe(true);
  await drop(zoneOf(step(1)), fileWith('drawing.svg', svg(16)));
  // "iVBOR" is how the PNG signature begins in base64, so this looks at the content and not just
  // at the declared type.
  await expect.poll(() => file.doc.steps[0]?.image_data).toMatch(/^data:image\/png;base64,iVBOR/);
});

test('Back waits for a photo that is still being read', async () => {
  const { page, step, file, button } = await openEditor();
  // Each read now starts only when the page receives "drive-answers", which stands for a slow
  // drive. The patch has to be in place before the drop, as a read already begun would not be
  // held.
  await page.evaluate(() => {
    const read = FileReader.prototype.readAsDataURL;
    FileReader.prototype.readAsDataURL = function (blob) {
      addEventListener('drive-answers', () => read.call(this, blob), { once: true });
    };
  });
  await drop(zoneOf(step(1)), [LIST]);
  await step(1).getByText('Adding the photo…').waitFor();
  await button('Back').click();
  await page.getByText('Saving…').waitFor();
  // The event is sent again on each round and the Back button counted afterwards; it is gone once
  // the editor has closed.
  await expect
    .poll(() => page.evaluate(() => dispatchEvent(new Event('drive-answers'))).then(() => button('Back').count()))
    .toBe(0);
  expect(file.doc.steps[0]?.image_data).toBe(dataUrlOf(LIST));
});

test('a pasted picture goes to the zone under the pointer, and pasted text to the field', async () => {
  const { page, step, file, field, saved } = await openEditor();
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  // Focus and pointer are put on different steps on purpose, so that the result tells which of the
  // two decided.
  await field('Step 1 tip').click();
  await zoneOf(step(2)).hover();
  const pastePicture = async (besides: Record<string, string>) => {
    await page.evaluate(async (texts) => {
      const canvas = new OffscreenCanvas(8, 8);
      canvas.getContext('2d')?.fillRect(0, 0, 8, 8);
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob(), ...texts })]);
    }, besides);
    await page.keyboard.press('Control+v');
  };
  // As a spreadsheet copies its cells.
  await pastePicture({ 'text/plain': 'Words.' });
  // With no text beside it the picture goes to step 2, under the pointer, although the tip of step
  // 1 still has the focus.
  await pastePicture({});
  await step(2).getByRole('img', { name: 'Step 2' }).waitFor();
  // Now the pointer is over no photo zone, so the same picture must go nowhere; step 1 is expected
  // to stay without one.
  await field('Title').hover();
  await page.keyboard.press('Control+v');
  await saved();
  expect(file.doc.steps).toMatchObject([{ notes: 'Words.', image_data: null }, { image_data: expect.any(String) }]);
});

test('a chosen photo arrives, however long the choosing took', async () => {
  const { page, step, file } = await openEditor();
  const browser = await page.context().newCDPSession(page);
  await browser.send('Page.enable');
  await browser.send('Page.setInterceptFileChooserDialog', { enabled: true });
  // The listener is set before the click, or the event could pass unheard.
  const asked = new Promise<{ backendNodeId?: number }>((ask) => browser.once('Page.fileChooserOpened', ask));
  await zoneOf(step(1)).click();
  const { backendNodeId } = await asked;
  // Playwright's own chooser would keep the input alive.
  await browser.send('HeapProfiler.collectGarbage');
  await browser.send('DOM.setFileInputFiles', { files: [DETAIL], backendNodeId });
  await expect.poll(() => file.doc.steps[0]?.image_data).toBe(dataUrlOf(DETAIL));
});

test('a photo is replaced and removed, and Undo brings back the file that the package no longer has', async () => {
  const { page, step, button, saves, saved } = await openEditor({ steps: [{ frame_path: '/frames/portal-list.png' }] });
  const lastSaved = () => saves().at(-1)?.data.steps[0];
  await button('View step 1 full size').click();
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button('Replace photo…').click()]);
  await chooser.setFiles(DETAIL);
  await expect.poll(lastSaved).toMatchObject({ image_data: dataUrlOf(DETAIL), replaces_photo: true });
  await button('Delete').click();
  await page.getByRole('group', { name: 'Confirm deleting this photo' }).getByText('Delete', { exact: true }).click();
  // The deleted photo takes its buttons with it, so the focus must move to the empty zone for
  // keyboard users to go on.
  await expect.poll(() => zoneOf(step(1)).evaluate((zone) => zone.matches(':focus'))).toBe(true);
  await expect.poll(lastSaved).toMatchObject({ photo_removed: true, frame_path: '', image_data: null });

  // The first Undo takes back the deletion and the second the replacement, which leads from no
  // photo through the detail picture to the list picture.
  await button('Undo').click();
  await button('Undo').click();
  await saved();
  // The photo comes back as its full content and not as a `frame_path`, since that file is no
  // longer in the package.
  expect(lastSaved()).toMatchObject({ image_data: dataUrlOf(LIST), replaces_photo: true });
});

test('pictures are fetched again when the SOP is opened again, but not after one’s own saves', async () => {
  const { step, button, field, saved, saves } = await openEditor({
    steps: [{ frame_path: '/frames/portal-list.png' }],
  });
  const address = () => step(1).getByRole('img', { name: 'Step 1' }).getAttribute('src');
  const first = await address();
  await field('Step 1 tip').fill('Mine.');
  // One save must have reached the main process before the addresses are compared; otherwise they
  // would be equal simply because nothing had happened yet.
  await expect.poll(saves).toHaveLength(1);
  await saved();
  expect(await address()).toBe(first);

  await button('Done').click();
  await button('Edit').click();
  await field('Title').waitFor();
  // A new address makes the browser fetch the picture again instead of showing the one it
  // remembers.
  expect(await address()).not.toBe(first);
});
