/*
 * Checks the version history beside an open document: which buttons a row offers, how a version's
 * note is kept or saved, and how one moves between a copy and the current version. Each test puts
 * a document into the fake library and answers the history request with rows made by one helper,
 * then opens the document from the list. The fake has to be prepared before the window opens. The
 * notes tests share a second helper that goes on into edit mode and opens the note field.
 */
import { expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import type { HistoryRow } from '../../src/shared/requests/versions.ts';
import { button, item, textField } from '../support/locators.ts';
import { NO_HISTORY } from '../support/pages/fake-library.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { openWindow } from './window.ts';

/**
 * The fields in more are spread last and win over the defaults, so a test names just what sets its
 * row apart.
 */
const row = (id: string, version: string, more: Partial<HistoryRow>): HistoryRow => ({
  id,
  version,
  parent_version_id: null,
  version_seq: 1,
  title: 'Vat',
  isTip: false,
  created_at: '2025-09-04T08:00:00.000Z',
  ...more,
});

test('each row offers what can be done with its version, and the rail stays folded once it was', async () => {
  // The flags decide the buttons. A syncing row offers Download, or Remove once it is marked
  // missing. A copy can only be viewed, and a merged version can also be unmerged. The first row
  // has an empty version, so it is looked up as "Earlier version" below.
  const versions = [
    row('unknown', '', { syncing: true }),
    row('gone', '1.0', { syncing: true, historyCached: true, missing: true }),
    row('cached', '1.1', { syncing: true, historyCached: true, change: 'Added the hose.' }),
    row('merged', '1.2', {
      version_kind: 'incremental',
      mergedIn: true,
      unmergeLineageId: 'other',
      change: 'Ask █████.',
    }),
    row('theirs', '1.3', { copy: true }),
    row('vat', '2.0', { isTip: true, parent_version_id: 'merged', version_kind: 'merge', modified_by: 'Ines' }),
  ];
  const { page } = await openWindow({
    prepare(main) {
      main.library.sops.push(fakeSop('vat', 'Clean the vat'));
      main.answer('lineage-history', () => ({ ...NO_HISTORY, tipId: 'vat', versions }));
      // Loading a version fails here so that the click on Download further down ends in an alert
      // inside the rail.
      main.answer('document-load-version', () => failure('No connection.'));
    },
  });
  await item(page, 'Clean the vat').click();
  const rail = page.getByRole('region', { name: 'Versions' });
  const offers = (name: string) => rail.getByRole('listitem', { name }).getByRole('button').allTextContents();
  // allTextContents does not wait for anything, so the rows must be there before the buttons are
  // read.
  await rail.getByText('Added the hose.').waitFor();
  expect(await Promise.all(['v2.0', 'v1.3', 'v1.2', 'v1.1', 'v1.0', 'Earlier version'].map(offers))).toEqual([
    ['Viewing', 'Extract', 'Delete current'],
    ['View'],
    ['View', 'Make current', 'Unmerge', 'Delete'],
    ['Download'],
    ['Remove'],
    ['Download'],
  ]);
  await button(page, 'Download').first().click();
  await rail.getByRole('alert').getByText('No connection.').waitFor();

  await button(page, 'Collapse the side panel').click();
  // The reload shows that the folded state outlives the page: the button to expand is there
  // without another fold.
  await page.reload();
  await item(page, 'Clean the vat').click();
  await button(page, 'Expand the side panel').click();
  await rail.waitFor();
});

async function openNote() {
  const versions = [row('vat', '1.0', { isTip: true, change: 'Old.' })];
  const { page, main } = await openWindow({
    prepare(fake) {
      fake.library.sops.push(fakeSop('vat', 'Clean the vat'));
      fake.answer('lineage-history', () => ({ ...NO_HISTORY, tipId: 'vat', versions }));
      // The fake echoes the version and the text, as if the note had been saved.
      fake.answer('document-update-changelog', ({ versionId, change }) => ({ ok: true, versionId, change }));
    },
  });
  await item(page, 'Clean the vat').click();
  await button(page, 'Edit').click();
  await button(page, 'Edit this version’s note').click();
  return { page, main, note: textField(page, 'Version note') };
}

test('a version’s note that is half written is saved by whoever leaves, and Cancel asks before it drops one', async () => {
  const { page, main, note } = await openNote();
  await note.fill('Added the hose.');
  // Folding the panel takes the note field out of view with its text unsaved. Cancel must still
  // ask, which "Keep editing" proves, and Done must then save the text, in a single request.
  await button(page, 'Collapse the side panel').click();
  await button(page, 'Cancel').first().click();
  await button(page, 'Keep editing').click();
  await button(page, 'Done').click();
  await button(page, 'Edit').waitFor();
  expect(main.calls('document-update-changelog')).toMatchObject([[{ versionId: 'vat', change: 'Added the hose.' }]]);
});

test('the Escape that refuses a suggestion of the input method does not drop the note', async () => {
  const { page, note } = await openNote();
  await note.fill('Added the hose. ');
  // Playwright's keyboard has no composition of an input method, so the test speaks the DevTools
  // protocol, which ties it to Chromium.
  const input = await page.context().newCDPSession(page);
  await input.send('Input.imeSetComposition', { text: 'ほ', selectionStart: 1, selectionEnd: 1 });
  // Key code 229 is what a browser reports for a key that the input method handles. This Escape
  // therefore belongs to the suggestion and not to the editor.
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', windowsVirtualKeyCode: 229 });
  // The committed text takes the place of the composed "ほ", so that character is missing from the
  // expected value.
  await input.send('Input.insertText', { text: 'ホース' });
  expect(await note.inputValue()).toBe('Added the hose. ホース');
});

test('a copy that is open is what the history shows, and the current version is one click away', async () => {
  // The open document is the copy, while tipId names the other row as the current version. The two
  // disagree on purpose, and the row marked "Viewing" must follow the open document.
  const versions = [row('copy', '1.1', { isTip: true, copy: true }), row('vat', '1.2', { parent_version_id: 'old' })];
  const { page } = await openWindow({
    prepare(main) {
      main.library.sops.push(fakeSop('copy', 'Clean the vat'));
      main.answer('lineage-history', () => ({ ...NO_HISTORY, tipId: 'vat', versions }));
      main.answer('document-load-version', () => fakeSop('vat', 'Clean the tank').doc);
    },
  });
  await item(page, 'Clean the vat').click();
  // The exact match is needed because "View" would otherwise also find "Viewing".
  const action = (version: string, name: string) =>
    page.getByRole('listitem', { name: version }).getByRole('button', { name, exact: true });
  await action('v1.1', 'Viewing').waitFor();
  expect(await button(page, 'Version').count()).toBe(0);
  expect(await page.getByRole('listitem', { name: 'v1.2' }).getByRole('button').allTextContents()).toEqual(['View']);
  await action('v1.2', 'View').click();
  await action('v1.2', 'Viewing').waitFor();
  await action('v1.1', 'View').click();
  await action('v1.1', 'Viewing').waitFor();
});
