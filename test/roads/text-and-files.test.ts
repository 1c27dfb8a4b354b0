// SOPs from notes and documents in the real program: staged, built, added to, and rewritten from their photos.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { drawing, makeDocx, makePdf, paragraph } from '../support/office-files.ts';
import { says, startScriptedModel } from '../support/scripted-model.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startTestService } from '../support/test-service.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { everyTextIn, screenOf, sopNamesIn } from './screen.ts';

/**
 * Marks one picture, so that colourOf can tell whether it is still with its step after steps have
 * moved or been rewritten.
 */
const RED: [number, number, number] = [200, 30, 40];

/**
 * Adds the capture panel's actions to those of screenOf. Rows are matched by their exact name,
 * because "New 1" would otherwise match "New 10" too.
 */
function panelOn(page: Page) {
  const screen = screenOf(page);
  const row = (name: string) => page.getByRole('article', { name, exact: true });
  return {
    ...screen,
    row,
    async upload(name: string, buffer: Buffer, mimeType = 'application/octet-stream') {
      // Listening starts before the click; a chooser that opened before anyone listened would be
      // missed.
      const [chooser] = await Promise.all([page.waitForEvent('filechooser'), screen.button('Upload').click()]);
      await chooser.setFiles({ name, mimeType, buffer });
      // Waits until the file is listed, so that uploads made one after another keep their order.
      await screen.says(name);
    },
    async reprocess() {
      await screen.button('Reprocess').click();
      // The panel's button and the one that confirms have the same name, so the second is looked
      // for only inside the dialog, whichever of the two roles it has.
      await page
        .getByRole('dialog')
        .or(page.getByRole('alertdialog'))
        .getByRole('button', { name: 'Reprocess' })
        .click();
    },
  };
}

test('a note, a Word file and a picture become one SOP; a PDF goes in before step 2 and a step goes out', async () => {
  const computer = await newComputer();
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, field, row, says: shows, upload, reprocess, colourOf } = panelOn(page);

  await button('New SOP').first().click();
  await upload('gauge.png', pngPicture(), 'image/png');
  const body = paragraph('Drain the vat.', drawing('p')) + paragraph('Scrub the walls.');
  await upload('vat.docx', await makeDocx(body, { pictures: { p: pngPicture(64, 36, RED) } }));
  await button('Note').click();
  await page.keyboard.type('Put on gloves.');
  // The rows are now picture, Word file, note. Dragging the third onto the first gives note,
  // picture, Word file, and the names follow the new positions, so "New 2" below is the picture.
  // Moving it down gives note, Word file, picture, the order of the built steps.
  await row('New 3').getByTitle('Drag to reorder').dragTo(row('New 1'));
  await row('New 2').getByRole('button', { name: 'Move down' }).click();
  await button('Submit to AI').click();

  await screenOf(page).approve();
  // Playwright refuses to click when several elements match, so this also proves that one SOP was
  // made, not three.
  await page.getByRole('listbox').getByRole('option').click();
  const built = ['Put on gloves.', 'Drain the vat.', 'Scrub the walls.', 'Do what this picture shows.'];
  expect(await everyTextIn(computer.library)).toEqual([built]);
  expect(await colourOf(2)).toEqual(RED);

  await button('Edit').click();
  await field('Title').fill('Clean the vat');
  await button('Capture').click();
  // Counting starts at 0, so this is the second gap, between steps 1 and 2.
  await button('+ insert here').nth(1).click();
  await upload('power.pdf', makePdf([{ lines: ['1. Stop the stirrer.', '2. Lock the switch.'] }]));
  await row('Existing 3').getByRole('button', { name: 'Delete' }).click();
  await button('Submit to AI').click();

  await shows('Updated the current version');
  await field('Title').waitFor();
  // Two steps are taken out at index 1 and three put in: the gloves, the two lines of the PDF, the
  // draining, then the picture's step. Scrubbing is the one deleted.
  expect(await everyTextIn(computer.library)).toEqual([
    built.toSpliced(1, 2, 'Stop the stirrer.', 'Lock the switch.', 'Drain the vat.'),
  ]);
  // Two steps now stand before the red picture's step, which moves it from 2 to 4.
  expect([await field('Title').inputValue(), await colourOf(4)]).toEqual(['Clean the vat', RED]);

  const file = path.join(computer.library, sopNamesIn(computer.library)[0] ?? '');
  // Kept to show that a Reprocess refused for want of a key leaves the file the same to the byte.
  const bytes = readFileSync(file);
  await button('Capture').click();
  await reprocess();
  await shows('Reprocessing needs an AI key.');
  expect([readFileSync(file).equals(bytes), program.faults]).toEqual([true, []]);
});

test('with a model, Reprocess writes a new version from the photos, unless it is canceled', async () => {
  const asked = Promise.withResolvers<void>();
  const model = await startScriptedModel(async ({ closed }, at) => {
    asked.resolve();
    // The first request is held until its connection closes, so the import cannot finish before
    // Cancel is pressed. Later requests are answered at once.
    if (at === 0) await closed;
    return says({ steps: [{ instruction: 'Close the red valve.' }] });
  });
  const library = tempFolder();
  const file = path.join(library, 'vat.ostrel');
  // Only the first step has a picture. The second has nothing to be rewritten from and must keep
  // its words.
  await writeSop(file, {
    title: 'Clean the vat',
    steps: [{ instruction: 'Valve', picture: pngPicture(64, 36, RED) }, 'Wait'],
  });
  const service = await startTestService({ model: model.setting });
  const { page } = await startSignedIn(await newComputer({ library, service }));
  const { button, edit, reprocess, says: shows, field, colourOf } = panelOn(page);

  await edit('Clean the vat');
  await button('Capture').click();
  await reprocess();
  const waiting = page.getByRole('dialog', { name: 'Building your SOP' });
  // Cancelling only once the model has been asked makes sure that a request under way is what gets
  // cancelled.
  await asked.promise;
  await waiting.getByRole('button', { name: 'Cancel' }).click();
  await shows('Canceled. What you added is still here.');
  expect(await everyTextIn(library)).toEqual([['Valve', 'Wait']]);
  await reprocess();
  await shows('Reprocessed — saved as version 1.1');
  await field('Title').waitFor();
  expect(await everyTextIn(library)).toEqual([['Close the red valve.', 'Wait']]);
  // The words are new, but the photo they were written from stays with the step.
  expect([(await readSop(file)).manifest.version, await colourOf(1)]).toEqual(['1.1', RED]);
});
