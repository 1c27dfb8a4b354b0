// The process page in the browser. The real requests answer it, on a real library.

import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PlainRecord } from '../../src/shared/plain.ts';
import { failure } from '../../src/shared/reply.ts';
import { capabilitiesOf } from '../support/capabilities.ts';
import { startRoom } from '../support/documents-room.ts';
import { button, item, press, textField, waitForFocus } from '../support/locators.ts';
import { sopRow, treeOf } from '../support/pages/library-rows.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { addProcessRequests, noteStep, readProcess, sopStep, writeProcess } from '../support/process-room.ts';
import { writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { openWindow } from './window.ts';

/**
 * openWeek passes calls on these channels to the room, so their replies come from files in its
 * root. A test can still replace one afterwards with main.answer or delay it with main.hold.
 */
const REAL = ['library-list', 'document-load', 'process-open', 'process-update', 'process-save'] as const;
const LEAVING = 'You have changes that are not saved.';

/**
 * The number is the position in the whole list, counted from 1, and not the place among the drawn
 * rows. That is why it still finds step 4995 when a few dozen rows are in the DOM.
 */
const stepAt = (page: Page, number: number) => page.locator(`li[aria-posinset="${number}"] > .process-step`);
/**
 * This reads the DOM at once, without waiting, so a caller first waits for the focus or text that
 * shows the list has settled. Steps that are not drawn are missing from the result.
 */
const titles = (page: Page) => page.locator('.process-step b').allTextContents();

/** The process "week" of the SOPs Badge, Hands and Vat, opened from the library. */
async function openWeek(fields: PlainRecord = {}) {
  const room = await startRoom({ home: tempFolder() });
  addProcessRequests(room);
  const write = (title: string) => writeSop(path.join(room.root, `${title}.ostrel`), { steps: [`About ${title}.`] });
  const sops = await Promise.all(['Badge', 'Hands', 'Vat'].map(write));
  // The index has to know the three SOPs before the page asks for the library, so the refresh
  // comes after every file is written.
  await room.library.index.refresh();
  // The caller's fields are spread last, so a test can replace the three SOP steps or add a
  // schema.
  writeProcess(room.root, 'week', { steps: sops.map(sopStep), ...fields });
  const { page, main } = await openWindow({
    prepare(fake) {
      for (const channel of REAL) fake.answer(channel, (...args) => room.ask(channel, ...args));
    },
  });
  await item(page, 'week').click();
  // Once step 1 is there the process has been opened and drawn, so tests may press keys right
  // away. The steps a caller passes must therefore not be empty.
  await stepAt(page, 1).waitFor();
  // The function stored reads the file again at each call, so it shows what is on disk at that
  // moment and not what the page holds.
  return { page, main, room, sops, root: room.root, stored: () => readProcess(room.root, 'week') };
}

test('steps are selected, moved, added, picked and removed from the keyboard alone', async () => {
  const { page, stored } = await openWeek();
  await waitForFocus(stepAt(page, 1));
  await button(page, 'Edit').press('Enter');
  await stepAt(page, 1).focus();

  // Focus travels with the moved step. Badge goes from 1 to 2 and keeps focus on its button, so
  // Enter works again. At 3 there is no place further down, and focus falls back to the step
  // itself.
  await press(page, 'Tab', 'Enter');
  await waitForFocus(stepAt(page, 2).getByLabel('Move step down'));
  await press(page, 'Enter');
  await waitForFocus(stepAt(page, 3));
  expect(await titles(page)).toEqual(['Hands', 'Vat', 'Badge']);

  // ArrowUp goes from Badge at 3 to Vat at 2, and the third Tab reaches the button that removes
  // it. Hands and Badge remain, so the focus awaited at 2 is now on Badge. The number of Tabs
  // depends on the order of the controls, so a button added to a step changes these counts.
  await press(page, 'ArrowUp', 'Tab', 'Tab', 'Tab', 'Enter');
  await waitForFocus(stepAt(page, 2));
  await press(page, 'Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  await page.keyboard.type('Rules');
  await button(page, 'Done').press('Enter');
  await waitForFocus(stepAt(page, 3));

  // Rules is step 3 now. From there the third Tab reaches the button that opens the SOP picker,
  // where Vat, removed above, is chosen again as step 4.
  await press(page, 'Tab', 'Tab', 'Tab', 'Enter');
  await page.keyboard.type('vat');
  await page.getByRole('tree', { name: 'SOPs in the library' }).getByRole('treeitem').first().focus();
  await press(page, 'ArrowDown', 'Enter', 'Tab', 'Enter');
  await page.getByText('Added. It goes in as step 4 when you select Done.').waitFor();
  await button(page, 'Done').press('Enter');
  await waitForFocus(stepAt(page, 4).filter({ hasText: 'New' }));

  const divider = page.getByRole('separator', { name: 'Resize the two panes' });
  await divider.press('ArrowRight');
  // The value must have changed by the time the key press returns, since the attribute is read
  // once and not polled.
  expect(await divider.getAttribute('aria-valuenow')).toBe('451');
  await button(page, 'Done').press('Enter');
  await page.getByText('Process updated.').waitFor();
  // An SOP step carries its name in title_snapshot and a text step in text_title, so the fallback
  // gives one list of names for both kinds.
  const saved = stored().steps.map((step: PlainRecord) => step.title_snapshot ?? step.text_title);
  expect(saved).toEqual(['Hands', 'Badge', 'Rules', 'Vat']);
});

test('lines pasted into the title are joined, and typing goes on right after them', async () => {
  const { page } = await openWeek();
  await button(page, 'Edit').click();
  const title = textField(page, 'Title');
  await title.press('Home');
  // insertText puts in the whole string as one input, like a paste, with no key presses. Each line
  // break becomes a space and the caret stays behind the last one, so "whole " lands before the
  // old title "week".
  await page.keyboard.insertText('First\nworking\n');
  await page.keyboard.type('whole ');
  expect(await title.inputValue()).toBe('First working whole week');
});

test('running down the list never leaves an earlier SOP in the right pane', async () => {
  const { page, main } = await openWeek();
  await page.getByText('About Badge.').waitFor();
  // From here each load waits until it is released, which lets the test choose the order in which
  // the replies arrive. The first ArrowDown asks for Hands, the second for Vat.
  const loads = main.hold('document-load');
  await press(page, 'ArrowDown');
  const earlier = await loads.next();
  await press(page, 'ArrowDown');
  const later = await loads.next();
  // With both loads still open, no SOP text may stand in the pane, not even that of Badge, which
  // was shown before.
  expect(await page.getByText(/^About/).count()).toBe(0);
  later.release();
  await page.getByText('About Vat.').waitFor();
  // The reply for Hands comes after the one for Vat. The page has to drop it, because the
  // selection has moved on.
  earlier.release();
  await button(page, 'History').click();
  expect(await page.getByText(/^About/).allTextContents()).toEqual(['About Vat.']);

  const changed = fakeSop('vat', 'Vat', { steps: ['Drain it first.'] }).doc;
  // The first round replaces the text with that of the changed SOP. In the second the load fails,
  // and the text that was read last has to stay.
  for (const answer of [changed, failure('The drive is gone.')]) {
    main.answer('document-load', () => answer);
    main.emit('library-changed');
    await page.getByText('Drain it first.').waitFor();
  }
});

test('an open process says what a new version of its SOP changes, also when that is written down later', async () => {
  const { page, main, room, sops } = await openWeek();
  // The new version keeps the lineage_id of Badge while its id changes to badge-2, so the lineage
  // is what ties it to the step in the process.
  const { lineage_id } = sops[0] ?? {};
  // Both rounds write version 2.0 under the same id. Only manifest_rev, 1 and then 2, and the
  // words of the change differ, so the second round shows that a changelog rewritten later still
  // reaches the open page.
  for (const [at, change] of ['Updated to v2.0', 'Badges are blue now.'].entries()) {
    const changelog = [{ version: '2.0', date: '2026-02-01', change }];
    const version = { id: 'badge-2', lineage_id, version: '2.0', manifest_rev: at + 1, changelog };
    await writeSop(path.join(room.root, 'Badge.ostrel'), { steps: ['About Badge.'], ...version });
    await room.library.index.refresh();
    main.emit('library-changed');
    await page.getByRole('status').getByText(change, { exact: true }).waitFor();
  }
});

test('an unsaved edit is asked about on every way off the page', async () => {
  const { page, main } = await openWeek();
  // Each call is recorded as its list of arguments, hence [true] rather than true. Before the
  // first call this gives undefined, which is why it is polled.
  const unsaved = () => main.calls('unsaved-state').at(-1);
  await button(page, 'Edit').click();
  await textField(page, 'Title').fill('Changed');
  await expect.poll(unsaved).toEqual([true]);

  // Two ways start in the window and two come from outside as links, the last of them to the very
  // process that is open. Each starts from the same unsaved edit, because the round before ended
  // by keeping it.
  for (const leave of [
    () => button(page, 'Back').click(),
    () => button(page, 'Library').click(),
    () => main.emit('deep-link', { action: 'open-doc', params: { id: 'any' } }),
    () => main.emit('deep-link', { action: 'open-process', params: { slug: 'week' } }),
  ]) {
    await leave();
    await waitForFocus(button(page, 'Keep editing'));
    await press(page, 'Escape');
    // The question must be gone before the next way is tried, or the next round would find the old
    // one and pass without a new question.
    await page.getByText(LEAVING).waitFor({ state: 'detached' });
  }
  main.emit('confirm-quit-unsaved');
  await button(page, 'Keep editing').click();
  // Here main asked the question, so the answer has to go back to it. Keeping the edit is sent as
  // 'cancel', once.
  await expect.poll(() => main.calls('quit-unsaved-decision')).toEqual([['cancel']]);
  expect(await textField(page, 'Title').inputValue()).toBe('Changed');

  await button(page, 'Library').click();
  await button(page, 'Leave without saving').click();
  // A trial click checks that the row could be clicked, without clicking it, so no dialog lies
  // over the library any more.
  await item(page, 'week').click({ trial: true });
  await expect.poll(unsaved).toEqual([false]);
});

test('another library is opened only after a question, and an edit outlasts a change that did not happen', async () => {
  const { page, main } = await openWeek();
  await button(page, 'Edit').click();
  await textField(page, 'Title').fill('Changed');
  await button(page, 'Settings').click();
  await button(page, 'Move').click();
  await button(page, 'Keep editing').click();
  expect(main.calls('storage-change-location')).toEqual([]);

  // The user agrees to leave but then cancels the change of folder. The library is still the same,
  // so the edit must not have been thrown away by the agreement alone.
  main.answer('storage-change-location', () => ({ ok: true, canceled: true }));
  await button(page, 'Move').click();
  await button(page, 'Leave without saving').click();
  await expect.poll(() => main.calls('storage-change-location').length).toBe(1);
  await button(page, 'Move').click({ trial: true });
  await button(page, 'Close').click();
  expect(await textField(page, 'Title').inputValue()).toBe('Changed');

  const location = await main.bridge.storageGetLocation();
  // The location is swapped inside the handler, so the page sees /elsewhere no sooner than the
  // change itself.
  main.answer('storage-change-location', () => {
    main.answer('storage-get-location', () => ({ ...location, activeRoot: '/elsewhere' }));
    return { ok: true, action: 'adopt', activeRoot: '/elsewhere', adopted: true };
  });
  await button(page, 'Settings').click();
  await button(page, 'Move').click();
  await button(page, 'Leave without saving').click();
  await textField(page, 'Title').waitFor({ state: 'detached' });
});

test('nothing can be typed during a save, and after a conflict the edits can become a new process', async () => {
  const { page, main, root, stored } = await openWeek();
  await button(page, 'Edit').click();
  const title = page.locator('textarea.process-title');
  // The year 0026 makes a well-formed date, so the field accepts it and the check on Done has to
  // catch it.
  await page.getByLabel('Date created').fill('0026-01-31');
  await button(page, 'Done').click();
  await page.getByRole('alert').getByText('Check the year').waitFor();
  await page.getByLabel('Date created').fill('2026-01-31');
  await title.fill('Mine');
  // This writes past the page, straight to disk, with a new updated_at. The page still holds the
  // version it opened, and that makes its save a conflict.
  writeProcess(root, 'week', { title: 'Theirs', updated_at: '2026-02-01T00:00:00.000Z' });
  const updates = main.hold('process-update');
  await button(page, 'Done').click();
  const update = await updates.next();
  await title.focus();
  // The save is held, so neither this letter nor the click on Library may have an effect. The
  // title is still Mine below, and the page is still there to show the conflict.
  await page.keyboard.type('x');
  await button(page, 'Library').click();
  update.release();
  await page.getByRole('alert').getByText('This process changed somewhere else').waitFor();
  expect([await title.inputValue(), stored().title]).toEqual(['Mine', 'Theirs']);

  // Keep editing does not settle the conflict, so the second Done meets it again. Save as new then
  // writes a process of its own under the slug "mine" and leaves Theirs in week.
  await button(page, 'Keep editing').click();
  await button(page, 'Done').click();
  (await updates.next()).release();
  await button(page, 'Save as new').click();
  await item(page, 'Mine').waitFor();
  expect([readProcess(root, 'mine').title, stored().title]).toEqual(['Mine', 'Theirs']);
});

test('a step of a newer release is locked, and whoever may not edit gets no buttons', async () => {
  const { page, main } = await openWeek({
    schema: 'ostrel.process/9',
    steps: [{ type: 'quiz', title: 'Test' }, noteStep('Rules')],
  });
  await page.getByText('Made with a newer version of Ostrel.').waitFor();
  await button(page, 'Edit').click();
  await stepAt(page, 1).getByText('“Test”, kept as it is').waitFor();
  expect(await stepAt(page, 1).getByRole('button').count()).toBe(0);
  await button(page, 'Back').click();

  main.emit('library-capabilities-changed', capabilitiesOf('reader'));
  await button(page, 'Edit').waitFor({ state: 'detached' });
  await button(page, 'Back').click();
  await item(page, 'week').click({ button: 'right' });
  expect(await page.getByRole('menuitem').allTextContents()).toEqual(['Open']);
  expect(await button(page, 'New Process').count()).toBe(0);
  await press(page, 'Escape');

  // The right to edit is given back first, so that the missing Edit button below can come from
  // _readOnly alone.
  main.emit('library-capabilities-changed', capabilitiesOf('editor'));
  const opened = await main.bridge.processOpen('id-week', 'week', '');
  if (!opened.ok) throw new Error(opened.error);
  const process = { ...opened.process, _readOnly: 'too-many-steps' } as const;
  main.answer('process-open', () => ({ ...opened, process }));
  await item(page, 'week').click();
  await page.getByText('This process is too large to edit here.').waitFor();
  expect(await button(page, 'Edit').count()).toBe(0);

  await button(page, 'Back').click();
  // main.answer returns a function that takes the answer back. After mend the former reply is in
  // force again, and Try again can succeed.
  const mend = main.answer('process-open', () => failure('The drive is gone.'));
  await item(page, 'week').click();
  await page.getByRole('alert').getByText('The drive is gone.').waitFor();
  mend();
  await button(page, 'Try again').click();
  await stepAt(page, 1).waitFor();
});

test('of 5,000 steps and 2,000 SOPs only those in view are drawn', async () => {
  const { page, main } = await openWeek({ steps: Array.from({ length: 5000 }, (_, at) => noteStep(`Note ${at + 1}`)) });
  await press(page, 'End');
  await waitForFocus(stepAt(page, 5000));
  await stepAt(page, 4995).click();
  // The limit leaves room for rows just outside the view, yet fails at once if the list draws all
  // 5,000.
  expect((await titles(page)).length).toBeLessThan(40);

  const rows = Array.from({ length: 2000 }, (_, at) => sopRow(`Valve ${at}`, { lineage_id: `valve-${at}` }));
  const listing = { departments: {}, activeFolder: '', rootName: 'All SOPs', idConflicts: [] };
  main.answer('library-list', () => ({ ...listing, tree: treeOf({ Plant: rows }) }));
  main.emit('library-changed');
  await button(page, 'Edit').click();
  await page.locator('li[aria-posinset="4995"]').getByRole('button', { name: 'SOP' }).click();
  await page.keyboard.type('valve');
  // The count covers all matches, while the tree below draws fewer than 40 of them.
  await page.getByText('2000 found').waitFor();
  const options = page.getByRole('tree', { name: 'SOPs in the library' }).getByRole('treeitem');
  expect(await options.count()).toBeLessThan(40);
  await page.keyboard.type(' 1999');
  await expect.poll(() => options.locator('b').allTextContents()).toEqual(['Valve 1999']);
});

test('the export dialog remembers its choices but not the name, and stays open until a file is written', async () => {
  const { page, main } = await openWeek();
  main.answer('process-export-signoff', () => ({ ok: false, canceled: true }));
  await button(page, 'Export signoff sheet').click();
  // Nothing is clicked first, so the name field must have focus when the dialog opens. The spaces
  // around the name are gone in the request.
  await page.keyboard.type(' Nguyễn ');
  await press(page, 'Enter');
  await page.getByRole('radio', { name: 'Full package' }).check();
  await page.getByRole('radio', { name: 'Web page (.html)' }).check();
  main.answer('process-export-signoff', () => ({ ok: false, error: 'The disk is full.' }));
  await button(page, 'Export full package (web page)').click();
  await page.getByRole('dialog').getByText('The disk is full.').waitFor();
  main.answer('process-export-signoff', () => ({ ok: true, path: '/out/week.html' }));
  await button(page, 'Export full package (web page)').click();
  await page.getByText('Signoff sheet exported to /out/week.html').waitFor();

  const asked = { id: 'id-week', slug: 'week', folderRel: '', forWhom: 'Nguyễn', openFolder: false };
  // The first call is the canceled sheet. The two equal ones are the failed export and its repeat,
  // which shows that an error loses no choice. The lang field goes along with the package and not
  // with the sheet.
  expect(main.calls('process-export-signoff')).toEqual([
    [{ ...asked, format: 'docx', mode: 'sheet' }],
    ...Array(2).fill([{ ...asked, format: 'html', mode: 'package', lang: 'en' }]),
  ]);
  await button(page, 'Export signoff sheet').click();
  // The label of this button follows the chosen mode and format, so finding it shows that both
  // were remembered.
  await button(page, 'Export full package (web page)').waitFor();
  expect(await textField(page, 'For (optional)').inputValue()).toBe('');
});
