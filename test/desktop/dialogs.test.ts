/*
 * Puts prompts to a real window and works the dialogs that appear by click and key, then compares
 * the promised answer with what was pressed. A prompt is started without awaiting it, because its
 * answer settles only after the test has found the dialog by its title and dealt with it. The
 * tests share one rig and one owner window, so each settles its own prompts before it ends. The
 * helpers cover the two moments that race: a dialog that is not there yet, and one that goes while
 * it is being clicked.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DeskWindow, Question } from '../../src/desktop/desktop.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { type Rig, startRig } from './rig.ts';
import { openWindow } from './site.ts';

/**
 * An answer is an index into `buttons`, so Leave answers 1 and Cancel 2. The tags in the message
 * must be shown as typed.
 */
const QUESTION: Question = {
  kind: 'question',
  title: 'Library',
  message: 'Move <b>your</b> library?',
  detail: 'First line\nSecond line',
  buttons: ['Move', 'Leave', 'Cancel'],
  defaultButton: 0,
  cancelButton: 2,
};
/** The window may be gone before the click that closes it has been confirmed. */
const closing = (action: Promise<unknown>) => action.catch(() => {});

let rig: Rig;
let owner: DeskWindow;
beforeAll(async () => {
  // The input takes the keys in the first test; the dark colour scheme is what the save dialog is
  // later expected to take over.
  rig = await startRig(
    { '/index.html': '<body style="color-scheme: dark"><input autofocus>' },
    { env: { OSTREL_DEVTOOLS: '1' } },
  );
  owner = await openWindow(rig.desktop);
});
afterAll(() => rig.stop());

/**
 * Asks for the dialog anew on each try, since the one found first may still belong to an earlier
 * prompt.
 */
async function dialogTitled(title: string) {
  await expect.poll(async () => (await rig.hands('dialog')).title()).toBe(title);
  return rig.hands('dialog');
}

test('a question answers the button pressed, and its owner takes no input meanwhile', async () => {
  const page = await rig.hands('index.html');
  await page.focus('input');
  const answer = rig.desktop.prompts.ask(owner, QUESTION);
  const dialog = await dialogTitled('Library');
  expect(await dialog.getByRole('heading').textContent()).toBe(QUESTION.message);
  // The buttons stand in the reverse of their order in `QUESTION`, yet the answer still counts by
  // that list.
  expect(await dialog.getByRole('button').allTextContents()).toEqual(['Cancel', 'Leave', 'Move']);
  // Typed at the owner while the question is open; the final value of just "kept" shows that these
  // keys were dropped.
  await page.keyboard.type('lost');
  await closing(dialog.getByRole('button', { name: 'Leave' }).click());
  expect(await answer).toBe(1);

  // Without this wait the next keys could still fall into the time when the owner takes no input.
  await page.locator('desktop-overlay').waitFor({ state: 'detached' });
  await page.keyboard.type('kept');
  expect(await page.inputValue('input')).toBe('kept');
});

test('a question that is closed, or whose owner goes, answers its cancel button', async () => {
  const closed = rig.desktop.prompts.ask(owner, { ...QUESTION, title: 'Closed' });
  // With `runBeforeUnload` Playwright asks the page to close and does not wait until it has.
  await (await dialogTitled('Closed')).close({ runBeforeUnload: true });
  expect(await closed).toBe(2);

  const other = await openWindow(rig.desktop);
  const orphaned = rig.desktop.prompts.ask(other, QUESTION);
  other.destroy();
  expect(await orphaned).toBe(2);
});

test('a folder is found by clicking, made, and chosen', async () => {
  const startAt = tempFolder({ 'Plant/Line 2/a.txt': '', 'notes.txt': '', '.hidden/a': '' });
  const answer = rig.desktop.prompts.folder(owner, { title: 'Add a library', startAt, mayCreate: true });
  const dialog = await dialogTitled('Add a library');
  // The file and the folder whose name starts with a dot are left out, so one option remains.
  await expect.poll(() => dialog.getByRole('option').allTextContents()).toEqual(['Plant']);
  await dialog.getByRole('option').dblclick();
  await dialog.getByRole('option', { name: 'Line 2' }).waitFor();
  await dialog.getByRole('button', { name: 'New folder' }).click();
  // The line break is the Enter that confirms the new folder's name.
  await dialog.keyboard.type('SOPs\n');
  const made = path.join(startAt, 'Plant', 'SOPs');
  await expect.poll(() => dialog.getByLabel('Path').inputValue()).toBe(made);
  await closing(dialog.getByRole('button', { name: 'Choose' }).click());
  expect([await answer, existsSync(made)]).toEqual([made, true]);
});

test('saving over a file asks first; Escape dismisses a chooser', async () => {
  const suggested = path.join(tempFolder({ 'Plan.pdf': '' }), 'Plan.pdf');
  const kinds = [{ name: 'PDF', extensions: ['pdf'] }];
  const saved = rig.desktop.prompts.saveFile(owner, { suggested, kinds });
  const dialog = await dialogTitled('Save as');
  await dialog.getByRole('option', { name: 'Plan.pdf' }).waitFor();
  // What is typed takes the place of the name alone.
  await dialog.keyboard.type('Plan');
  // Typing "Plan" over "Plan.pdf" gives the same path again, which shows that folder and extension
  // were kept.
  expect(await dialog.getByLabel('Path').inputValue()).toBe(suggested);
  expect(await dialog.evaluate(() => getComputedStyle(document.documentElement).colorScheme)).toBe('dark');
  // The file exists, so Enter brings up the Replace button and does not settle `saved` yet.
  await dialog.getByLabel('Path').press('Enter');
  await closing(dialog.getByRole('button', { name: 'Replace' }).click());
  expect(await saved).toBe(suggested);

  const opened = rig.desktop.prompts.openFile(owner, { title: 'Import', kinds });
  await closing((await dialogTitled('Import')).keyboard.press('Escape'));
  expect(await opened).toBeNull();
});
