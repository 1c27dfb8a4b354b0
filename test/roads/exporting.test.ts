// An SOP leaves the real program: as files from the editor and the reader, and into a window of its own.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { readPdf, readWord } from '../support/exported-files.ts';
import { LONG } from '../support/patience.ts';
import { says, startScriptedModel } from '../support/scripted-model.ts';
import { pngPicture, type SopDraft, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startTestService, type TestService } from '../support/test-service.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Writes one SOP with a pictured step, starts a signed-in program on its library, and hands the
 * test the program, the SOP's id, the screen helpers and `saveAs`. Fields in `draft` replace the
 * defaults, as `authoring_language` does in the last test. The tests then export from the editor,
 * an earlier version or a pop-out, and read the saved file back.
 */
async function startWith(draft: SopDraft, service?: TestService) {
  const library = tempFolder();
  const steps = [{ instruction: 'Drain the vat.', picture: pngPicture(320, 180) }];
  const { id } = await writeSop(path.join(library, 'vat.ostrel'), { title: 'Clean the vat', steps, ...draft });
  const computer = await newComputer({ library, service });
  const program = await startSignedIn(computer);

  /** Takes the name that the save dialog proposes, and waits until `page` tells of the file. */
  async function saveAs(name: string, page: Page = program.page): Promise<Buffer> {
    const field = (await program.dialog()).getByLabel('Path');
    // The dialog may open before its path is filled in, so the name is polled.
    await expect.poll(async () => path.basename(await field.inputValue())).toBe(name);
    // Must be read before Enter, which takes the dialog away.
    const file = await field.inputValue();
    // The key closes the window that it is pressed in.
    await field.press('Enter').catch(() => {});
    // Tells that the file is complete; reading it sooner could find nothing or a part.
    await page.getByText(`Exported to ${file}`).waitFor(LONG);
    return readFileSync(file);
  }
  return { program, id, saveAs, ...screenOf(program.page) };
}

test('the last letters typed are in the PDF, and an earlier version goes out in German under its own name', async () => {
  // Echoes the request with just this sentence translated, so the reply keeps whatever form the
  // program asked in.
  const model = await startScriptedModel(({ text }) => says(text.replace('Drain the vat.', 'Bottich leeren.')));
  const { program, id, saveAs, button, edit, step } = await startWith(
    {},
    await startTestService({ model: model.setting }),
  );
  const { page } = program;
  // Makes v1.0 an earlier version, so the typing below doesn't touch it.
  await program.bridge('documentCommitVersion', { token: id, versionKind: 'incremental', origin: 'existing' });
  await edit('Clean the vat');
  await step(1).getByRole('textbox').first().press('End');
  await page.keyboard.insertText(' Press 保存.');
  // Clicked straight after typing, with no wait for a save: the export itself has to pick up the
  // last letters.
  await button('Export').click();
  await page.getByRole('radio', { name: 'PDF Document' }).check();
  await button('Export PDF').click();
  const { pages, pictures } = await readPdf(await saveAs('clean_the_vat.pdf'));
  expect([pages.join(), pictures.length]).toEqual([expect.stringContaining('Drain the vat. Press 保存.'), 1]);

  await button('Done').click();
  // Without `exact`, any button whose name merely contains 'View' would match.
  await page.getByRole('listitem', { name: 'v1.0' }).getByRole('button', { name: 'View', exact: true }).click();
  await page.getByText('Viewing v1.0').waitFor();
  await button('Export').click();
  await button('Export PDF').waitFor();
  await page.getByRole('radio', { name: 'Word (.docx)' }).check();
  await page.getByRole('combobox', { name: 'Language' }).selectOption('Deutsch (German)');
  await button('Export Word').click();
  // Unlike the PDF's, this name holds the version and the language instead of the title.
  const { paragraphs } = await readWord(await saveAs('vat_v1.0_DE.docx'));
  // 'Verfahren' is a heading the program words itself; the step's German comes from the scripted
  // model.
  expect(paragraphs).toEqual(expect.arrayContaining(['Verfahren', 'Bottich leeren.']));
  expect(program.faults).toEqual([]);
});

test('a pop-out keeps its picture through a new version, and does not outlast the sign-in', async () => {
  const { program, id, button } = await startWith({});
  await program.page.getByRole('option', { name: 'Clean the vat' }).click();
  await button('Pop-Out').click();
  const popout = await program.windowAt(loadableUrl('ostrel-app://app/popout/'));
  await popout.getByText('Drain the vat.').waitFor();
  await program.bridge('documentCommitVersion', { token: id, versionKind: 'incremental', origin: 'existing' });
  // Makes the pop-out look at the SOP again, as a return to its window would.
  await popout.evaluate(() => dispatchEvent(new Event('focus')));
  await popout.getByText('v1.1', { exact: true }).waitFor();
  // `decode` rejects when the picture can't be loaded, so waiting for it is the check.
  await popout.getByRole('img', { name: 'Step 1' }).evaluate((image: HTMLImageElement) => image.decode());
  // The wait is set up before the sign-out, or a quick close could be missed.
  await Promise.all([popout.waitForEvent('close'), program.bridge('authLogout')]);
});

test('a pop-out follows the SOP and the theme, exports in its own language, and closes with the main window', async () => {
  const { program, saveAs, button, field, back } = await startWith({ authoring_language: 'de' });
  const { page } = program;
  await page.getByRole('option', { name: 'Clean the vat' }).click();
  await button('Pop-Out').click();
  const popout = await program.windowAt(loadableUrl('ostrel-app://app/popout/'));
  await popout.getByRole('heading', { name: 'Verfahren' }).waitFor();
  // The pop-out's page gets this one call from the program and none of the main window's others.
  expect(await popout.evaluate(() => Object.keys(Object(window).ostrelApp))).toEqual(['apiHealth']);

  await button('Edit').click();
  await field('Title').fill('Rinse the vat');
  await button('Done').click();
  // Asked for again while the first pop-out is open; the new title is then expected in that same
  // window.
  await button('Pop-Out').click();
  // To Playwright every page has the focus all the time.
  const titleOnFocus = () => popout.evaluate(() => dispatchEvent(new Event('focus')) && document.title);
  await expect.poll(titleOnFocus).toBe('Rinse the vat');

  await back();
  // Set on the main page only, so the pop-out can turn dark only by following it.
  await page.emulateMedia({ colorScheme: 'dark' });
  await popout.locator('body.dark').waitFor();
  await popout.getByRole('radio', { name: 'Quadrant' }).click();
  await popout.getByRole('button', { name: 'View step 1 full size' }).click();
  // The width is 0 until the picture has loaded, then 320 as drawn in `startWith`.
  await expect
    .poll(() =>
      popout
        .locator('dialog img')
        .first()
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(320);
  await popout.keyboard.press('Escape');

  await popout.getByRole('button', { name: 'Export' }).click();
  await popout.getByRole('menuitem', { name: 'HTML' }).click();
  // The `s` flag lets `.*` run across lines. 'quad-cell' shows that the layout chosen in the
  // pop-out went into the file.
  expect(String(await saveAs('rinse_the_vat.html', popout))).toMatch(/<html lang="de">.*class="quad-cell"/s);
  expect(await program.quit()).toBe(0);
});
