// What the program is for, in one go: from an empty computer to an SOP and a process that a colleague reads.

import { readFileSync } from 'node:fs';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { startOtherProgram } from '../desktop/other-program.ts';
import { canMakeScreen, startScreen, type VirtualScreen } from '../desktop/virtual-screen.ts';
import { readPdf, readWord } from '../support/exported-files.ts';
import { lightboxOn } from '../support/lightbox.ts';
import { item } from '../support/locators.ts';
import { makeDocx, paragraph } from '../support/office-files.ts';
import { LONG } from '../support/patience.ts';
import { ADA } from '../support/test-service.ts';
import { foundOrg, joinAs, person } from '../support/test-team.ts';
import { answerDialog, chooseFolder } from './dialogs.ts';
import { acceptAgreement, signIn, signUp } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';
import { captureByKey } from './screenshot-key.ts';

/**
 * Takes one order the whole way on a virtual screen. Screenshots, a note and a Word file become an
 * SOP, which is marked, exported and put into a process, and its library is then handed to an
 * organisation. Each stage needs what the stage before it left in the program, so the order is
 * fixed. The helpers drive Ada's window, and the title typed in the editor is how later stages
 * find the SOP again. At the end a second computer, sharing only the service and the library
 * folder, must show the same text.
 */
const TITLE = 'Book a delivery';
const BO = person('bo');

async function hasRedMark(picture: Buffer): Promise<boolean> {
  // With an alpha channel each pixel takes four bytes, so the four sought bytes are one opaque
  // pixel of exactly this red. One hit is enough, and blended edges of the mark do not matter.
  const pixels = await sharp(picture).ensureAlpha().raw().toBuffer();
  return pixels.includes(Buffer.from('e5484dff', 'hex'));
}

async function gather(program: Program, screen: VirtualScreen) {
  const { page } = program;
  const { button } = screenOf(page);
  await button('New SOP').click();
  await page.getByText('Capture mode', { exact: true }).waitFor();
  const other = await startOtherProgram(screen);
  await other.open('Stock', 'Goods receipt', 0x0000ff, { x: 900, y: 600, width: 640, height: 360 });
  // The other window reaches from 900 to 1540 across and from 600 to 960 down, so the mouse at
  // 1200, 800 lies inside it.
  await screen.run('xdotool', 'mousemove', 1200, 800);
  for (let taken = 0; taken < 5; taken++) await captureByKey({ screen, program, other }, 'ctrl+d');

  await button('Note').click();
  await page.keyboard.type('Count every pallet.');
  // The wait starts before the click, because the chooser could otherwise open before anyone
  // listens for it.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button('Upload').click()]);
  const buffer = await makeDocx(paragraph('1. Sign the delivery note.'));
  // The media type does not speak of Word, which leaves the program the file's name and its bytes
  // to go by.
  await chooser.setFiles({ name: 'dock.docx', mimeType: 'application/octet-stream', buffer });
}

async function markAndFrame({ page }: Program) {
  const box = lightboxOn(page);
  await box.open(1);
  await box.control('Box').click();
  await box.control('Red').click();
  await box.drag([40, 40], [60, 60]);
  await box.control('Frame').click();
  // Points are percentages of the picture. The wheel turns over 50, 50, the middle of the box
  // drawn from 40 to 60.
  await page.mouse.move(...(await box.onScreen([50, 50])));
  await page.mouse.wheel(0, -240);
  // The wheel call returns before the page has reacted, so the scaled picture is awaited before
  // Done.
  await box.dialog.locator('.picture-plane[style*="scale"]').waitFor();
  await box.control('Done').click();
  await box.closed();
}

/** Takes the name that the save dialog proposes. */
async function saved(program: Program): Promise<Buffer> {
  let file = '';
  await answerDialog(program, 'Save', async (dialog) => {
    // The field may still be empty when the dialog appears. Reading waits for a path that ends in
    // a file extension.
    await expect.poll(() => dialog.getByLabel('Path').inputValue()).toMatch(/\.\w+$/);
    file = await dialog.getByLabel('Path').inputValue();
  });
  // The file is read only after the program reports it, since before that it may be absent or half
  // written.
  await program.page.getByText(`exported to ${file}`).waitFor(LONG);
  return readFileSync(file);
}

/** A personal library becomes a team's, as docs/teams.md tells it. */
async function handOverTo(program: Program, organisation: string, folder: string) {
  const { button, field, says, pick } = screenOf(program.page);
  await button('Settings').click();
  // Another library is made first, so that one is left when the personal one goes. The pattern
  // further down picks the entry that starts with Ostrel, not Scratch.
  await pick('Library', 'New library…');
  await field('Library name').fill('Scratch');
  await button('Create').click();
  await says('Library created.');
  await pick('Library', 'Remove library…');
  await program.page.getByRole('button', { name: /^Ostrel .* on this computer/ }).click();
  await field('Type Remove to confirm').fill('Remove');
  await button('Remove library').click();
  // The organisation is chosen before the folder is added, so that the library is made while that
  // organisation is selected.
  await pick('Organization', organisation);
  await pick('Library', 'New library…');
  await button('Use an existing folder…').click();
  await chooseFolder(program, folder);
  await answerDialog(program, 'Add it');
  // Removing the library must have left its folder as it was: the title can only appear here if
  // the SOP is still in there.
  await item(program.page, TITLE).waitFor();
}

test.runIf(canMakeScreen)(
  'screenshots, a note and a Word file become an SOP in a process, which is exported and read by a colleague',
  async () => {
    const screen = await startScreen();
    // Registered at once, so the screen is stopped even if a later step fails.
    onTestFinished(screen.stop);
    const computer = await newComputer({ walkthrough: true, env: { DISPLAY: screen.display, OSTREL_HEADLESS: '' } });
    const { service } = computer;
    const ada = await computer.start();
    const { page } = ada;
    const { button, field, step, says, back, approve } = screenOf(page);
    // Playwright calls this whenever a visible film stands in the way of an action, so it has to
    // be in place before the first click.
    await page.addLocatorHandler(page.locator('iframe'), (film) =>
      film.contentFrame().getByRole('button', { name: 'Skip' }).click(),
    );
    await signUp(ada, service);

    await gather(ada, screen);
    // Closing is asked for while the gathered material is not yet submitted. After the answer it
    // must all still be there to submit.
    await ada.askToClose();
    await button('Keep Ostrel open').click();
    await button('Submit to AI').click();
    await approve();
    await item(page, 'Goods receipt').click();
    await button('Edit').click();
    await field('Title').fill(TITLE);
    await markAndFrame(ada);
    await back();

    await item(page, TITLE).click();
    // The edit goes into a new version, so the exports must carry both v1.1 and the changed first
    // step.
    await button('Version').click();
    await page.getByRole('menuitem', { name: 'New minor version v1.1, from this SOP' }).click();
    await says(/^New version/);
    await step(1).getByRole('textbox').first().fill('Open the goods receipt.');
    await button('Export').click();
    await page.getByRole('radio', { name: 'Word (.docx)' }).check();
    await button('Export Word').click();
    const word = await readWord(await saved(ada));
    // The s flag lets the dots run across line breaks. The pattern also fixes the order: version,
    // edited step, note, then the Word file's text.
    const wording = /v1\.1.*Open the goods receipt.*Count every pallet.*Sign the delivery note/s;
    expect(word.paragraphs.join()).toMatch(wording);
    // Only one picture was marked, so one with the red in its own pixels is enough.
    expect(await Promise.all(word.pictures.map(hasRedMark))).toContain(true);
    await back();

    await button('New Process').click();
    await field('Title').fill('First week');
    await button('SOP').click();
    await page.getByRole('radio', { name: 'Cards' }).check();
    await button(`Add ${TITLE}`).click();
    await button('Done').click();
    await says('Step 1 of 1');
    await button('Done').click();
    await says('Waiting in Review');
    await approve();
    await item(page, 'First week').click();
    await button('Export signoff sheet').click();
    await page.getByRole('radio', { name: 'Full package' }).check();
    await page.getByRole('radio', { name: 'PDF (.pdf)' }).check();
    await button('Export full package (PDF)').click();
    // The package has to hold the SOP's full text and not just its title, hence the same pattern
    // as for Word.
    expect((await readPdf(await saved(ada))).pages.join()).toMatch(wording);

    const orgId = await foundOrg(service, 'Acme', ADA);
    await handOverTo(ada, 'Acme', computer.library);
    // Read after the handover, because Bo has to join the library that now belongs to the
    // organisation.
    const id = (await ada.bridge('libraryIdentityGet')).id ?? '';
    await joinAs(service, { orgId, id }, BO, 'reader');
    expect([ada.faults, await ada.quit()]).toEqual([[], 0]);

    const bo = await (await newComputer({ service, library: computer.library })).start();
    await acceptAgreement(bo);
    await signIn(bo, BO, { mayWrite: false });
    await item(bo.page, 'First week').click();
    await screenOf(bo.page).says('Open the goods receipt.');
    // The step's text was awaited first, so a count of zero means that a reader gets no Edit
    // button, not that the page is still loading.
    expect([await screenOf(bo.page).button('Edit').count(), bo.faults]).toEqual([0, []]);
  },
);
