// Writing a procedure in the real program, with an eye on the files in the library.

import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { dialogs } from '../support/locators.ts';
import { pngPicture, readSop, type SopDraft, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { instructionsIn, screenOf, sopNamesIn } from './screen.ts';

const RED: [number, number, number] = [200, 30, 40];

/**
 * Writes the SOP into a new library before the program starts, then opens it for editing. The
 * manifest comes back too, so that a test can write a changed version over the same file.
 */
async function editExisting(draft: SopDraft, folder = '') {
  const library = tempFolder();
  // `path.join` passes over an empty folder name, so without one the file lies in the library
  // itself.
  const file = path.join(library, folder, 'vat.ostrel');
  mkdirSync(path.dirname(file), { recursive: true });
  // The draft is spread last and may replace the title, but the edit below looks for "Clean the
  // vat".
  const manifest = await writeSop(file, { title: 'Clean the vat', ...draft });
  const program = await startSignedIn(await newComputer({ library }));
  const screen = screenOf(program.page);
  if (folder) await program.page.getByRole('treeitem', { name: folder }).click();
  await screen.edit('Clean the vat');
  return { ...screen, program, library, file, manifest };
}

test('twenty steps with pictures, sections and warnings are written, undone, left, edited again and cancelled', async () => {
  const computer = await newComputer();
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, field, step, saved, edit, colourOf, startBlank, addPhoto, approve } = screenOf(page);
  await startBlank('Clean the vat');

  const lines: string[] = [];
  async function add(kind: string, text: string) {
    // Buttons of one name can stand in several places; the last one adds at the end. The text that
    // follows goes to whatever has the focus after the click.
    await button(kind).last().click();
    await page.keyboard.insertText(text);
    // Sections and steps are kept in one list in the order they were added: 2 sections and 20
    // steps make the 22 texts that the file must hold.
    lines.push(text);
  }
  for (let number = 1; number <= 20; number++) {
    // Only 1 and 11 leave 1 when divided by 10, so each section comes before ten steps.
    if (number % 10 === 1) await add('+ Section', `From step ${number}`);
    await add(number % 4 === 0 ? '+ Image' : '+ Text', `Do thing ${number}.`);
    // Steps 4, 8, 12, 16 and 20 get a picture, five in all. The step's number is its red value, so
    // a colour tells which step a picture belongs to.
    if (number % 4 === 0) await addPhoto(number, pngPicture(64, 36, [number, 0, 0]));
  }
  await button('+ Add warning').click();
  await page.keyboard.type('Wear gloves 🧤');
  // The deletion is saved before it is undone, so the picture has to find its way back into the
  // file and not just onto the screen. The count of five below proves it.
  await step(4).getByRole('button', { name: 'Delete step' }).click();
  await saved();
  await button('Undo').click();
  await approve();

  const [name = '', ...others] = sopNamesIn(computer.library);
  const file = path.join(computer.library, name);
  // The approval may reach the file a little later than the screen, so the file is asked again
  // until the version is no longer pending.
  await expect.poll(async () => (await readSop(file)).manifest.version_pending).toBe(false);
  const { manifest, pictures } = await readSop(file);
  expect([others, manifest.title, manifest.warnings, pictures.size]).toEqual([
    [],
    'Clean the vat',
    ['Wear gloves 🧤'],
    5,
  ]);
  expect(await instructionsIn(file)).toEqual(lines);

  // These bytes are the measure for Cancel at the end, so they are read before the second edit
  // begins.
  const before = readFileSync(file);
  await edit('Clean the vat');
  expect([await colourOf(4), await colourOf(20)]).toEqual([
    [4, 0, 0],
    [20, 0, 0],
  ]);
  await step(8).getByRole('button', { name: 'Delete step' }).click();
  await field('Step 1 instruction').fill('A mistake.');
  await saved();
  // The mistake must really be in the file here. Otherwise Cancel would have nothing to put back,
  // and the comparison below would prove little.
  expect(await instructionsIn(file)).toContain('A mistake.');
  await button('Cancel').click();
  await button('Discard changes').click();
  await button('Edit').waitFor();
  // Waits for the old text on the page, so that the file and the colour are not looked at too
  // early.
  await step(1).getByText('Do thing 1.').waitFor();
  expect([readFileSync(file).equals(before), await colourOf(8), program.faults]).toEqual([true, [8, 0, 0], []]);
});

test('a captured picture leaves the package with its step, and Undo brings it back byte for byte', async () => {
  const { step, button, field, saved, colourOf, file } = await editExisting({
    steps: [{ instruction: 'Drain.', picture: pngPicture(64, 36, RED) }, 'Rinse.'],
  });
  expect(await colourOf(1)).toEqual(RED);
  await field('Step 2 instruction').fill('Rinse twice.');
  // The text of step 2 was changed first and the step deleted second, so the first Undo brings
  // back the step and the second brings back "Rinse."
  await step(1).getByRole('button', { name: 'Delete step' }).click();
  await saved();
  expect((await readSop(file)).pictures.size).toBe(0);

  await button('Undo').click();
  await button('Undo').click();
  // Leaving the editor and opening it again makes the picture come from what was kept, not from
  // what the editor still held for Undo.
  await button('Done').click();
  await button('Edit').click();
  await field('Title').waitFor();
  expect([await colourOf(1), await instructionsIn(file)]).toEqual([RED, ['Drain.', 'Rinse.']]);
  expect([...(await readSop(file)).pictures.values()]).toEqual([pngPicture(64, 36, RED)]);
});

test('a colleague’s version stays, and the edit goes on in a copy beside it', async () => {
  const { program, field, saved, colourOf, library, file, manifest } = await editExisting({
    steps: [{ instruction: 'Drain.', picture: pngPicture(64, 36, RED) }],
  });
  // Written past the program while its editor is open, with a new date and without the picture, as
  // a colleague's save would arrive.
  await writeSop(file, {
    ...manifest,
    original_frames: [],
    steps: ['Theirs.'],
    updated_at: '2026-02-01T00:00:00.000Z',
  });
  await field('Step 1 instruction').fill('Mine.');
  await program.page.getByText('kept beside it as a copy').waitFor();
  // The second change must go into the copy that the first one made. A further copy would add a
  // third text to the list below and fail the test.
  await field('Step 1 instruction').fill('Mine, and more.');
  await saved();

  const copies = sopNamesIn(library).filter((name) => name !== 'vat.ostrel');
  const texts = await Promise.all([file, ...copies.map((name) => path.join(library, name))].map(instructionsIn));
  // The picture is still shown although the other version dropped it, so the copy has kept its
  // own.
  expect([texts, await colourOf(1)]).toEqual([[['Theirs.'], ['Mine, and more.']], RED]);
});

test('a window that is closed right after a key saves it and asks nothing', async () => {
  const { program, field, file } = await editExisting({ steps: ['Drain'] });
  await field('Step 1 instruction').press('End');
  await program.page.keyboard.press('!');
  // The entries of the array are awaited in order: the program has quit before the file is read.
  // Nothing waits for a save in between, as the closing itself must bring it about.
  expect([await program.quit(), await instructionsIn(file)]).toEqual([0, ['Drain!']]);
});

test('a window whose last words cannot be saved asks once, and closes when they can', async () => {
  const { program, field, button, file, library } = await editExisting({ steps: ['Drain'] }, 'Plant');
  // Rights would not stop root: a file in the folder's place stops everybody.
  const [folder, aside] = [path.join(library, 'Plant'), path.join(tempFolder(), 'Plant')];
  renameSync(folder, aside);
  // With a plain file under the folder's name, no path below it can be written, whoever runs the
  // test.
  writeFileSync(folder, '');
  await field('Step 1 instruction').fill('Drain!');
  await program.askToClose();
  await button('Keep Ostrel open').click();
  await program.page.getByText('Couldn’t save', { exact: true }).waitFor();
  // No dialog is left and the program still runs: the question came once, and the answer was kept
  // to.
  expect([await dialogs(program.page).count(), program.isRunning()]).toEqual([0, true]);

  // The file has to go first, since a folder cannot be renamed onto it. Nothing is typed after
  // this, so "Drain!" must come from the words that were still waiting.
  rmSync(folder);
  renameSync(aside, folder);
  expect([await program.quit(), await instructionsIn(file)]).toEqual([0, ['Drain!']]);
});
