// Colleagues, disks, crashes and the service do their worst. Nothing is lost, and each time the person is told.

import { existsSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { ADA } from '../support/test-service.ts';
import type { DiskFault } from './faulty-disk.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { everyTextIn, screenOf } from './screen.ts';

const TITLE = 'Clean the vat';
const FIRST_STEP = 'Step 1 instruction';

/**
 * Prepares a signed-in program with a one-step SOP open in the editor. The library lies one level
 * down in the temporary folder, so that a test can rename it away while the fault file beside it
 * stays. NODE_OPTIONS loads the faulty disk into the program ahead of its own code.
 */
async function editing() {
  const drive = tempFolder({ 'library/notes.txt': '' });
  const library = path.join(drive, 'library');
  await writeSop(path.join(library, 'vat.ostrel'), { title: TITLE, steps: ['Drain'] });
  const env = {
    NODE_OPTIONS: `--import ${import.meta.resolve('./faulty-disk.ts')}`,
    FAULT_FILE: path.join(drive, 'fault'),
    FAULT_FOLDER: library,
  };
  const computer = await newComputer({ library, env });
  const program = await startSignedIn(computer);
  const screen = screenOf(program.page);
  await screen.edit(TITLE);
  // The program is another process whose environment is fixed at its start, so a fault is switched
  // on and off through the content of a file.
  const diskIs = (fault: DiskFault | 'well') => writeFileSync(env.FAULT_FILE, fault);
  return { ...screen, computer, program, library, diskIs };
}

test('two people edit one SOP in a shared folder: both texts are kept, and both see that there are two', async () => {
  const ada = await editing();
  const { library, computer } = ada;
  // Ben has a computer of his own but shares the folder and the service. The faulty disk is not
  // loaded for him.
  const bensComputer = await newComputer({ library, service: computer.service });
  const bensProgram = await startSignedIn(bensComputer, { ...ADA, email: 'ben@example.org' });
  const ben = screenOf(bensProgram.page);
  await ben.edit(TITLE);

  // Ada's save must be finished before Ben types, so that it is his edit that meets a changed
  // file.
  await ada.field(FIRST_STEP).fill('Drain slowly');
  await ada.saved();
  await ben.field(FIRST_STEP).fill('Drain fully');
  await ben.says('your edit was kept beside it as a copy');
  // Twelve keys at 80 ms take about a second in both windows at once, so the two texts go on
  // growing side by side after the split.
  await Promise.all([ada, ben].map(({ field }) => field(FIRST_STEP).pressSequentially(', then rinse', { delay: 80 })));
  await Promise.all([ada.back(), ben.back()]);

  // Exactly two texts may remain: no third copy from the later typing, and no leftover of the
  // plain "Drain".
  expect(await everyTextIn(library)).toEqual([['Drain fully, then rinse'], ['Drain slowly, then rinse']]);
  for (const { page, faults } of [ada.program, bensProgram]) {
    await expect.poll(() => page.getByRole('listbox').getByRole('option').count()).toBe(2);
    await page.getByRole('listbox').getByText(/^Copy/).waitFor();
    expect(faults).toEqual([]);
  }
});

test('the library disappears, turns read-only and fills up: each is said, and the words arrive afterwards', async () => {
  const { field, says, saved, library, diskIs } = await editing();
  const away = `${library} unplugged`;
  const troubles = [
    {
      words: 'gone',
      told: 'The library folder can’t be reached',
      begin: () => renameSync(library, away),
      end: () => renameSync(away, library),
    },
    { words: 'locked', told: 'This folder is read-only', begin: () => diskIs('read-only'), end: () => diskIs('well') },
    { words: 'full', told: 'There isn’t enough free space', begin: () => diskIs('full'), end: () => diskIs('well') },
  ];
  // The trouble begins before the typing, so the save runs into it. After it ends nothing more is
  // typed: the program has to try again by itself. Each round writes different words, so the text
  // of an earlier round cannot pass for a new save.
  for (const { words, told, begin, end } of troubles) {
    begin();
    await field(FIRST_STEP).fill(`Written while ${words}`);
    await Promise.all([says(told), says('Couldn’t save')]);
    end();
    await saved();
    expect(await everyTextIn(library)).toEqual([[`Written while ${words}`]]);
  }
});

test('a library that is unplugged is not shown as empty, and no new SOP makes a folder in its place', async () => {
  const { back, button, says, program, library } = await editing();
  const stale = program.page.getByText('your library as it was last seen');
  await back();
  // The folder goes while the list is on the screen. The SOP must stay listed, together with the
  // notice that this is an earlier view.
  renameSync(library, `${library} unplugged`);
  await stale.waitFor();
  await program.page.getByRole('option', { name: TITLE }).waitFor();

  await button('New SOP').click();
  await button('Start a blank SOP').click();
  await says('The library folder can’t be reached');
  // A new folder here would look like an empty library and would occupy the name that the real one
  // takes back below.
  expect(existsSync(library)).toBe(false);
  await button('Cancel').click();
  renameSync(`${library} unplugged`, library);
  await stale.waitFor({ state: 'detached' });
});

test('killed in the middle of a save: the file is whole, and the next start brings the words back', async () => {
  const { field, computer, program, library, diskIs } = await editing();
  diskIs('stands still');
  await field(FIRST_STEP).fill('Drain to the mark');
  // The printed line shows that the write has begun and hangs, so the kill falls inside the save
  // and not before it. The file must still hold the old text in full.
  await program.printed(/the disk stands still/);
  await program.kill();
  expect(await everyTextIn(library)).toEqual([['Drain']]);

  // The fault file outlives the killed program, so it has to be reset before the next start, or
  // the new run would hang as well.
  diskIs('well');
  const { page } = await computer.start();
  // The rescued words arrive beside the original and do not replace it, which is why the list need
  // only contain them and the entry marked "Copy" is the one opened.
  await expect.poll(() => everyTextIn(library)).toContainEqual(['Drain to the mark']);
  await page.getByRole('option', { name: TITLE }).filter({ hasText: 'Copy' }).click();
  await screenOf(page).says('Drain to the mark');
});

test('the service stops while somebody writes: writing and reading go on', async () => {
  const { field, back, says, computer, program, library } = await editing();
  await computer.service.stop();
  expect((await program.bridge('authCheck')).state).toBe('offline_cached');
  // Focus makes the program look at the session again, as in the sign-in tests. With the service
  // gone, that must not take the writer out of the editor.
  await program.page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await field(FIRST_STEP).fill('Drain, offline');
  await back();
  await program.page.getByRole('option', { name: TITLE }).click();
  await says('Drain, offline');
  expect(await everyTextIn(library)).toEqual([['Drain, offline']]);
});
