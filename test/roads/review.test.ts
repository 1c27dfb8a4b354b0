// From a contributor's draft to the library, over two computers; and a computer whose every change waits for approval.

import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { item } from '../support/locators.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { ADA } from '../support/test-service.ts';
import { person, registerLibrary } from '../support/test-team.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { everyTextIn, screenOf } from './screen.ts';

/**
 * Follows changes from one person's draft to the shared library, with Ada and Bo on two computers
 * that use the same folder and the same service. One of them acts, then the other's screen and the
 * files on disk are checked, so a step often waits for the other computer to catch up. The rule
 * under test throughout is that waiting work leaves the library's files as they were until it is
 * approved or published.
 */
const BO = person('bo');

const card = (page: Page, name: string | RegExp) => page.getByRole('article', { name });
/**
 * The ending is part of a pattern: ': 2 SOPs waiting' demands that count, '$' demands a tab with
 * no count at all, and the default accepts either.
 */
const reviewTab = (page: Page, waiting = '') => page.getByRole('button', { name: new RegExp(`^Review${waiting}`) });
/**
 * Kept to the dialog, because the page behind it has a button of the same name.
 */
const confirm = (page: Page, name: string) => page.locator('dialog').getByRole('button', { name, exact: true }).click();

/**
 * The order matters: Guide is on disk before either program starts, and Bo is a member of the
 * library before he signs in. The env given here reaches Bo's computer only.
 */
async function twoComputers(role: 'contributor' | 'editor', env?: NodeJS.ProcessEnv) {
  const library = tempFolder();
  await writeSop(path.join(library, 'guide.ostrel'), { title: 'Guide', steps: ['first'] });
  const adas = await newComputer({ library, env: { OSTREL_WRITE_POLICY: 'two-lane' } });
  await registerLibrary(adas, ADA, { members: [[BO, role]] });
  // Sharing Ada's service is what makes both computers know the same accounts.
  const bos = await newComputer({ library, service: adas.service, env });
  const [ada, bo] = await Promise.all([startSignedIn(adas), startSignedIn(bos, BO)]);
  return { library, ada, bo };
}

/**
 * Leaves the new version saved but still waiting. The menu entry names v1.1, so Guide must be at
 * 1.0 when this is called.
 */
async function newVersionSaying({ page }: Program, text: string): Promise<void> {
  const { button, field, saved, back } = screenOf(page);
  await item(page, 'Guide').click();
  await button('Version').click();
  await page.getByRole('menuitem', { name: 'New minor version v1.1, from this SOP' }).click();
  await field('Step 1 instruction').fill(text);
  // The text must be saved before the editor is left, as what follows looks for it elsewhere.
  await saved();
  await back();
}

test('a contributor sends two SOPs and proposes a version; an editor groups, approves and publishes them', async () => {
  const { library, ada, bo } = await twoComputers('contributor');
  const [adas, bos] = [screenOf(ada.page), screenOf(bo.page)];
  await newVersionSaying(bo, 'proposed');
  // One SOP with one step, still the old text: the proposal is not in the library's file.
  expect(await everyTextIn(library)).toEqual([['first']]);
  await bo.bridge('folderCreate', '', 'Lab');
  for (const title of ['Drain', 'Rinse']) {
    // Set anew for each SOP, so that both are bound for Lab, where their files are looked for
    // after the approval.
    await bo.bridge('folderSetActive', 'Lab');
    await bos.startBlank(title);
    await bos.button('+ Image').last().click();
    // The keys go to whatever has the focus, so the click before has to leave it in the new step's
    // text.
    await bo.page.keyboard.type(`${title} the vat.`);
    await bos.addPhoto(1, pngPicture());
    await bos.back();
    await card(bo.page, title).getByRole('button', { name: 'Send for approval' }).click();
    await card(bo.page, `${title}, 1 step, Waiting for approval`).waitFor();
    await bos.button('Library').click();
  }

  // Bo has three things pending, yet the tab counts two: the proposal for Guide is reached from
  // Guide itself in the library.
  await reviewTab(ada.page, ': 2 SOPs waiting').click();
  await card(ada.page, 'Drain').locator('img').waitFor();
  await card(ada.page, 'Drain').getByText('bo · ').waitFor();
  await card(ada.page, 'Drain').click();
  await adas.says('Drain the vat.');
  await adas.button('Pop-Out').click();
  // The pop-out is a second page of the same browser, told from the main window by the start of
  // its address.
  const popout = await ada.windowAt(loadableUrl('ostrel-app://app/popout/'));
  await popout.getByText('Drain the vat.').waitFor();
  await adas.back();
  for (const title of ['Rinse', 'Drain']) await ada.page.getByLabel(`Select ${title}`).check();
  await adas.field('Process name').fill('Cleaning');
  await ada.page.keyboard.press('Enter');
  await card(ada.page, 'Process: Cleaning, 2 SOPs').getByRole('button', { name: 'Approve' }).click();
  await adas.says('Added the process and 2 SOPs to your library');
  // The texts come sorted, so Drain stands first although Rinse was ticked first.
  expect(await everyTextIn(path.join(library, 'Lab'))).toEqual([['Drain the vat.'], ['Rinse the vat.']]);

  await item(ada.page, 'Guide').getByText('Proposed').click();
  await adas.button('Open').click();
  await adas.field('Step 1 instruction').fill('proposed, and polished');
  await adas.button('Publish').click();
  await confirm(ada.page, 'Publish');
  await adas.says('Published version 1.1');
  // Only the top folder is read, so the two SOPs in Lab do not show. A single entry means that
  // publishing replaced Guide's text and added no second file.
  expect([await everyTextIn(library), ada.faults, bo.faults]).toEqual([[['proposed, and polished']], [], []]);
});

test('a proposal whose SOP was deleted waits in Review, and becomes an SOP of its own', async () => {
  const { library, ada, bo } = await twoComputers('contributor');
  const adas = screenOf(ada.page);
  await newVersionSaying(bo, 'proposed');
  // The proposal must have reached Ada's computer before she deletes the SOP it belongs to.
  await item(ada.page, 'Guide').getByText('Proposed').waitFor();
  const { manifest } = await readSop(path.join(library, 'guide.ostrel'));
  await ada.bridge('documentDelete', `${manifest.id}`);
  // With its SOP gone the proposal is counted here, unlike in the test above.
  await reviewTab(ada.page, ': 1 SOP waiting').click();
  await card(ada.page, /no longer in the library/).click();
  await adas.button('Edit').click();
  await adas.field('Step 1 instruction').fill('proposed, and kept');
  await adas.saved();
  await adas.approve();
  expect([await everyTextIn(library), ada.faults, bo.faults]).toEqual([[['proposed, and kept']], [], []]);
});

test('under two lanes an edit, a version and a restore each wait; an overtaken edit can only be discarded', async () => {
  const { library, ada, bo } = await twoComputers('editor', { OSTREL_WRITE_POLICY: 'two-lane', OSTREL_DEV: '1' });
  const [adas, bos] = [screenOf(ada.page), screenOf(bo.page)];
  const librarySays = async (text: string) => expect(await everyTextIn(library)).toEqual([[text]]);

  // Waits for a save after each text, so several texts mean several saves within one draft.
  async function editSaying(on: typeof adas, ...texts: string[]): Promise<void> {
    await on.edit('Guide');
    for (const text of texts) {
      await on.field('Step 1 instruction').fill(text);
      await on.saved();
    }
    await on.back();
  }
  // Follows one waiting change to its end. The old text is checked while the card is already on
  // show, which proves that waiting alone changes nothing. The last wait is for Bo's tab to lose
  // its count, so that his next change starts from the approved state.
  async function approved(chip: string, before: string, after: string): Promise<void> {
    await reviewTab(ada.page, ': 1 SOP waiting').click();
    await card(ada.page, `Guide, ${chip}`).waitFor();
    await librarySays(before);
    await adas.approve();
    await librarySays(after);
    await reviewTab(bo.page, '$').waitFor();
  }

  // Two saves, but one draft: Review counts one SOP.
  await editSaying(bos, 'edit', 'edited');
  await approved('Edit', 'first', 'edited');
  await newVersionSaying(bo, 'versioned');
  await approved('New version 1.1', 'edited', 'versioned');
  await item(bo.page, 'Guide').getByText('v1.1').waitFor();
  await item(bo.page, 'Guide').click();
  await bos.button('Make current').click();
  await bos.says('This restore is waiting in Review.');
  await bos.back();
  // A restore goes forward: the text that 1.0 ended with, 'edited', comes back under the new
  // number 1.2.
  await approved('Restore as 1.2', 'versioned', 'edited');
  await item(bo.page, 'Guide').getByText('v1.2').waitFor();

  // Ada's computer has the same variable, but it is no developer's: she saves straight into the library.
  await editSaying(bos, 'too late');
  // Must come after Bo's draft: his was begun from 'edited', and this save changes the SOP beneath
  // it.
  await editSaying(adas, 'hers');
  // Still one, since Ada's own save does not wait.
  await reviewTab(ada.page, ': 1 SOP waiting').click();
  await adas.button('Approve').click();
  await adas.says('This SOP changed after this was made');
  await adas.button('Discard').click();
  await confirm(ada.page, 'Discard');
  await adas.says('Discarded');
  // The refused approval and the discard both leave Ada's text in place.
  expect([await everyTextIn(library), ada.faults, bo.faults]).toEqual([[['hers']], [], []]);
});
