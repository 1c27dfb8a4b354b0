// The life of an SOP's versions, from a folder that an old release left to a merge and back.

import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { item } from '../support/locators.ts';
import { writeZip } from '../support/sop-package.ts';
import { textsBelow } from '../support/versioned-library.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { instructionsIn, screenOf } from './screen.ts';

/**
 * Adds the actions of the Versions region to those of screenOf. They work on whichever SOP is
 * open, so one must be opened first.
 */
function versionsOn({ page }: Program) {
  const screen = screenOf(page);
  const rows = page.getByRole('region', { name: 'Versions' }).getByRole('listitem');
  // An element must be both a row of the list and carry exactly this label, so "v1.1" cannot pick
  // a "v1.10" or a button.
  const row = (label: string) => rows.and(page.getByLabel(label, { exact: true }));
  return {
    ...screen,
    row,
    // Compares the whole list in its order and keeps trying until it fits, so a version too many
    // fails as well as one too few.
    shows: (...labels: string[]) => expect.poll(() => rows.locator('b').allTextContents()).toEqual(labels),
    act: (label: string, name: string) => row(label).getByRole('button', { name, exact: true }).click(),
    confirm: (name: string) => page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click(),
    // Needs the SOP to be open, and ends by going back to the list, so the caller has to open the
    // SOP again before looking at its versions.
    async newVersion(name: string, text: string) {
      await screen.button('Version').click();
      await page.getByRole('menuitem', { name }).click();
      await screen.says(/^New version/);
      await screen.step(1).getByRole('textbox').first().fill(text);
      await screen.back();
    },
  };
}

test('versions are made, restored, noted, extracted, deleted, merged and unmerged, and outlast a restart', async () => {
  const computer = await newComputer();
  mkdirSync(computer.library, { recursive: true });
  // The same content serves two older forms: a bare JSON file, and the manifest inside a package.
  const old = (title: string, instruction: string) =>
    JSON.stringify({
      title,
      version: '1.0',
      created_at: '2025-09-04T08:00:00.000Z',
      steps: [{ id: 's', step_number: 1, instruction }],
    });
  writeFileSync(path.join(computer.library, 'vat.json'), old('Clean the vat', 'Rinse once.'));
  await writeZip(path.join(computer.library, 'labels.ostrel'), { 'manifest.json': old('Print labels', 'Print.') });
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button, says, step, back, row, shows, act, confirm, newVersion } = versionsOn(program);
  const open = () => item(page, 'Clean the vat').click();

  await open();
  await newVersion('New minor version v1.1, from this SOP', 'Rinse twice.');
  await open();
  await row('v1.1').getByText('Edited step 1.').waitFor();
  await button('Edit').click();
  await act('v1.1', 'Edit this version’s note');
  // Keys go to whatever has the focus, so this relies on the button having put the cursor into the
  // note.
  await page.keyboard.type('Once was not enough.');
  await page.keyboard.press('Control+Enter');
  // Looks for a paragraph, so the words do not count while they are still only in the box they
  // were typed in.
  await row('v1.1').getByRole('paragraph').getByText('Once was not enough.').waitFor();
  await newVersion('New major version v2.0, from this SOP', 'Steam it.');

  await open();
  await row('v2.0').getByText('Edited step 1.').waitFor();
  await act('v1.0', 'View');
  await says('Viewing v1.0 — older version');
  await step(1).getByText('Rinse once.').waitFor();
  // Restoring rewrites nothing: the old text comes back as a new version numbered after the
  // highest, so v1.0 over v2.0 gives v2.1.
  await act('v1.0', 'Make current');
  await row('v2.1').getByText('Restored from v1.0').waitFor();
  // The restore has to be finished before the next action; the button being enabled again is the
  // sign.
  await expect.poll(() => button('Version').isEnabled()).toBe(true);
  // Takes v2.0 out of this SOP and makes it one of its own, which is why the list below goes from
  // v2.1 to v1.1.
  await act('v2.0', 'Extract');
  await confirm('Extract');
  await page.getByRole('region', { name: 'Clean the vat (v2.0), read' }).getByText('Steam it.').waitFor();
  await button('Back').click();
  await shows('v2.1', 'v1.1', 'v1.0');
  await act('v1.0', 'Delete');
  await confirm('Delete version');
  await shows('v2.1', 'v1.1');
  // Deleting the current version makes the one before it current, here v1.1, the only one left.
  await act('v2.1', 'Delete current');
  await confirm('Delete & restore');
  await shows('v1.1');
  const trash = path.join(computer.home, '.local', 'share', 'Trash', 'files');
  // The Trash holds v1.0 and v2.1. The second was restored from the first, so both say the same;
  // v2.0 is absent because it was extracted, not deleted.
  expect(await Promise.all(readdirSync(trash).map((name) => instructionsIn(path.join(trash, name))))).toEqual([
    ['Rinse once.'],
    ['Rinse once.'],
  ]);
  await back();

  await button('Select').click();
  await item(page, 'Print labels').click();
  // While selecting, a click on an SOP marks it instead of opening it, so this adds the second one
  // to the merge.
  await open();
  await button('Merge').click();
  await confirm('Merge');
  await item(page, 'Print labels').waitFor({ state: 'detached' });
  await button('Cancel').click();
  await item(page, 'Clean the vat').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Unmerge…' }).click();
  await confirm('Unmerge');
  await item(page, 'Print labels').waitFor();
  expect([program.faults, await program.quit()]).toEqual([[], 0]);

  const again = await computer.start();
  await item(again.page, 'Clean the vat').click();
  await versionsOn(again).row('v1.1').getByText('Once was not enough.').waitFor();
  // One text for each SOP that is left: the labels, the vat at v1.1 and the extracted v2.0. "Rinse
  // once." is gone, since both versions that had it are in the Trash.
  expect(await textsBelow(computer.library)).toEqual(['Print.', 'Rinse twice.', 'Steam it.']);
});
