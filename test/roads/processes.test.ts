// A process from its first step to the package that a new colleague gets.

import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { readPdf } from '../support/exported-files.ts';
import { item } from '../support/locators.ts';
import { LONG } from '../support/patience.ts';
import { pngPicture, writeSop } from '../support/sop-package.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Takes one process through two runs of the program on the same computer. The first run builds it,
 * approves it and moves it to Lab; the second is started with the path of its file, after the SOPs
 * it refers to have been changed on disk. The helpers work on whichever program they are handed,
 * and steps are counted from 1, as on the screen. The files are altered only between the runs or
 * at a chosen moment of the second, because each check depends on what the library held when the
 * process was last saved.
 */
const stepAt = ({ page }: Program, number: number) => page.locator('.process-step').nth(number - 1);

async function makeProcess(program: Program): Promise<void> {
  const { page } = program;
  const { button, field, says } = screenOf(page);
  await button('New Process').click();
  await field('Title').fill('First week');
  await button('SOP').click();
  await page.getByRole('radio', { name: 'Cards' }).check();
  for (const title of ['Badge', 'Hands', 'Vat']) await button(`Add ${title}`).dblclick();
  await button('Done').click();
  await button('Note').last().click();
  await field('Step name').fill('House rules');
  await field('The step, written out').fill('手を洗う。');
  await button('Done').click();
  // The note was added last, as step 4. Dropped on step 2 it gives Badge, House rules, Hands, Vat,
  // and the later checks of steps 3 and 4 and of the page order rest on this.
  await stepAt(program, 4).dragTo(stepAt(program, 2));
  await button('Done').click();
  await says('Waiting in Review');
  // Returns only once Library is the current screen, so the right-click below finds the item
  // there.
  await screenOf(page).approve();

  await item(page, 'First week').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Move to…' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Lab' }).click();
  await button('Move here').click();
  await says('Moved to');
}

/**
 * Answers the text of the PDF, one string for each page. The file name joins the process title and
 * the name typed under “For”: “First week” and “Nguyễn” give first_week_nguy_n.pdf.
 */
async function exportPackage(program: Program, home: string): Promise<string[]> {
  const { page } = program;
  const { button, field } = screenOf(page);
  await button('Export signoff sheet').click();
  await field('For (optional)').fill('Nguyễn');
  await page.getByRole('radio', { name: 'Full package' }).check();
  await page.getByRole('radio', { name: 'PDF (.pdf)' }).check();
  await button('Export full package (PDF)').click();
  await (await program.dialog()).getByRole('button', { name: 'Save' }).click();
  await page.getByText('Signoff sheet exported to').waitFor(LONG);
  return (await readPdf(readFileSync(path.join(home, 'Documents', 'first_week_nguy_n.pdf')))).pages;
}

test('a process is made, moved, found again with what has changed, walked through and exported', async () => {
  const computer = await newComputer();
  const sopFile = (title: string) => path.join(computer.library, 'Lab', `${title}.ostrel`);
  const write = (title: string, more = {}) =>
    writeSop(sopFile(title), { steps: [{ instruction: `About ${title}.`, picture: pngPicture() }], ...more });
  // Promise.all keeps the order of the titles, so the first result is Badge, whose lineage_id is
  // needed again below.
  const [badge] = await Promise.all(['Badge', 'Hands', 'Vat'].map((title) => write(title)));
  const first = await startSignedIn(computer);
  await makeProcess(first);
  expect(await first.quit()).toBe(0);

  const changelog = [{ version: '2.0', date: '2026-02-01', change: 'Badges are blue now.' }];
  // The same lineage_id ties this file to the SOP that the process already holds, so it counts as
  // its version 2.0 and not as a stranger.
  await write('Badge', { lineage_id: badge?.lineage_id, version: '2.0', changelog });
  rmSync(sopFile('Hands'));
  const file = path.join(computer.library, 'Lab', 'first_week.osproc');
  const program = await computer.start({ args: [file] });
  const { page } = program;
  const { button, field, says } = screenOf(page);
  await says('Updated to v2.0 since this process was last saved (was v1.0)');
  await says('Badges are blue now.');
  await stepAt(program, 3).getByText('No longer in this library').waitFor();

  await button('Open').click();
  await says('Step 1 of 4');
  // A single Next has to bring up Vat, which is step 4: the note and the missing SOP lie between.
  await button('Next').click();
  await says('About Vat.');
  await button('Back').click();
  await says('Step 4 of 4');

  const pages = await exportPackage(program, computer.home);
  const expected = ['Nguyễn', 'About Badge.', '手を洗う。', 'is no longer available', 'About Vat.'];
  // The lists must match in length as well as order: five pages, the first with the recipient's
  // name and then one for each step, the missing SOP included.
  expect(pages).toEqual(expected.map((words) => expect.stringContaining(words)));

  // Removed while the program runs: starting has already waited for the watcher's log line, so the
  // step must change without a reload.
  rmSync(sopFile('Vat'));
  await stepAt(program, 4).getByText('No longer in this library').waitFor();

  await button('Edit').click();
  await field('Title').fill('Second week');
  // Only asks, and does not wait for the window to go, so the question can be answered on the next
  // line.
  await program.askToClose();
  await button('Keep editing').click();
  await button('Done').click();
  await button('History').click();
  await says('Renamed to “Second week”');

  await button('Back').click();
  await item(page, 'Second week').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await button('Delete').click();
  await says('Process deleted');
  expect([existsSync(file), program.faults]).toEqual([false, []]);
});
