// A recording becomes SOPs in Review, in the real program with the real engine and the service's rules.

import { globSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { SPEECH_MODEL } from '../../src/main/models/model-rows.ts';
import { madeSpeechModel } from '../support/made-speech-model.ts';
import { LONG } from '../support/patience.ts';
import { headingIn, STEPS, TWO_PROCEDURES } from '../support/recordings.ts';
import { readSop } from '../support/sop-package.ts';
import { putFiles, tempFolder } from '../support/temp-folder.ts';
import { answerDialog, chooseFolder } from './dialogs.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Sends the drag through the browser's own protocol, because a page script cannot drag in a file
 * that has a real path on disk.
 */
async function drop(page: Page, file: string): Promise<void> {
  const input = await page.context().newCDPSession(page);
  const drag = { x: 600, y: 400, data: { items: [], files: [file], dragOperationsMask: 1 } };
  await input.send('Input.dispatchDragEvent', { type: 'dragEnter', ...drag });
  await input.send('Input.dispatchDragEvent', { type: 'dragOver', ...drag });
  // The page must have noticed the drag before the drop is sent; its invitation is the sign.
  await page.getByText('Drop a screen recording to turn it into SOPs').waitFor();
  await input.send('Input.dispatchDragEvent', { type: 'drop', ...drag });
}

/** Each step's text, with the heading of the screen in its picture. */
async function stepsIn(file: string) {
  const { manifest, pictures } = await readSop(file);
  // A step without a picture, or with a name the package does not hold, gives an empty buffer, so
  // it shows up as a wrong heading in the comparison and not as a missing step.
  const headingOf = (name = '') => headingIn(pictures.get(name) ?? Buffer.alloc(0));
  return Promise.all((manifest.steps ?? []).map(async (step) => [step.instruction, await headingOf(step.frame_path)]));
}

test('a dropped recording becomes two SOPs in one group, each step with its screen', async () => {
  const computer = await newComputer({ entry: path.join(import.meta.dirname, 'with-made-speech.ts') });
  // The model's files are put in place before the start, so that the program finds them there.
  putFiles(path.join(computer.userData, 'models', SPEECH_MODEL), madeSpeechModel());
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, says } = screenOf(page);
  const dock = page.getByRole('complementary', { name: 'Video import' });

  await drop(page, path.join(tempFolder({ 'notes.txt': 'No film.' }), 'notes.txt'));
  await says('Only a screen recording can be dropped here.');
  await drop(page, TWO_PROCEDURES);
  await page.getByText('Copy the link from the dialog.').waitFor(LONG);
  await says('No meeting found, so nothing is cropped.');
  // Checked before Start is pressed: up to here the recording has been worked through without
  // asking the AI.
  expect(program.output()).not.toContain('[video] ai #');

  await page.getByLabel('What should we pull from this?').fill('booking a holiday');
  await button('Start').click();
  await page.getByRole('checkbox', { name: 'To add a user' }).uncheck();
  // The reload throws the page away in the middle of choosing. The import goes on in the program,
  // and the dock leads back to the choice.
  await page.reload();
  await dock.getByRole('button', { name: 'Choose' }).click();
  // Unchecking a box that is already unchecked does nothing, so this holds whether or not the
  // first choice outlived the reload.
  await page.getByRole('checkbox', { name: 'To add a user' }).uncheck();
  await button('Write these').click();
  await button('Keep working in Library').click();
  await dock.getByText('1 SOP ready').waitFor(LONG);

  // The procedure left out above can still be written up later, from the same recording.
  await dock.getByRole('button', { name: 'Also in this recording' }).click();
  await button('Write up 1 more').click();
  await page.getByText('Your 2 SOPs wait in Review.').waitFor(LONG);
  await button('Go to Review').click();
  await says('two procedures — working session');

  const drafts = await Promise.all(globSync(path.join(computer.library, '.*/arrivals/*/*.ostrel')).map(stepsIn));
  // Sorting compares the drafts as text, beginning with their first sentence, so the order in
  // which the files were found does not matter. Flattening then joins the steps of both SOPs into
  // one list of sentence and heading.
  expect(drafts.sort().flat()).toEqual(STEPS.map(({ sentence, heading }) => [sentence, heading]));
  // Working folders may be removed a little after the drafts arrive, so this keeps looking until
  // none are left.
  await expect
    .poll(() => globSync(['tmp/ostrel-video-*', '.config/Ostrel/working/_new_*'], { cwd: computer.home }))
    .toEqual([]);
  expect(program.output()).not.toMatch(/admin page|Reports menu/);
  expect(program.faults).toEqual([]);
});

test('a library that moves while the drafts of a recording land takes all of them along', async () => {
  const fault = path.join(tempFolder(), 'fault');
  // NODE_OPTIONS loads the faulty disk ahead of the program's own code. The test then steers it
  // while the program runs, through the word it writes into FAULT_FILE.
  const computer = await newComputer({
    entry: path.join(import.meta.dirname, 'with-made-speech.ts'),
    env: { NODE_OPTIONS: `--import ${import.meta.resolve('./faulty-disk.ts')}`, FAULT_FILE: fault, FAULT_FOLDER: '/' },
  });
  putFiles(path.join(computer.userData, 'models', SPEECH_MODEL), madeSpeechModel());
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, says } = screenOf(page);
  const target = path.join(computer.home, 'Plant', 'SOPs');
  // The wider ending also takes in the file of the group, which the pattern for drafts alone would
  // pass over.
  const draftsIn = (library: string) => globSync('.*/arrivals/*/*.os*', { cwd: library });

  await drop(page, TWO_PROCEDURES);
  await button('Start').click();
  await button('Keep working in Library').click();
  await button('Settings').click();
  mkdirSync(target, { recursive: true });
  // The move is prepared up to its last question before the disk is slowed, so that a single
  // answer starts it at the right moment.
  await page.getByRole('button', { name: 'Move' }).click();
  await chooseFolder(program, target);
  writeFileSync(fault, 'slow');
  // The slowed disk leaves time to catch the moment when one file has landed and the others have
  // not. Holding it there makes the move begin in the middle of the landing.
  await expect.poll(() => draftsIn(computer.library).length, LONG).toBe(1);
  writeFileSync(fault, 'held');
  await answerDialog(program, 'Move the library here');
  await expect.poll(program.output, LONG).toContain('[writes] waiting for drafts from a recording');
  // Released only after the program has said that it is waiting. Any earlier, the drafts could all
  // land before the move began, and the test would prove nothing.
  rmSync(fault);

  await says('Every file was checked, and the old folder was moved to the Trash.');
  // The list names what is counted, two drafts and their group, so three files must be in the new
  // folder, including those that landed after the move was asked for.
  expect(draftsIn(target)).toHaveLength(['a draft', 'a draft', 'their group'].length);
});
