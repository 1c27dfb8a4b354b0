// A name is blurred late, when the program has long made its copies, and the whole computer is searched for it.

import { existsSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { sopsIn } from '../support/documents-room.ts';
import { hasRedPixel } from '../support/exported-files.ts';
import { lightboxOn } from '../support/lightbox.ts';
import { drawing, makeDocx, paragraph } from '../support/office-files.ts';
import { LONG } from '../support/patience.ts';
import { sopStep, writeProcess } from '../support/process-room.ts';
import { orderScreen, SUPPLIER } from '../support/reading.ts';
import { granted } from '../support/reviewer.ts';
import { says as modelSays, startScriptedModel } from '../support/scripted-model.ts';
import { createSearch, filesBelow, type Piece } from '../support/searching.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startTestService } from '../support/test-service.ts';
import { answerDialog } from './dialogs.ts';
import { startSignedIn } from './first-steps.ts';
import { startWithCapture } from './left-capture.ts';
import { newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Puts a name or a red square into pictures, blurs it through the program's own windows, and then
 * looks at what is left on the disk. Three of the tests let the program quit first, so that its
 * last writes are included, and then search all files below the home folder, the later requests to
 * the model and the program's output. The other two kill the program at a chosen moment and look
 * for red pixels in the SOP's pictures. Where places are expected to be free of the name, the
 * order number often serves as a counter-check that the search can read them.
 */
const NAME = /northgate/i;
/**
 * This number is not blurred. Finding it in a place proves that the search could have found the
 * name there too.
 */
const ORDER_NUMBER = /488171/;

const redSquare = (color: [number, number, number]): Promise<Buffer> =>
  sharp(pngPicture(480, 270, [255, 255, 255]))
    .composite([{ input: pngPicture(24, 24, color), left: 192, top: 54 }])
    .png()
    .toBuffer();

/** A box over the red square of that step's picture, on this step alone. */
async function blurSquare({ page }: Program, step: number): Promise<void> {
  const box = lightboxOn(page);
  await box.open(step);
  await box.control('Blur').click();
  await box.dialog.getByText('Here', { exact: true }).click();
  // The square covers 192 to 216 of 480 across, which is 40 to 45 percent, and 54 to 78 of 270
  // down, which is 20 to 29. The drag from 36, 15 to 49, 35 encloses it with a margin.
  await box.drag([36, 15], [49, 35]);
  // The cover must be there before Done, or the box might close without the blur.
  await box.dialog.locator('button.blur-cover').waitFor(LONG);
  await box.control('Done').click();
}

/**
 * Exports the open SOP under the proposed name and gives back the file name without its folder,
 * which is how the results are compared later.
 */
async function exportAs(program: Program, format: RegExp): Promise<string> {
  const { page } = program;
  await screenOf(page).button('Export').click();
  await page.getByRole('radio', { name: format }).check();
  // The pattern wants a word after Export, so it does not match the button that opened this page.
  await page.getByRole('button', { name: /^Export \w/ }).click();
  const field = (await program.dialog()).getByLabel('Path');
  await expect.poll(() => field.inputValue()).not.toBe('');
  const file = await field.inputValue();
  // Enter can close the dialog before the key press has returned. The message below tells whether
  // the export worked.
  await field.press('Enter').catch(() => {});
  await page.getByText(`Exported to ${file}`).waitFor(LONG);
  return path.basename(file);
}

test('a blurred name is left only where its user was told', async () => {
  const model = await startScriptedModel(() => modelSays('Changed a step.'));
  const computer = await newComputer({ service: await startTestService({ model: model.setting }) });
  // The second picture is removed on the way, so that no blur ever meets its copy in the cache.
  const steps = [
    { instruction: `Open the order of ${SUPPLIER}.`, picture: await orderScreen() },
    { instruction: 'Check it.', picture: await orderScreen(8) },
  ];
  const sop = await writeSop(path.join(computer.library, 'goods.ostrel'), { title: `Goods of ${SUPPLIER}`, steps });
  // The process refers to the SOP, so whatever it keeps of it is searched as well.
  writeProcess(computer.library, 'week', { steps: [sopStep(sop)] });
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, says, step } = screenOf(page);

  await page.getByRole('option', { name: 'Goods of' }).click();
  // Exported before the blur. The program cannot take this file back, so it is expected to show
  // the name at the end.
  const earlier = await exportAs(program, /HTML/);
  await button('Pop-Out').click();
  // A second window holds the uncovered content too, and its text is awaited so that it has really
  // loaded.
  await (await program.windowAt(loadableUrl('ostrel-app://app/popout/'))).getByText('Check it.').waitFor();

  await button('Version').click();
  await page.getByRole('menuitem', { name: 'New minor version v1.1, from this SOP' }).click();
  await says(/^New version/);
  await step(2).getByRole('button', { name: 'Delete step' }).click();
  await page.getByRole('tab', { name: 'Blurs' }).click();
  await page.getByLabel('Text to blur').fill(SUPPLIER);
  await page.keyboard.press('Enter');
  // The two places are the title and the first step. The deleted step only said "Check it."
  await button(`Replace ${SUPPLIER} in the text, 2 places`).click();
  // The step shows an embedded JPEG once its picture is covered. Done has to wait for that.
  await page.locator('img[alt="Step 1"][src^="data:image/jpeg"]').waitFor(LONG);
  await button('Done').click();
  await says('Earlier versions still show what you blurred.');

  const exports = [];
  // One after the other, because each export answers a save dialog of its own.
  for (const format of [/PDF/, /Word/, /HTML/, /Markdown/]) exports.push(await exportAs(program, format));
  // Of the version that still shows it, a copy comes into the cache again.
  const { versions } = granted(await program.bridge('lineageHistory', sop.id));
  // Not awaited here: the call ends only after its save dialog is answered, so waiting now would
  // hang. The first version listed is v1.0, as the file name checked below shows.
  const again = program.bridge('documentExportHtml', sop.id, undefined, undefined, false, false, versions[0]?.id);
  await answerDialog(program, 'Save');
  granted(await again);
  await page.getByRole('listitem', { name: 'v1.0' }).getByRole('button', { name: 'Delete' }).click();
  await says('It goes to the Trash');
  await button('Delete version').click();
  await page.getByRole('listitem', { name: 'v1.0' }).waitFor({ state: 'detached' });
  // The list is evaluated from left to right, so faults are read after the program has ended.
  expect([await program.quit(), program.faults]).toEqual([0, []]);

  const told = JSON.stringify([model.requests.map(({ body }) => body), program.output()]);
  const everything: Piece[] = [...filesBelow(computer.home), ['requests and output', Buffer.from(told)]];
  const placesThatShow = createSearch();
  const showing = await placesThatShow(NAME, everything);
  // The Trash is left out because the user was told that the version goes there. Any other place
  // would show up here by its file name.
  expect(showing.filter((place) => !place.includes('Trash')).map((place) => path.basename(place))).toEqual([
    earlier,
    'goods_v1.0.html',
  ]);
  // The search does see into every kind of export.
  const legible = (await placesThatShow(ORDER_NUMBER, everything)).join();
  // Markdown keeps its pictures in a folder beside the text, so for a name ending in .md the
  // folder ending in _images is looked up. An export in which the number cannot be read stays in
  // the list and fails the test.
  expect(exports.filter((name) => !legible.includes(name.replace('.md', '_images')))).toEqual([]);
});

test('Done covers each photo for good, whatever happened to its step, and before its blur is forgotten', async () => {
  const computer = await newComputer();
  const file = path.join(computer.library, 'goods.ostrel');
  await writeSop(file, {
    title: 'Receive goods',
    steps: [{ instruction: 'One.', picture: await redSquare([255, 0, 0]) }],
  });
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, step, edit, addPhoto } = screenOf(page);
  // Reads the SOP afresh from the disk on each call and gives one answer per picture, so a file
  // without pictures gives an empty list.
  const redInFile = async () => Promise.all([...(await readSop(file)).pictures.values()].map(hasRedPixel));
  async function blur(number: number) {
    await blurSquare(program, number);
    await page.locator(`img[alt="Step ${number}"][src^="data:image/jpeg"]`).waitFor(LONG);
  }

  await edit('Receive goods');
  await blur(1);
  await button('+ Image').last().click();
  await page.keyboard.insertText('Two.');
  // A slightly different red makes this a different picture from the first, while it still counts
  // as red.
  await addPhoto(2, await redSquare([255, 30, 1]));
  await blur(2);
  // The page already shows both blurs, but until Done the file keeps the uncovered photos.
  await expect.poll(redInFile, LONG).toEqual([true, true]);

  // The second step goes first, because deleting the first would turn the second into step 1.
  await step(2).getByRole('button', { name: 'Delete step' }).click();
  await step(1).getByRole('button', { name: 'Delete step' }).click();
  // With both steps deleted the file holds no pictures, so the photos that Undo brings back have
  // to be written anew.
  await expect.poll(redInFile, LONG).toEqual([]);
  await button('Undo').click();
  await button('Undo').click();
  await expect.poll(redInFile, LONG).toEqual([true, true]);

  const kept = path.join(computer.userData, 'unwritten_blurs.json');
  // Blurs that are not yet in the photos are kept in this file, apart from the SOP.
  await expect.poll(() => existsSync(kept)).toBe(true);
  await button('Done').click();
  // Looks every two milliseconds and kills the program as soon as the kept blurs are gone. If they
  // were forgotten before the photos were covered, red would be left in the file.
  while (existsSync(kept)) await new Promise((resolve) => setTimeout(resolve, 2));
  await program.kill();
  expect(await redInFile()).toEqual([false, false]);
});

test('a photo whose edit a full disk and a kill kept from its file comes back in a copy, and so does its blur', async () => {
  // The library lies in a folder of its own, so that the file that switches the fault on can lie
  // beside it and not in it.
  const drive = tempFolder({ 'library/notes.txt': '' });
  const [library, fault] = [path.join(drive, 'library'), path.join(drive, 'fault')];
  const disk = { FAULT_FILE: fault, FAULT_FOLDER: library };
  const computer = await newComputer({
    library,
    env: { NODE_OPTIONS: `--import ${import.meta.resolve('./faulty-disk.ts')}`, ...disk },
  });
  await writeSop(path.join(library, 'goods.ostrel'), { title: 'Receive goods', steps: ['One.'] });
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, edit, addPhoto, says } = screenOf(page);
  await edit('Receive goods');
  await button('+ Image').last().click();
  await page.keyboard.insertText('Two.');
  // The fault starts only now, when the SOP is open and its second step exists, so the photo is
  // what cannot reach the file.
  writeFileSync(fault, 'full');
  await addPhoto(2, await redSquare([255, 30, 1]));
  await blurSquare(program, 2);
  await says('Couldn’t save');
  // The user data folder lies outside the faulty one, so the blur can still be kept there.
  await expect.poll(() => existsSync(path.join(computer.userData, 'unwritten_blurs.json'))).toBe(true);
  await program.kill();

  // The disk has to work again before the next start, or the copy could not be written either.
  rmSync(fault);
  const again = await computer.start();
  const copies = async () => (await sopsIn(library)).filter(({ manifest }) => manifest.kept_copy);
  await expect.poll(copies, LONG).toHaveLength(1);
  const [copy] = await copies();
  expect(copy?.manifest.steps.map(({ instruction }) => instruction)).toEqual(['One.', 'Two.']);
  // Only the second step has a photo, hence one answer. It is still uncovered in the copy.
  expect(await Promise.all([...(copy?.pictures.values() ?? [])].map(hasRedPixel))).toEqual([true]);
  // The kept blur has followed the photo to the copy's new id, where exactly one is restored.
  expect(await again.bridge('stepBlurOpen', 'sop', `${copy?.manifest.id}`)).toEqual({ ok: true, restored: 1 });
});

test('a name that came with a Word file and was blurred in Review is left nowhere', async () => {
  // The scripted answer has the name in the title and in its one step, which makes the two places
  // replaced below.
  const made = { title: `Order from ${SUPPLIER}`, steps: [{ instruction: `Call ${SUPPLIER}.`, from: [1, 2, 3] }] };
  const model = await startScriptedModel(() => modelSays(made));
  const computer = await newComputer({ service: await startTestService({ model: model.setting }) });
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, approve } = screenOf(page);

  await button('New SOP').first().click();
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button('Upload').click()]);
  const buffer = await makeDocx(paragraph(`Call ${SUPPLIER}.`, drawing('p')), { pictures: { p: await orderScreen() } });
  await chooser.setFiles({ name: 'order.docx', mimeType: 'application/octet-stream', buffer });
  await button('Submit to AI').click();
  await button('Open').click(LONG);
  // The first request had to carry the name, as nothing was blurred yet. Only requests after this
  // point are held against the program.
  const sentBefore = model.requests.length;
  await button('Edit').click();
  await page.getByRole('tab', { name: 'Blurs' }).click();
  await page.getByLabel('Text to blur').fill(SUPPLIER);
  await page.keyboard.press('Enter');
  await button(`Replace ${SUPPLIER} in the text, 2 places`).click();
  await page.locator('img[alt="Step 1"][src^="data:image/jpeg"]').waitFor(LONG);
  await approve();
  expect([await program.quit(), program.faults]).toEqual([0, []]);

  const told = JSON.stringify([model.requests.slice(sentBefore).map(({ body }) => body), program.output()]);
  const everything: Piece[] = [...filesBelow(computer.home), ['requests and output', Buffer.from(told)]];
  // No place is excepted here, not even the Trash: the uploaded file, its picture and the first
  // draft must leave nothing behind.
  expect(await createSearch()(NAME, everything)).toEqual([]);
});

test('what is made of screenshots on which a name was blurred never shows it', async () => {
  // Pictures are answered with one step each. Text without pictures comes back as it was sent, so
  // a name in a request would also return into the result.
  const model = await startScriptedModel(({ pictures, text }) =>
    modelSays(pictures.length > 0 ? { steps: pictures.map(() => ({ instruction: 'Check the order.' })) } : text),
  );
  const computer = await newComputer({ service: await startTestService({ model: model.setting }) });
  const stock = await writeSop(path.join(computer.library, 'stock.ostrel'), { title: 'Stock', steps: ['Count it.'] });
  const program = await startWithCapture(computer, 2);
  const { page, bridge } = program;
  const { button } = screenOf(page);

  await page.getByLabel('Text to blur').fill(SUPPLIER);
  await page.keyboard.press('Enter');
  await button(`Replace ${SUPPLIER} in the text, 1 place`).click();
  // Nothing is built from the screenshots until the program reports that they are clear.
  await expect.poll(() => bridge('stepBlurGate'), LONG).toMatchObject({ state: 'clear' });

  // Only the first screenshot is used by hand. The second stays behind for the merge further down.
  const [frame] = (await bridge('captureStatus')).frames;
  const sequence = [{ kind: 'frame', key: frame?.image_path ?? '' } as const];
  const byHand = granted(await bridge('captureBuildManual', { sequence }));
  granted(await bridge('arrivalsAdmit', byHand.id));
  const added = { source: { kind: 'capture' }, anchor: null } as const;
  // The screenshot that was left is looked through once more.
  const adding = async () =>
    granted(await bridge('documentMergeContent', { targetId: stock.id, sources: [added], versionMode: 'edit' }));
  // A refusal makes granted throw, and waitFor then tries again until the merge is accepted once.
  await vi.waitFor(adding, LONG);
  const source = { kind: 'reprocess', targetId: stock.id } as const;
  const anew = { targetId: stock.id, source, mode: 'replace', versionMode: 'newVersion' } as const;
  const { id } = granted(await bridge('documentMergeContent', anew));
  granted(await bridge('lineageMerge', id, byHand.id, 'Ada'));
  // Started without waiting, since the export needs its save dialog answered before it can end.
  const translating = bridge('exportDocx', { slug: id, lang: 'de' });
  await answerDialog(program, 'Save');
  granted(await translating);

  const step = { type: 'sop', ref_lineage_id: stock.id, title_snapshot: 'Stock', added_at: '' } as const;
  const week = { title: 'Week', intro: null, steps: [step], author: '', department: '', createdAt: '' };
  granted(await bridge('arrivalsProcessAdmit', granted(await bridge('processSave', week)).id));
  const [place] = granted(await bridge('processContaining', stock.id)).processes;
  // Stops with a clear message if the process was not admitted, and lets the compiler treat the
  // place as present below.
  if (!place) throw new Error('the process is not in the library');
  const packing = bridge('processExportSignoff', {
    ...place,
    forWhom: 'Bo',
    format: 'html',
    mode: 'package',
    openFolder: false,
  });
  await answerDialog(program, 'Save');
  granted(await packing);
  expect([await program.quit(), program.faults]).toEqual([0, []]);

  const told = JSON.stringify([model.requests.map(({ body }) => body), program.output()]);
  const everything: Piece[] = [...filesBelow(computer.home), ['requests and output', Buffer.from(told)]];
  const placesThatShow = createSearch();
  expect(await placesThatShow(NAME, everything)).toEqual([]);
  const legible = (await placesThatShow(ORDER_NUMBER, everything)).join();
  // The order number must be readable in each of these kinds of place, so the empty result above
  // does not come from a search that sees nothing.
  for (const place of ['.ostrel ', '.docx', '.html', 'requests']) expect(legible).toContain(place);
});
