// The page's side of the review against the real one of the main process.

import { expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { createFakeMain } from '../../../../test/support/pages/fake-main.ts';
import {
  BADGE,
  lettersAt,
  lineOf,
  type MadeScreen,
  startPrivacyReview,
} from '../../../../test/support/privacy-review.ts';
import { seeded } from '../../../../test/support/seeded.ts';
import type { ReviewPatch } from '../../../shared/privacy-review.ts';
import { overlapOf, type Rect, scaleBox, within } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import { untilStore } from '../store.ts';
import { createReviewDesk } from './desk.ts';
import { followPrivacyReview } from './follower.ts';

const NAME = lettersAt(0, 0, 5);
/**
 * Turns a box on a 320 × 180 screen into shares of its width and height, so x 160 becomes 0.5.
 * `edits.draw` is given shares, while the `add-box` operation is given the box as it is.
 */
const drawnOver = (box: Rect) => scaleBox(box, 1 / 320, 1 / 180);

async function openDesk(screens: MadeScreen[], { said = [] as string[], reads = Infinity, hasPictures = true } = {}) {
  const [main, clock] = [createFakeMain(), fakeClock()];
  const review = await startPrivacyReview(screens, { said, reads, main });
  // Set before the desk exists, because the desk asks for pictures on its own. Until
  // `givePictures` is called, those requests are refused.
  const givePictures = hasPictures ? () => {} : main.answer('video-import-privacy-frame', () => ({ ok: false }));
  const follower = followPrivacyReview(main.bridge);
  await untilStore(follower, ({ loaded }) => loaded !== null);
  const { loaded } = follower.get();
  if (!loaded) throw new Error('The review did not open.');
  const desk = createReviewDesk(loaded, main.bridge, clock);
  // The desk needs a state at all times, so the first one is used should the follower have none
  // loaded.
  follower.subscribe(() => desk.follow(follower.get().loaded?.state ?? loaded.state));
  onTestFinished(desk.close);
  return { main, clock, review, desk, givePictures };
}

test.each(Array.from({ length: 12 }, (_, seed) => seed))(
  'what is sent is hatched just where the page draws it (%i)',
  async (seed) => {
    const random = seeded(seed);
    // Gives undefined for an empty list, as when no row is left, so callers check the result or
    // fall back.
    const any = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
    const WORDS = ['smith', 'smithson', 'Jane', 'order'];
    // Three spaces part the words, and the check of the spoken text below splits at the same
    // three.
    const sentence = () => [any(WORDS), any(WORDS), any(WORDS)].join('   ');
    const screens = Array.from({ length: 5 }, () => ({ rows: [sentence(), sentence()], badge: random() < 0.6 }));
    const wordsOn = (t: number) =>
      screens[t]?.rows.flatMap((text, row) => lineOf(text, row).words.map(({ box }) => box)) ?? [];
    const said = [sentence(), sentence()];
    // Only one screen is read at first. The others are read in the midst of the edits, so blurs
    // meet text that arrives after them.
    const { review, desk } = await openDesk(screens, { said, reads: 1 });
    const withRow = (act: typeof desk.removeRow) => () => [any(desk.get().view.rows)].map((row) => row && act(row));
    const flipPlace = withRow(({ places, said }) =>
      [any([...places, ...said])].map((place) => place && desk.edits.send(place.op)),
    );
    // One of ten is picked at each step; `flipPlace` stands here three times to be picked three
    // times as often.
    const acts = [
      flipPlace,
      flipPlace,
      flipPlace,
      withRow(desk.switchRow),
      withRow(desk.removeRow),
      (t: number) => desk.edits.draw(t, drawnOver(any([...wordsOn(t), BADGE]) ?? BADGE)),
      (t: number) => desk.edits.draw(t, drawnOver(any(wordsOn(t)) ?? BADGE)),
      () => desk.addTextBlur(any(WORDS) ?? '', any([true, undefined] as const)),
      () => desk.get().toast?.action?.run(),
      () => review.letRead(1),
    ];
    for (let step = 0; step < 50; step++) {
      any(acts)?.(Math.floor(random() * screens.length));
      // Lets replies and patches come in between two acts, so the next one works on a view that
      // may have changed.
      await new Promise((resolve) => setTimeout(resolve));
    }
    review.letRead();
    // Boxes still on their way and screens still unread would make page and review differ for a
    // while, so both must have come to rest before they are compared.
    await expect.poll(async () => desk.edits.get().drawn.length === 0 && (await review.isSettled())).toBe(true);
    // Taken before `finish`, so that what is sent is measured against what the page showed when
    // the user went on.
    const { view } = desk.get();
    await desk.edits.finish();

    for (const t of screens.keys()) {
      const isHatched = await review.sent(t);
      // A word counts as drawn over only when a place that is on holds the whole of it. For the
      // badge any overlap is enough.
      const isDrawnHatched = (word: Rect) => view.placesAt(t).some(({ on, box }) => on && within(word, box));
      expect(wordsOn(t).map(isHatched)).toEqual(wordsOn(t).map(isDrawnHatched));
      expect(isHatched(BADGE)).toBe(view.placesAt(t).some(({ on, box }) => on && overlapOf(box, BADGE) > 0));
    }
    const { segments } = await review.outcome;
    for (const [seg, text] of said.entries()) {
      const wordsSent = segments[seg]?.text.split('   ');
      for (const { on, start } of view.saidIn(seg)) {
        // Counts the separators before `start` to find the word: in `Jane   smith   order`,
        // `smith` starts at 7, the slice `Jane   ` splits in two, and 2 − 1 gives word 1.
        if (on) expect(wordsSent?.[text.slice(0, start).split('   ').length - 1]).toMatch(/^\[redacted\]/);
      }
    }
  },
);

test('patches that are lost, doubled, late or of another import leave the copy equal to the review', async () => {
  const random = seeded(3);
  const main = createFakeMain();
  const review = await startPrivacyReview(Array(12).fill({ rows: ['smith'] }), { reads: 0, main });
  const late: ReviewPatch[] = [];
  let isUnruly = true;
  const follower = followPrivacyReview({
    videoImportPrivacyReview: main.bridge.videoImportPrivacyReview,
    // Each patch is passed on no times, once or twice while `isUnruly` holds. Some are also kept
    // in `late` and handed over afterwards in reverse order.
    onVideoImportReview: (hear) =>
      main.bridge.onVideoImportReview((patch) => {
        // The same patch under another import's id, which says that the review is down. The copy
        // must take no notice of it.
        hear({ ...patch, id: 'another', down: true });
        if (random() < 0.3) late.push(patch);
        for (let times = isUnruly ? Math.floor(random() * 3) : 1; times > 0; times--) hear(patch);
        if (random() < 0.3) late.splice(0).reverse().forEach(hear);
      }),
  });
  for (let n = 1; n <= 12; n++) {
    // The texts grow from `sm` to `smithsonian1`, while one more screen is read and `b1` is
    // switched on the first screen in each round, so patches of several kinds mix.
    await review.op({ op: 'add-text', text: 'smithsonian1'.slice(0, n + 1) });
    review.letRead(1);
    await review.op({ op: 'toggle', id: 'b1', t: 0 });
  }
  await expect.poll(review.isSettled).toBe(true);
  // From here a patch is heard at least once. The last change therefore surely reaches the copy,
  // which must then also make up for what it missed.
  isUnruly = false;
  await review.op({ op: 'remove', id: 'b2' });
  await expect.poll(() => follower.get().loaded?.state).toEqual(await review.snapshot());
});

test('blurs that share a text are one row, which goes and comes back as one', async () => {
  const { review, desk } = await openDesk([{ rows: ['smith'] }, { rows: ['SMITH'] }, { rows: ['smith'] }], {
    reads: 0,
  });
  const rows = () => desk.get().view.rows.map(({ id, lines, screens, state }) => [id, lines, screens, state]);
  // Neither screen has been read yet, so the two boxes cannot be known to cover the same text and
  // stand in rows of their own.
  for (const t of [0, 1]) await review.op({ op: 'add-box', t, box: NAME });
  expect(rows()[0]).toEqual(['o:b2', ['Reading this screen…'], [1], 'on']);
  review.letRead();
  // Once read, the two rows become one, regardless of case. It also takes in the third screen,
  // where no box was drawn.
  await expect.poll(rows).toEqual([['o:b1', ['smith'], [0, 1, 2], 'on']]);

  for (const row of desk.get().view.rows) desk.removeRow(row);
  await expect.poll(rows).toEqual([]);
  expect(desk.get().toast?.message).toBe('Blur removed from 3 screens');
  // A single undo brings back all three screens under the same row id.
  await desk.get().toast?.action?.run();
  await expect.poll(rows).toEqual([['o:b1', ['smith'], [0, 1, 2], 'on']]);
});

test('Continue waits for a box whose picture is still coming, and for its answer', async () => {
  const { main, review, desk, givePictures } = await openDesk([{ rows: ['smith'] }], { hasPictures: false });
  desk.edits.draw(0, drawnOver(NAME));
  // The picture is refused, so the box cannot be sent and the review stays open. The box is kept:
  // the next `finish` sends it without a new drawing.
  await desk.edits.finish();
  expect(desk.get().toast?.message).toMatch(
    /^1 blur could not be added \(Its screen has not loaded yet\.\), so nothing has been sent/,
  );

  givePictures();
  const answers = main.hold('video-import-privacy-op');
  const finishing = desk.edits.finish();
  const answer = await answers.next();
  // The box has been sent but not answered. Going on now could let the import run without it.
  expect(main.calls('video-import-privacy-done')).toEqual([]);
  answer.release();
  await finishing;
  expect((await review.sent(0))(NAME)).toBe(true);
});

test('a blur that is refused while Continue waits for it stops the import from going on', async () => {
  const { main, desk } = await openDesk([{}]);
  main.answer('video-import-privacy-op', () => failure('This review is full.'));
  // Not awaited, so that its request is still under way when `finish` begins.
  void desk.addTextBlur('smith');
  await desk.edits.finish();
  // The user sees the reason for the refusal, and `finishing` falls back to false, so the page is
  // not left waiting.
  expect([desk.get().toast?.message, desk.edits.get().finishing]).toEqual(['This review is full.', false]);
  expect(main.calls('video-import-privacy-done')).toEqual([]);
});

test('pictures that fail are asked for again after a pause, and only ten full ones are held', async () => {
  const { main, clock, desk, givePictures } = await openDesk(Array(14).fill({}), { hasPictures: false });
  // All sixteen requests must have gone out before pictures are given; what arrives after the
  // pause is then the fruit of a second asking.
  await expect.poll(() => main.calls('video-import-privacy-frame').length).toBe(2 + 14);
  givePictures();
  await clock.advance(1500);
  await expect.poll(() => desk.pictures.get().thumb.size).toBe(14);
  // Waiting at each stop makes sure that all 14 full pictures were held at some time. That is four
  // more than are kept, and screen 0, the first visited, has had to give way.
  for (let index = 0; index < 14; index++) {
    desk.goTo(index);
    await untilStore(desk.pictures, ({ full }) => full.has(index));
  }
  expect([desk.pictures.get().full.size, desk.pictures.get().full.has(0)]).toEqual([10, false]);
});
