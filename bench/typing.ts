// Typing in an SOP of 200 steps in the real program: from key to screen while saves run, beside a bare text area,
// and the page's memory after an hour's worth of edits.

import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { acceptAgreement, signIn } from '../test/roads/first-steps.ts';
import { button } from '../test/support/locators.ts';
import { pngPicture, readSop, writeSop } from '../test/support/sop-package.ts';
import { startTestService } from '../test/support/test-service.ts';
import { registerLibrary } from '../test/support/test-team.ts';
import { type Line, median, percentile } from './line.ts';
import { BURSTS, heapMegabytes, keyToScreenMs } from './support/in-page.ts';
import { openStage } from './support/subjects.ts';

/**
 * Keep this even: middleStep halves it for a label, so 200 looks for "Step 100 instruction".
 */
const STEPS = 200;
const PICTURE_BYTES = 100_000;
const NOTICEABLE_MS = 50;
/** About 8,000 keys, 120 saves and 60 photos. */
const HOUR = { minutes: 60, savesAMinute: 2 };
/**
 * 33 characters with the closing space. Two of them make a save, so 120 saves come to 7,920 keys.
 */
const SENTENCE = 'Check the seal and sign the log. ';

const KINDS = ['captured', 'edited'] as const;

const middleStep = (page: Page) => page.locator(`[aria-label="Step ${STEPS / 2} instruction"]`);
/**
 * Resolves once the exact word is visible in the top bar; a longer text that merely contains it
 * doesn't count.
 */
const saved = (page: Page) => page.locator('.top-bar').getByText('Saved', { exact: true }).waitFor();

/**
 * All steps share one screenshot, but each gets its own 100,000 random bytes behind it, so no two
 * pictures are equal and the tails can't be compressed: 20 MB of them in 200 steps. For the other
 * kind the spread of false adds no field.
 */
function writeBigSop(file: string, kind: (typeof KINDS)[number]) {
  const screenshot = pngPicture(1280, 720);
  const steps = Array.from({ length: STEPS }, (_, index) => ({
    instruction: SENTENCE.repeat(3),
    picture: Buffer.concat([screenshot, randomBytes(PICTURE_BYTES)]),
    ...(kind === 'edited' && { edited_path: `frames/shot_${index + 1}.png` }),
  }));
  return writeSop(file, { steps });
}

/** Sentences, each saved at once; a step added with a photo, and deleted again. */
async function editForAMinute(page: Page, minute: number) {
  // The button at minute * 3 goes with the step at minute: in minute 2 the seventh button is
  // clicked and the third step is filled. The click is the element's own, so Playwright neither
  // scrolls to it nor waits until it can be clicked.
  await page
    .locator('.edit-insert button')
    .nth(minute * 3)
    .evaluate((add: HTMLElement) => add.click());
  const step = page.locator('.edit-step').nth(minute);
  // This function runs inside the page and can't see variables of this file, so the byte count is
  // handed in as an argument. The small canvas gives a real PNG, and 500,000 zero bytes behind it
  // give the file the weight of a photo.
  await step.locator('.edit-drop').evaluate(async (zone, bytes) => {
    const canvas = new OffscreenCanvas(64, 36);
    canvas.getContext('2d')?.fillRect(0, 0, 9, 9);
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(
      new File([await canvas.convertToBlob(), new Uint8Array(bytes)], 'a.png', { type: 'image/png' }),
    );
    zone.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  }, PICTURE_BYTES * 5);
  await step.locator('img').waitFor({ state: 'attached' });
  for (let save = 0; save < HOUR.savesAMinute; save++) {
    // Each character is inserted by a command of its own, at wherever the focus is. The page is
    // then told that it is hidden, which is what makes it save at once; document.hidden stays true
    // from the first save on.
    await page.evaluate((text) => {
      for (const key of text) document.execCommand('insertText', false, key);
      Object.defineProperty(document, 'hidden', { value: true, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }, SENTENCE.repeat(2));
    await saved(page);
  }
  // The locator finds the step anew by its place, so nothing may be inserted or removed before it
  // in between. With the step gone, the number of steps is the same after each minute and doesn't
  // add to the memory measured.
  await step.locator('[aria-label="Delete step"]').evaluate((remove: HTMLElement) => remove.click());
}

async function memoryLine(page: Page): Promise<Line> {
  let early = 0;
  for (let minute = 0; minute < HOUR.minutes; minute++) {
    await editForAMinute(page, minute);
    // Minutes count from 0, so 9 is the end of the tenth. With fewer than ten minutes in HOUR, the
    // limit would stay 0.
    if (minute === 9) early = await heapMegabytes(page);
  }
  const ours = await heapMegabytes(page);
  return {
    name: 'page memory after an hour of edits',
    ours,
    limit: early,
    against: 'ten minutes',
    unit: 'MB',
    aim: 1.15,
  };
}

async function measureEditor(page: Page, library: string, bareMs: number): Promise<Line[]> {
  const lines: Line[] = [];
  for (const kind of KINDS) {
    await page.getByRole('option', { name: kind }).click();
    await button(page, 'Edit').click();
    await middleStep(page).click();
    const times = await keyToScreenMs(page);
    // The file is read next, so the save must have ended, or the last keys could be missing from
    // it.
    await saved(page);
    const { manifest } = await readSop(path.join(library, `${kind}.ostrel`));
    // The typed text must stand in the manifest BURSTS times without a gap. A lost or misplaced
    // key thus stops the run instead of passing as a quick one.
    if (!JSON.stringify(manifest).includes('andrinse'.repeat(BURSTS)))
      throw new Error('What was typed is not in the file.');

    const slow = percentile(times, 0.95);
    const sop = `${STEPS} ${kind} pictures`;
    lines.push(
      { name: `a usual key, ${sop}`, ours: median(times), limit: bareMs, against: 'a bare text area', aim: 2 },
      { name: `95 of 100 keys, ${sop}`, ours: slow, limit: NOTICEABLE_MS, against: 'what a person notices', aim: 1 },
    );
    // The hour of edits comes after the times were taken and the text was checked, as it changes
    // the same SOP.
    if (kind === 'edited') lines.push(await memoryLine(page));
    await button(page, 'Back').click();
  }
  return lines;
}

export async function measure(): Promise<Line[]> {
  await ensureBuilt();
  // What is registered last is undone first: the program stops, then the service, then the stage
  // closes, and the folder goes when nobody uses it any more.
  await using cleanUp = new AsyncDisposableStack();
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-typing-'));
  cleanUp.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const stage = cleanUp.adopt(await openStage(), (opened) => opened.close());

  const bare = await stage.start('bare');
  await bare.page.setContent('<textarea rows="20" cols="80"></textarea>');
  await bare.page.locator('textarea').click();
  // The bare page is stopped even if measuring fails, and before the program starts, so the two
  // never compete for the machine.
  const bareMs = median(await keyToScreenMs(bare.page).finally(bare.stop));

  const service = cleanUp.adopt(await startTestService({ dataDir: path.join(folder, 'service') }), (it) => it.stop());
  const library = path.join(folder, 'Ostrel');
  await registerLibrary({ service, library });
  for (const kind of KINDS) await writeBigSop(path.join(library, `${kind}.ostrel`), kind);
  const program = await stage.start('program', { OSTREL_SERVICE_URL: service.url, OSTREL_DOCUMENTS: folder });
  cleanUp.defer(program.stop);
  await acceptAgreement(program);
  await signIn(program);
  return await measureEditor(program.page, library, bareMs);
}
