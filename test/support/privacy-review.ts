// A real privacy review over made screens, with a text reader that knows what is on them and reads when it is let.

import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import { onTestFinished } from 'vitest';
import { cancelledError } from '../../src/main/kit/cancelled.ts';
import { failedReading } from '../../src/main/text-reading/readings.ts';
import { createPrivacyReviews } from '../../src/main/video/privacy/reviews.ts';
import type { PrivacyOp } from '../../src/shared/privacy-review.ts';
import type { ScreenReading, TextLine } from '../../src/shared/reading.ts';
import type { Rect, Size } from '../../src/shared/rects.ts';
import { fakeGate } from './fake-gate.ts';
import type { FakeMain } from './pages/fake-main.ts';
import { tempFolder } from './temp-folder.ts';

/**
 * Runs the review on drawn PNGs whose words are black bars, while the reader reports the rows that
 * each screen was made from. Drawing and reading both take their boxes from `lineOf`, which keeps
 * pixels and reported text in step. `startPrivacyReview` writes the screens to files named by
 * their second, starts the review at once and returns the handles to let the reader go on, send
 * operations, finish or cancel. `sent` waits for the outcome, so the review has to be finished
 * before it can answer.
 */
const LETTER = { w: 6, h: 12 };
export const BADGE: Rect = [250, 130, 40, 30];

/** Where these letters of this row stand. */
export const lettersAt = (row: number, from: number, count: number): Rect => [
  10 + from * LETTER.w,
  10 + row * 24,
  count * LETTER.w,
  LETTER.h,
];

/**
 * `ab cd` on row 1 gives words at 0 and 3, with the boxes [10, 34, 12, 12] and [28, 34, 12, 12].
 * Spaces take up room but belong to no word.
 */
export const lineOf = (text: string, row: number): TextLine => ({
  text,
  box: lettersAt(row, 0, text.length),
  words: [...text.matchAll(/\S+/g)].map(({ 0: word, index }) => ({
    text: word,
    at: index,
    box: lettersAt(row, index, word.length),
  })),
});

export interface MadeScreen {
  rows?: string[];
  /** A red square without text, at `BADGE`. */
  badge?: boolean;
  /**
   * Changes only the drawing: the reader still reports 320 × 180 unless `reading` carries other
   * values.
   */
  size?: Size;
  reading?: Partial<ScreenReading>;
}

function draw({ rows = [], badge, size = { w: 320, h: 180 } }: MadeScreen): Promise<Buffer> {
  const rect = ([x, y, w, h]: Rect, fill: string) =>
    `<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${fill}"/>`;
  const words = rows.flatMap((text, row) => lineOf(text, row).words.map(({ box }) => rect(box, 'black')));
  const shapes = [rect([0, 0, size.w, size.h], 'white'), ...words, badge ? rect(BADGE, 'red') : ''];
  return sharp(Buffer.from(`<svg width="${size.w}" height="${size.h}">${shapes.join('')}</svg>`))
    .png()
    .toBuffer();
}

interface Options {
  said?: string[];
  /** How many screens the reader reads before it waits for `letRead`. */
  reads?: number;
  /** The page's requests and events go through it. */
  main?: FakeMain;
}

/** The screens stand at 0, 1, 2… seconds. */
export async function startPrivacyReview(screens: MadeScreen[], { said = [], reads = Infinity, main }: Options = {}) {
  const folder = tempFolder();
  const fileOf = (t: number) => path.join(folder, `${t}.png`);
  const pictures = await Promise.all(screens.map(draw));
  await Promise.all(pictures.map((png, t) => writeFile(fileOf(t), png)));
  const gate = fakeGate();
  const [user, stop] = [Promise.withResolvers<void>(), new AbortController()];
  const seen = { read: [] as number[], log: [] as string[], closed: 0 };
  let wake = () => {};

  async function readingOf(file: string): Promise<ScreenReading> {
    const t = Number(path.basename(file, '.png'));
    const screen = screens[t];
    // A file name that is no number becomes NaN and finds no screen, so that file gets a failed
    // reading and is not counted in `seen.read`.
    if (!screen) return failedReading('only a part of a screen');
    // The limit is checked again after each wake. With `reads` at 1, `letRead(1)` raises it to 2,
    // and one more screen is read before the next wait.
    while (seen.read.length >= reads) await new Promise<void>((resolve) => (wake = resolve));
    seen.read.push(t);
    return { w: 320, h: 180, lines: (screen.rows ?? []).map(lineOf), clarity: { clear: true }, ...screen.reading };
  }

  const reviewer = createPrivacyReviews({
    guardedHandle: gate.guardedHandle,
    send(name, ...payload) {
      gate.send(name, ...payload);
      main?.emit(name, payload[0]);
    },
    log: (line) => void seen.log.push(line),
    privacyDone() {
      // Settles the promise that `awaitUser` gives to the review, which is how `goOn` lets it
      // proceed.
      user.resolve();
      return { ok: true };
    },
    makeReader: () => ({
      batch: 1,
      read: (files) => Promise.all(files.map(readingOf)),
      close: () => void seen.closed++,
    }),
  }).forImport();

  const outcome = reviewer.review({
    importId: 'v1',
    frames: [...screens.keys()],
    duration: screens.length,
    size: { w: 320, h: 180 },
    segments: said.map((text, start) => ({ start, end: start + 1, text })),
    outPath: async (t) => fileOf(t),
    signal: stop.signal,
    onScan() {},
    awaitUser: () => user.promise,
  });
  // A cancelled review may reject in a test that never awaits `outcome`, and this keeps that from
  // being an unhandled rejection. Whoever does await it still gets the error.
  outcome.catch(() => {});
  function cancel() {
    user.reject(cancelledError());
    stop.abort();
  }
  onTestFinished(cancel);

  main?.answer('video-import-privacy-review', () => gate.ask('video-import-privacy-review'));
  main?.answer('video-import-privacy-op', (op) => gate.ask('video-import-privacy-op', op));
  main?.answer('video-import-privacy-frame', (frame) => gate.ask('video-import-privacy-frame', frame));
  main?.answer('video-import-privacy-done', () => gate.ask('video-import-privacy-done'));

  async function snapshot() {
    const reply = await gate.ask('video-import-privacy-review');
    if (!reply.ok) throw new Error(reply.error);
    return reply.state;
  }

  return {
    gate,
    seen,
    outcome,
    cancel,
    snapshot,
    op: (op: PrivacyOp) => gate.ask('video-import-privacy-op', op),
    goOn: () => gate.ask('video-import-privacy-done'),
    letRead(count = Infinity) {
      // Without a count the limit becomes Infinity, and no later read waits.
      reads += count;
      wake();
    },
    async isSettled() {
      const { read, blurs } = await snapshot();
      // `every` holds for an empty list, so a review without blurs is settled as soon as all
      // screens are read.
      return read.length === screens.length && blurs.every(({ status }) => status === 'done');
    },
    /** Tells of a word or the badge whether it is hatched in what is sent: they are plain, and a hatch has stripes. */
    async sent(t: number) {
      const png = await (await outcome).cover(t, pictures[t] ?? (await draw({ rows: ['not reviewed'] })));
      const { data, info } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
      // Packs the three bytes of a pixel into one number, so that colours can be compared in a
      // Set. The factor 3 relies on alpha having been removed.
      const colour = (x: number, y: number) => data.readUIntBE((y * info.width + x) * 3, 3);
      return ([x, y, w, h]: Rect) => {
        const [top, middle] = [y + (h >> 1), x + (w >> 1)];
        // Takes ten pixels down the middle column. For the word box [10, 10, 24, 12] that is x 22
        // and y 11 to 20, which stays inside the word, so a second colour can't come from the
        // white around it.
        const slant = Array.from({ length: 10 }, (_, at) => colour(middle, top - 5 + at));
        return new Set(slant).size > 1;
      };
    },
  };
}
