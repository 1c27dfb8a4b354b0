/*
 * Plays whole reviews from the first reading to the finished import, on screens made of rows of
 * letters. A test sends the page's operations, goes on with `goOn`, and then checks the places
 * hatched in the pictures sent and the words replaced in the speech. Where timing matters, `reads`
 * holds the reader back after that many screens until `letRead` is called. The last test leaves
 * the gate out and feeds the matcher directly, to count the patches.
 */
import { expect, test } from 'vitest';
import { BADGE, lettersAt, type MadeScreen, startPrivacyReview } from '../../../../test/support/privacy-review.ts';
import { blurPlaces, type ReviewPatch } from '../../../shared/privacy-review.ts';
import type { Rect } from '../../../shared/rects.ts';
import { downReading, failedReading } from '../../text-reading/readings.ts';
import { createMatcher } from './matcher.ts';

/**
 * The second row holds the name inside a longer word, which tells whole-word hiding from the wider
 * kind.
 */
const SMITH: MadeScreen = { rows: ['smith', 'smithson@lab'] };
const NAME = lettersAt(0, 0, 5);
const ADDRESS = lettersAt(1, 0, 12);
const around = ([x, y, w, h]: Rect) => [x - 2, y - 2, w + 4, h + 4];

test('a box over a name hides it on every screen and in the speech, also where the reader lost its space', async () => {
  const screens = [{ rows: ['NorthgateLtd'] }, { rows: ['Order', 'for NorthgateLtd'] }];
  const review = await startPrivacyReview(screens, { said: ['Pick Northgate Ltd now.'] });
  await review.op({ op: 'add-box', t: 0, box: around(lettersAt(0, 0, 12)) });
  await review.goOn();

  const isHatched = await review.sent(1);
  // "Order" must stay readable while the name after "for" is hatched, although the box was drawn
  // on another screen.
  expect([lettersAt(0, 0, 5), lettersAt(1, 4, 12)].map(isHatched)).toEqual([false, true]);
  const { segments, redact, figures } = await review.outcome;
  expect(segments[0]?.text).toBe('Pick [redacted] now.');
  expect(redact('see northgateltd.com')).toBe('see [redacted].com');
  expect(figures).toEqual({ redacted: 1, kept: 0 });
  // The log may tell of boxes, but never of the words under them.
  expect(review.seen.log.join()).not.toMatch(/northgate/i);
  expect(review.seen.closed).toBe(1);
  expect(await review.op({ op: 'remove', id: 'b1' })).toEqual({ ok: false, error: 'The review is not open.' });
  // A screen that was never in the review.
  expect((await review.sent(9))(BADGE)).toBe(true);
});

test('a name is hidden also where the reader mistook a letter, whichever of the two was boxed', async () => {
  // The boxed spelling has a g where the other screen and the speech have a q. "Lundkvist" differs
  // from both in two letters and must stay visible.
  const screens = [{ rows: ['Lindgvist'] }, { rows: ['Lindqvist', 'Muller', 'Lundkvist'] }];
  const review = await startPrivacyReview(screens, { said: ['Ask Lindqvist.'] });
  await review.op({ op: 'add-box', t: 0, box: lettersAt(0, 0, 9) });
  await review.op({ op: 'add-text', text: 'Müller' });
  await review.goOn();
  expect([0, 1, 2].map((row) => lettersAt(row, 0, 6)).map(await review.sent(1))).toEqual([true, true, false]);
  expect((await review.outcome).segments[0]?.text).toBe('Ask [redacted].');
});

test('a box over three lines becomes three blurs, and one over no text follows its pixels', async () => {
  const review = await startPrivacyReview([{ rows: ['Jane', 'Doe', 'Leeds'], badge: true }, {}, { badge: true }], {
    reads: 1,
  });
  await review.op({ op: 'add-box', t: 0, box: [5, 5, 60, 70] });
  await review.op({ op: 'add-box', t: 0, box: BADGE });
  review.letRead();
  await expect.poll(review.isSettled).toBe(true);
  const { blurs } = await review.snapshot();
  // Two drawn boxes give four blurs: one for each line and one without text for the badge. Their
  // order isn't part of the promise, hence the sorting.
  expect(blurs.map(({ texts }) => texts.join()).sort()).toEqual(['', 'Doe', 'Jane', 'Leeds']);
  await review.goOn();
  // Screen 1 has no badge, so the same place stays clear there: the blur goes by what the picture
  // shows, not by its position.
  expect(await Promise.all([0, 1, 2].map(async (t) => (await review.sent(t))(BADGE)))).toEqual([true, false, true]);
});

test('the screen that is looked at or drawn on is read next, and drawing does not wait for it', async () => {
  const review = await startPrivacyReview(Array(6).fill(SMITH), { reads: 0 });
  await review.op({ op: 'view', t: 3 });
  expect(await review.op({ op: 'add-box', t: 5, box: NAME })).toMatchObject({ ok: true, blur: { aimed: false } });
  review.letRead();
  // Screen 0 was already begun. The box on 5 then goes before the view of 3, although the view
  // came first, and the rest follow in order.
  await expect.poll(() => review.seen.read).toEqual([0, 5, 3, 1, 2, 4]);
});

test('who goes on before a box was looked under waits for that, and hears when it can’t be done', async () => {
  const unreadable = { ...SMITH, reading: { error: 'too dark' } };
  const review = await startPrivacyReview([SMITH, unreadable, SMITH], { reads: 0 });
  await review.op({ op: 'add-box', t: 1, box: NAME });
  // Not awaited here, since it can't end until the reader is let on in the next step.
  const first = review.goOn();
  review.letRead();
  expect(await first).toMatchObject({ ok: false, error: expect.stringContaining('couldn’t be read') });
  // Follows the advice of the refusal: the typed word covers the name on the screens that could be
  // read, while the box still hides its own place on screen 1.
  await review.op({ op: 'add-text', text: 'smith', words: true });
  expect(await review.goOn()).toEqual({ ok: true });
  expect(await Promise.all([0, 1, 2].map(async (t) => (await review.sent(t))(NAME)))).toEqual([true, true, true]);
});

test('a blurred value leaves in no other text either: inside words from six letters, and also one seen nowhere', async () => {
  const review = await startPrivacyReview([SMITH]);
  for (const text of ['smith', 'Marta Lind', 'Bo']) await review.op({ op: 'add-text', text });
  await review.op({ op: 'add-text', text: 'lab' });
  await review.op({ op: 'toggle', id: 'b4', on: false });
  await review.goOn();
  const { redact } = await review.outcome;
  // "smith" has five letters and so leaves "smithson" alone, while the longer "Marta Lind" is also
  // taken out of "linden". "lab" stays because b4 is switched off, and "Bob" because "Bo" counts
  // only as a whole word.
  expect(redact('Smith, smithson and marta linden in the lab; Bob, not Bo')).toBe(
    '[redacted], smithson and [redacted]en in the lab; Bob, not [redacted]',
  );
});

test('a click switches a place in every blur that lies on it; while one of them hides it, it stays hidden', async () => {
  const review = await startPrivacyReview([SMITH, SMITH, SMITH, SMITH], { said: ['Ask smith.'] });
  await review.op({ op: 'add-box', t: 0, box: NAME });
  await review.op({ op: 'add-box', t: 1, box: NAME });
  await expect.poll(review.isSettled).toBe(true);
  const everyPlace = async () => (await review.snapshot()).blurs.map(blurPlaces);
  // Both boxes lie over the same name, so each blur has the same places. The clicks below go to
  // the second blur only.
  const [, upper] = await everyPlace();
  for (const place of [upper?.places.find(({ t }) => t === 2), upper?.said[0]]) if (place) await review.op(place.op);
  for (const { places, said } of await everyPlace()) {
    // The place on screen 2 and the spoken word must now be off in both blurs, though each click
    // named just one.
    expect([...places.filter(({ on }) => !on).map(({ t }) => t), said[0]?.on]).toEqual([2, false]);
  }

  // Switches b1 on as a whole, after which the name is hidden again in the picture and in the
  // speech.
  await review.op({ op: 'toggle', id: 'b1', on: true });
  await review.goOn();
  expect((await review.sent(2))(NAME)).toBe(true);
  expect((await review.outcome).segments[0]?.text).toBe('Ask [redacted].');
});

// The box alone stands for the word "smith", the typed text also for longer words on a screen. The
// wider one must win, whichever was made first.
test.each([0, 1])('a typed word stays hidden inside longer ones beside a box over it (%i first)', async (first) => {
  const review = await startPrivacyReview([SMITH], { reads: 0 });
  const steps = [
    () => review.op({ op: 'add-text', text: 'smith' }),
    () => review.op({ op: 'add-box', t: 0, box: NAME }),
  ];
  // The steps are functions, so that turning them round changes the order in which the blurs are
  // really made.
  for (const step of first ? steps.reverse() : steps) await step();
  review.letRead();
  await review.goOn();
  expect((await review.sent(0))(ADDRESS)).toBe(true);
});

test.each([
  ['cannot be read', failedReading('jammed')],
  ['finds the reader down', downReading('gone')],
])('a screen that %s after Continue is hatched whole, and what was found stays hidden', async (_, reading) => {
  // This screen fails before Continue and is listed as unread by then, so it goes out as it is.
  // The last one fails only afterwards, when nobody can be told, and is therefore hatched whole.
  const warnedOf = { badge: true, reading: failedReading('too dark') };
  const review = await startPrivacyReview([SMITH, SMITH, warnedOf, { badge: true, reading }], { reads: 3 });
  await review.op({ op: 'add-box', t: 0, box: NAME });
  // Going on sooner would turn screen 2 into a late failure too.
  await expect.poll(async () => (await review.snapshot()).unread).toEqual([2]);
  await review.goOn();
  review.letRead();
  expect([(await review.sent(1))(NAME), (await review.sent(2))(BADGE), (await review.sent(3))(BADGE)]).toEqual([
    true,
    false,
    true,
  ]);
});

test('when the reader goes down during the review, the page is told and boxes stay where they were drawn', async () => {
  const unclear = { ...SMITH, reading: { clarity: { clear: false } } };
  const review = await startPrivacyReview([SMITH, unclear, { reading: downReading('gone') }], {
    reads: 2,
    said: ['Mr smith'],
  });
  await review.op({ op: 'add-box', t: 0, box: NAME });
  review.letRead();
  await expect.poll(review.isSettled).toBe(true);
  await review.op({ op: 'add-text', text: 'smith', words: true });
  // The box has found no text and keeps to screen 0. The typed word is done all the same, although
  // screen 2 stays unread, and still works on the speech.
  expect(await review.snapshot()).toMatchObject({
    down: true,
    unread: [2],
    unclear: [1],
    blurs: [{ texts: [], spots: [0] }, { status: 'done' }],
  });
  await review.goOn();
  expect((await review.outcome).segments[0]?.text).toBe('Mr [redacted]');
});

test.each(['at the gate', 'after Continue'])(
  'a cancel %s ends the review at once and closes its reader',
  async (when) => {
    const review = await startPrivacyReview([SMITH, SMITH], { reads: 0 });
    // With the reader held back, a box would keep `goOn` waiting for ever, so the case after
    // Continue uses a typed text.
    await review.op(when === 'at the gate' ? { op: 'add-box', t: 1, box: NAME } : { op: 'add-text', text: 'smith' });
    if (when === 'after Continue') await review.goOn();
    review.cancel();
    await expect(review.outcome).rejects.toMatchObject({ cancelled: true });
    expect(review.seen.closed).toBe(1);
    // The frame request finds no open review any more and answers without a picture.
    expect(await review.gate.ask('video-import-privacy-frame', { t: 0 })).toEqual({ ok: false });
  },
);

test('with 500 screens and 100 blurs a newly read screen sends counts, and only the blur that it shows', async () => {
  const frames = Array.from({ length: 500 }, (_, t) => t);
  const { state, onScreen, settled } = createMatcher({
    frames,
    segments: [],
    log() {},
    carry: { add: async () => null, copy: () => null },
    need: async () => undefined,
    readAgain: async () => [],
  });
  // Added before the subscription, so that the patches of the adding itself aren't counted.
  // `words` keeps "name4" from matching inside "name42".
  for (let n = 0; n < 100; n++) state.op({ op: 'add-text', text: `name${n}`, words: true });
  const patches: ReviewPatch[] = [];
  state.subscribe((patch) => patches.push(patch));
  for (const t of frames) {
    onScreen({ t, lines: [{ text: t === 7 ? 'name42' : 'nothing', box: NAME, words: [] }], clarity: { clear: true } });
  }
  await settled();
  // Of 500 screens only the one at 7 shows a name, so just one blur may travel whole. Sending all
  // 100 each time would make 50,000.
  expect(patches.flatMap(({ blurs }) => blurs.map(({ text }) => text))).toEqual(['name42']);
  // The last patch tells of its own screen alone, and b100, which is "name99", is done with all
  // 500 checked.
  expect(patches.at(-1)).toMatchObject({
    quiet: true,
    read: [499],
    counts: { b100: { checked: 500, status: 'done' } },
  });
});
