/*
 * Drives the panel where an existing version is changed, through one long session in which each
 * part builds on the rows left by the one before. Clicks, typing and dropped files go in through
 * the page; what comes out is read from the rows, the footer and the capture session of the fake
 * main process. Replies to note saves are held back in the middle, to fix the order in which they
 * arrive.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../support/temp-folder.ts';
import { drop, openEditor } from './editor-window.ts';

test('material lands where the user aims, is numbered as it will be, and the footer offers what can be done', async () => {
  const { page, main, button } = await openEditor();
  const rows = () =>
    page
      .locator('.draft-row')
      .evaluateAll((all) => all.map((row) => `${row.ariaLabel}: ${row.firstChild?.textContent}`));
  await button('Capture').click();
  await page.getByText('Add or remove steps to update this version').waitFor();
  expect([await button('Submit to AI').isDisabled(), await button('Manual').isDisabled()]).toEqual([true, true]);

  // The second insert place lies between the two existing steps, so the screenshot lands there and
  // not at the end.
  await button('+ insert here').nth(1).click();
  await button('Screenshot').click();
  await page.getByLabel('New 1 text').fill('Check the seal.');
  await page.getByRole('article', { name: 'Existing 1' }).getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => main.capture.session.frames[0]?.annotation).toBe('Check the seal.');
  expect(await button('Manual').isEnabled()).toBe(true);

  // The first of two notes is still being saved when the second has been typed.
  const note = page.getByLabel('New 1 text');
  const saving = main.hold('capture-frame-annotate');
  await note.fill('Check the valve.');
  const first = await saving.next();
  // This text is typed while the first save is in flight. Its own save is awaited only after the
  // first has been answered, and the late answer must not bring "Check the valve." back into the
  // field.
  await note.fill('');
  first.release();
  (await saving.next()).release();
  await expect.poll(() => main.capture.session.frames[0]?.annotation).toBe('');
  expect(await note.inputValue()).toBe('');

  await button('+ insert here').last().click();
  const folder = tempFolder({ 'notes.PDF': '', 'archive.zip': '' });
  await drop(page.locator('.draft-sheet'), [join(folder, 'notes.PDF'), join(folder, 'archive.zip')]);
  // A removed step keeps its row but loses its number, so New 1 counts as 1, Existing 2 as 2 and
  // the PDF as 3. The zip adds no row.
  await expect.poll(rows).toEqual(['Existing 1: ', 'New 1: 1', 'Existing 2: 2', 'New 2: 3']);
  await page.getByText('2 new · 1 removed → the current version').waitFor();
  expect(await button('Manual').getAttribute('title')).toBe("Manual isn't available for uploaded files.");
});
