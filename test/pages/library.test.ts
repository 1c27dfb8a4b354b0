/*
 * Tests the library screen through the browser window: listing, searching, selecting, moving,
 * renaming and deleting, by mouse and by keyboard. A fake main process holds the SOPs and folders;
 * `prepare` changes them before the window loads, and `emit` announces later changes. Checks go
 * two ways, to what the user sees and to `main.calls`, which lists the arguments of each request
 * and so shows that something was sent once, or not at all. Answers are held where an action has
 * to overlap with one still running.
 */
import type { Locator, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import { capabilitiesOf } from '../support/capabilities.ts';
import { button, item, press, waitForFocus } from '../support/locators.ts';
import type { FakeMain } from '../support/pages/fake-main.ts';
import { processRow } from '../support/pages/library-rows.ts';
import { fakeSop, listingOf } from '../support/pages/sample-library.ts';
import { openWindow } from './window.ts';

const SHIFT = 'Hand over the night shift';

const items = (page: Page) => page.getByRole('listbox').getByRole('option');
const folder = (page: Page, name: string) => page.getByRole('treeitem', { name, exact: true });
const titles = (page: Page) => page.locator('.library-title').allTextContents();

/**
 * Opens the context menu by right click and takes the entry with exactly this name.
 */
async function choose(on: Locator, entry: string) {
  await on.click({ button: 'right' });
  await on.page().getByRole('menuitem', { name: entry, exact: true }).click();
}

describe('ten thousand SOPs', () => {
  // Heights in pixels. Four cards fit side by side at first, and two in the narrow window.
  const [CARD_ROW, LIST_ROW] = [138, 38];
  const numberedTitle = (n: number) => `Procedure ${n}`;
  const prepare = (main: FakeMain) => {
    main.library.sops = Array.from({ length: 10_000 }, (_, n) => fakeSop(`sop-${n}`, numberedTitle(n)));
  };

  test('few are drawn, and the place outlasts reading, a refresh, another width and another view', async () => {
    const { page, main } = await openWindow({ prepare });
    const list = page.getByRole('listbox');
    const scrollTop = () => list.evaluate((element) => element.scrollTop);
    // Row 1500 with four cards to a row begins with number 6000, so number 6001 is the second card
    // in the topmost row.
    await list.evaluate((element, top) => element.scrollTo({ top }), CARD_ROW * 1500);
    const card = item(page, numberedTitle(6001));
    await card.waitFor();
    expect(await items(page).count()).toBeLessThan(80);

    await card.click();
    await page.getByRole('region', { name: 'Procedure 6001, read' }).waitFor();
    // The list is read again while an SOP covers it. Neither the scroll position nor the card to
    // return to may be lost by that.
    main.emit('library-changed');
    await expect.poll(() => main.calls('library-list').length).toBe(2);
    await press(page, 'Escape');
    await waitForFocus(card);
    expect(await scrollTop()).toBe(CARD_ROW * 1500);

    await page.setViewportSize({ width: 900, height: 600 });
    // What is kept is the SOP at the top, not the pixels. Number 6000 opens row 3000 when two
    // cards share a row, and row 6000 in the list, where each has its own.
    await expect.poll(scrollTop).toBe(CARD_ROW * 3000);
    await page.getByRole('radio', { name: 'List view' }).check();
    await expect.poll(scrollTop).toBe(LIST_ROW * 6000);
    await item(page, numberedTitle(6010)).waitFor();

    // The word matches all titles, so the list is as long as before, and going to the top comes
    // from the search itself. Emptying the field brings the old place back.
    await page.getByRole('searchbox').fill('procedure');
    await expect.poll(scrollTop).toBe(0);
    await page.getByRole('searchbox').fill('');
    await expect.poll(scrollTop).toBe(LIST_ROW * 6000);
  });

  test('the keys reach the last one, and the cursor outlasts being scrolled away from', async () => {
    const { page } = await openWindow({ prepare });
    await item(page, numberedTitle(0)).focus();
    // End goes to number 9999, ArrowUp one row of four back to 9995, and ArrowLeft to 9994.
    await press(page, 'End', 'ArrowUp', 'ArrowLeft');
    await waitForFocus(item(page, numberedTitle(9994)));
    await page.getByRole('listbox').evaluate((element) => element.scrollTo({ top: 0 }));
    await item(page, numberedTitle(1)).waitFor();
    // Number 9994 is far outside the drawn part by now, yet Enter must still open it and not a
    // card that is in view.
    await press(page, 'Enter');
    await page.getByRole('region', { name: 'Procedure 9994, read' }).waitFor();
  });
});

test('the keyboard alone walks the folders, moves an SOP and deletes another', async () => {
  const { page, main } = await openWindow();
  await button(page, 'New Video').focus();
  // In the tree the first ArrowRight opens the folder and the second steps into it. ArrowLeft
  // below goes back to the parent, and only Enter makes that the folder on screen.
  await press(page, 'Tab', 'Tab', 'ArrowDown', 'ArrowRight', 'ArrowRight');
  await waitForFocus(folder(page, 'Calibration'));
  await press(page, 'ArrowLeft', 'Enter');
  await expect.poll(() => main.library.activeFolder).toBe('Laboratory');

  const first = item(page, 'Log an incoming raw-milk sample');
  // Favorites and its entry, search, keywords, sort, type, creator, date, Select, view, and the items.
  await press(page, ...Array<string>(11).fill('Tab'));
  await waitForFocus(first);
  await press(page, 'Shift+F10', 'ArrowDown', 'Enter');
  const dialog = page.getByRole('dialog', { name: 'Move document to…' });
  expect(await dialog.getByRole('button', { name: 'Move here' }).getAttribute('title')).toBe('Already in this folder.');
  await waitForFocus(button(page, 'Up one level'));
  // The dialog starts in the SOP's own folder, where moving is refused. One level up the focus is
  // on the folder just left; the next Tab reaches Office, Enter opens it, and two more Tabs reach
  // the button that moves.
  await press(page, 'Enter');
  await waitForFocus(dialog.getByRole('button', { name: /^Laboratory/ }));
  await press(page, 'Tab', 'Enter', 'Tab', 'Tab', 'Enter');
  await page.getByText('Moved to Tarn Valley SOPs / Office').waitFor();

  // The SOP that had the focus has left this folder, so the focus passes to the one that remains.
  await waitForFocus(item(page, 'Calibrate the bench pH meter'));
  await press(page, 'Shift+F10', 'End', 'Enter');
  await waitForFocus(button(page, 'Cancel'));
  // The question starts on Cancel, so Enter alone would delete nothing; Tab goes to the other
  // button first.
  await press(page, 'Tab', 'Enter');
  await page.getByText('This folder and its subfolders are empty').waitFor();
  expect(main.calls('document-delete')).toEqual([['meter']]);
});

test('search and filters narrow the folder on screen, and are cleared in one go', async () => {
  const { page } = await openWindow();
  await page.getByRole('searchbox').fill('portal quality');
  await page.getByText('1 result', { exact: true }).waitFor();
  await folder(page, 'Office').click();
  await page.getByText('No matching documents').waitFor();
  await button(page, 'Clear all').click();

  await page.getByRole('combobox', { name: 'Filter by creator' }).selectOption('Joan Pereira');
  // The creator filter is set before the folder changes and has to survive the change, unlike a
  // filter that belongs to one folder.
  await folder(page, 'Production').click();
  await page.getByText('0 results').waitFor();
  expect(await page.getByRole('combobox', { name: 'Filter by creator' }).inputValue()).toBe('Joan Pereira');
  await button(page, 'Clear all').click();

  await button(page, 'Date').click();
  await page.getByLabel('From', { exact: true }).fill('2025-09-05');
  await page.getByText('0 results').waitFor();
  await press(page, 'Escape');
  await waitForFocus(button(page, 'From 9/5/25'));
});

describe('names typed in place', () => {
  test('Enter and then a click elsewhere send the name once', async () => {
    const { page, main } = await openWindow();
    const creations = main.hold('folder-create');
    await choose(folder(page, 'Office'), 'New Folder');
    await waitForFocus(page.getByRole('textbox', { name: 'New folder in Office' }));
    await page.keyboard.type(' Payroll ');
    // Two Enters and the click that takes the focus away are three chances to send the name while
    // the first request is held. Only one may go out, with the spaces around the name removed.
    await press(page, 'Enter', 'Enter');
    await page.getByRole('searchbox').click();
    creations.end();
    await folder(page, 'Payroll').waitFor();
    expect(main.calls('folder-create')).toEqual([[{ parentRel: 'Office', name: 'Payroll' }]]);
    // The user has moved to the search field meanwhile, and the new folder must not pull the focus
    // away.
    await waitForFocus(page.getByRole('searchbox'));
  });

  test('a refusal stands under the field, and the focus ends on the renamed folder', async () => {
    const { page, main } = await openWindow();
    await choose(folder(page, 'Office'), 'Rename');
    await page.keyboard.type('Warehouse');
    await press(page, 'Enter');
    await page.getByRole('tree').getByRole('alert').getByText('already there').waitFor();
    // The refused name stays in the field with the caret behind it, so this only adds to it and
    // makes 'Warehouse "B"'.
    await page.keyboard.type(' "B"');
    await press(page, 'Enter');
    await waitForFocus(folder(page, 'Warehouse "B"'));

    // A second renaming is begun and given up with Escape, so the count stays at two: the refused
    // name and the accepted one.
    await press(page, 'Shift+F10', 'ArrowDown', 'Enter', 'x', 'Escape');
    await waitForFocus(folder(page, 'Warehouse "B"'));
    expect(main.calls('folder-rename')).toHaveLength(2);
  });

  test('a refusal that comes after the user has moved on is still told', async () => {
    const { page, main } = await openWindow();
    const renames = main.hold('folder-rename');
    await choose(folder(page, 'Office'), 'Rename');
    await page.keyboard.type('Warehouse');
    // Leaving the field sends the name. By the time the refusal comes the field is out of use, so
    // it is announced in the live region instead.
    await folder(page, 'Production').click();
    renames.end();
    await page.locator('[aria-live]').getByText('already there').waitFor();
  });
});

test('SOPs and folders are dragged onto folders, but no folder into itself', async () => {
  const { page, main } = await openWindow();
  await item(page, SHIFT).dragTo(folder(page, 'Warehouse'));
  await page.getByText('Moved to Warehouse').waitFor();
  expect(main.calls('doc-move')).toEqual([[{ slug: 'shift', destRel: 'Warehouse' }]]);

  // Of a double click only the first half counts, but whoever goes on pressing is heard.
  for (const clickCount of [3, 2]) await folder(page, 'Laboratory').getByLabel('Expand').click({ clickCount });
  // The target lies inside the dragged folder, so this must send nothing. The single call expected
  // below belongs to the next drag.
  await folder(page, 'Laboratory').dragTo(folder(page, 'Calibration'));
  await folder(page, 'Calibration').dragTo(folder(page, 'Tarn Valley SOPs'));
  await page.getByText('Moved to Tarn Valley SOPs').waitFor();
  expect(main.calls('folder-move')).toEqual([[{ rel: 'Laboratory/Calibration', destParentRel: '' }]]);
});

test('a folder made in the move dialog is where the SOP goes', async () => {
  const { page, main } = await openWindow();
  await choose(item(page, SHIFT), 'Move to…');
  await button(page, 'New folder here').click();
  // Escape closes only the field for the name, since the dialog's button can be pressed again
  // right after.
  await press(page, 'Escape');
  await button(page, 'New folder here').click();
  await page.keyboard.type('Shifts');
  const mend = main.answer('folder-create', () => failure('The disk is full.'));
  // A failed creation must neither move the SOP nor use up the typed name: the second press asks
  // again with the same text.
  for (const presses of [1, 2]) {
    await button(page, 'Move here').click();
    await expect.poll(() => main.calls('folder-create').length).toBe(presses);
    await page.getByText('The disk is full.').waitFor();
  }
  mend();
  const making = main.hold('folder-create');
  // Nobody has to press Enter first.
  await button(page, 'Move here').click();
  // The SOP can move only into a folder that exists, so its request follows once the creation has
  // been answered.
  (await making.next()).release();
  await expect.poll(() => main.calls('doc-move')).toEqual([[{ slug: 'shift', destRel: 'Shifts' }]]);
});

test('"Select all" takes the SOPs that were found, and no process', async () => {
  const { page, main } = await openWindow({
    prepare: (main) =>
      main.answer('library-list', () => {
        // Adds a process whose name also matches the search, so that "Select all" has something to
        // leave out.
        const listing = listingOf(main.library);
        return { ...listing, tree: { ...listing.tree, rootProcesses: [processRow('Production start')] } };
      }),
  });
  await button(page, 'Select').click();
  await page.getByRole('searchbox').fill('production');
  await button(page, 'Select all').click();
  // In this mode a click toggles. It takes one of the two SOPs found out of the choice again and
  // leaves one to delete.
  await item(page, SHIFT).click();
  expect(await page.getByRole('listbox').getByRole('option', { selected: true }).count()).toBe(1);
  await button(page, 'Delete (1)').click();
  await button(page, 'Delete 1').click();
  await waitForFocus(button(page, 'Select'));
  expect(main.calls('document-delete')).toEqual([['filling']]);
  expect(await titles(page)).toEqual([SHIFT, 'Production start']);

  await button(page, 'Clear all').click();
  await button(page, 'Select').click();
  await item(page, SHIFT).click();
  await item(page, 'Receive a short delivery').click();
  await button(page, 'Merge').click();
  await page.getByText(`Merge “Receive a short delivery” into “${SHIFT}”`).waitFor();
  main.answer('lineage-merge', () => failure('It is held by another program.'));
  const merges = main.hold('lineage-merge');
  // Enter gives the answer that was asked for.
  await press(page, 'Enter');
  const merge = await merges.next();
  // A third SOP is chosen while the merge is still running. It counts at once, but Merge and
  // Delete stay locked until the answer is in.
  await item(page, 'Calibrate the bench pH meter').click();
  expect([await button(page, 'Merge').isDisabled(), await button(page, 'Delete (3)').isDisabled()]).toEqual([
    true,
    true,
  ]);
  const merged = { lineageId: 'shift', tipId: 'shift', mergedCount: 2, archivedOther: 1, removedVisible: null };
  // The reply given here takes the place of the failure set above. The merged pair leaves the
  // choice, and the SOP added meanwhile stays, hence Delete (1).
  merge.release({ ok: true, ...merged, edges: null, renumbered: [] });
  const deletes = main.hold('document-delete');
  await button(page, 'Delete (1)').click();
  await button(page, 'Delete 1').click();
  const deletion = await deletes.next();

  // Who has gone on to another folder chooses there undisturbed.
  await folder(page, 'Office').click();
  await button(page, 'Select').click();
  await item(page, 'Approve a supplier invoice').click();
  // The deletion begun in the other folder ends only now. Its end must not clear the choice made
  // here since.
  deletion.release();
  await page.getByText('1 document deleted').waitFor();
  expect(await button(page, 'Delete (1)').count()).toBe(1);
});

test('when the folder on screen vanishes its parent shows; a failed listing changes nothing', async () => {
  const { page, main } = await openWindow();
  await page.getByRole('navigation', { name: 'Favorites' }).getByRole('button', { name: 'Calibration' }).click();
  await expect.poll(() => titles(page)).toEqual(['Calibrate the bench pH meter']);

  const listings = main.hold('library-list');
  main.emit('library-changed');
  const emptyTree = { rootDocs: [], rootProcesses: [], folders: [] };
  // A failed reply also carries a tree, and an empty one. Taken at its word it would mean that the
  // open folder is gone, and the view would leave it.
  (await listings.next()).release({ ...failure('The drive does not answer.'), departments: {}, tree: emptyTree });
  // This listing is a good one and really lacks the open subfolder, so the view goes to its
  // parent. The expected calls show no step in between.
  main.library.folders = ['Laboratory'];
  main.emit('library-changed');
  listings.end();
  await expect
    .poll(() => main.calls('folder-set-active').map(([{ rel }]) => rel))
    .toEqual(['', 'Laboratory/Calibration', 'Laboratory']);
});

test('a first listing that fails says why, and can be tried again', async () => {
  // `prepare` fills this in before the window loads, so the very first listing already fails and
  // the test can end the failure later.
  let mend = () => {};
  const { page } = await openWindow({
    prepare(main) {
      mend = main.answer('library-list', () => ({
        ...listingOf(main.library),
        ...failure('The drive does not answer.'),
      }));
    },
  });
  await page.getByRole('alert').getByText('The drive does not answer.').waitFor();
  mend();
  await button(page, 'Try again').click();
  await item(page, SHIFT).waitFor();
});

test('a reader is told so once, and offered nothing that would be refused', async () => {
  const { page } = await openWindow({ prepare: (main) => Object.assign(main.device, { position: 'reader' }) });
  await page.getByRole('region', { name: 'This library is read-only' }).getByText('You’re a Reader').waitFor();
  expect(await page.getByRole('button', { name: /^(New|Select)/ }).count()).toBe(0);
  expect(await page.locator('[draggable=true]').count()).toBe(0);
  // Each target is paired with all the entries its menu may show; the topmost folder has none left
  // for a reader.
  for (const [target, entries] of [
    [item(page, SHIFT), ['Open']],
    [folder(page, 'Office'), ['Favorite']],
    [folder(page, 'Tarn Valley SOPs'), []],
  ] as const) {
    await target.click({ button: 'right' });
    expect(await page.getByRole('menuitem').allTextContents()).toEqual(entries);
    await press(page, 'Escape');
  }
});

test('a missing drive and a twin are told at once; access that may settle only when it lasts', async () => {
  const { page, main } = await openWindow({
    async prepare(main) {
      const location = await main.bridge.storageGetLocation();
      const missing = { available: false, configuredRoot: '/mnt/plant', reason: 'not-writable' };
      main.answer('storage-get-location', () => ({ ...location, ...missing }));
    },
  });
  await page.getByText('Your chosen folder isn’t available right now (/mnt/plant).').waitFor();
  await page.getByText('Ostrel has no permission to write to it').waitFor();

  await page.clock.install();
  // Jumps a minute ahead and stops the page's clock there, so that time passes only when the test
  // says so.
  await page.clock.pauseAt(Date.now() + 60_000);
  const notice = { title: 'Duplicate library', detail: 'A folder next to this library holds a copy of it.' };
  main.emit('library-capabilities-changed', { ...capabilitiesOf('reader'), reason: 'registration-unsettled' });
  main.emit('library-identity-changed', { ...(await main.bridge.libraryIdentityGet()), notice });
  await page.getByText(notice.detail).waitFor();
  const unsettled = page.getByText('Ostrel can’t confirm your access');
  // The duplicate's notice was sent second and is already on screen, so the change of access has
  // arrived as well and is being held back.
  expect(await unsettled.count()).toBe(0);
  // Four seconds without a further change are enough for the unsettled access to be told.
  await page.clock.runFor(4000);
  await unsettled.waitFor();
});
