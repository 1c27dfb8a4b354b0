/*
 * Feeds drawn grey pictures to the keyframe selector and checks which moments it picks and why it
 * passed over the rest. Patches are painted onto a white screen, each screen is repeated as
 * samples half a second apart, and the selector's final result is compared. A sample that differs
 * much from either neighbour is unsettled, so a screen that appears at 2 s gives its keyframe at
 * 2.5 s.
 */
import { expect, test } from 'vitest';
import { createKeyframeSelector } from './selector.ts';

const [WIDTH, HEIGHT] = [640, 360];
type Patch = [x: number, y: number, width: number, height: number, luma: (x: number, y: number) => number];

/** Black and white squares, in another pattern for each seed. */
const writing =
  (seed: number, scrolled = 0) =>
  (x: number, y: number) =>
    (Math.sin((x >> 2) * 12.9898 + ((y + scrolled) >> 2) * 78.233 + seed) * 43758) % 1 > 0.6 ? 0 : 255;
const page = (seed: number, scrolled = 0): Patch => [20, 20, 300, 300, writing(seed, scrolled)];
/**
 * Covers about 0.02 of the picture, under the limits for a dismissal (0.04) and for an edit in
 * progress (0.07).
 */
const small = (seed: number): Patch => [450, 50, 120, 40, writing(seed)];
/** Each with a frame and a text of its own. */
const fields = (...seeds: number[]): Patch[] => seeds.map((seed, at) => [340 + 140 * at, 50, 120, 20, writing(seed)]);
/**
 * Black columns of the first part end at 437 and those of the second begin at 444, within the
 * letter gap of 8, so the text counts as typed on.
 */
const line = [350, 444, 538].map((x): Patch => [x, 50, 90, 20, (x) => (x % 4 < 2 ? 0 : 255)]);
/** The text of a cell shows above its sheet, too. */
const inCell = (parts: number): Patch[] => [
  page(1),
  ...line.slice(0, parts).flatMap(([x, , ...rest]) => [50, 200].map((y): Patch => [x, y, ...rest])),
];
/** Two and two lie across from each other. */
const corners = [
  [400, 50],
  [500, 120],
  [500, 50],
  [400, 120],
].map(([x = 0, y = 0]): Patch => [x, y, 60, 20, writing(1)]);
/**
 * Its 112 pixels pass as a cursor. Three make 336 of 230400, or 0.00146: over `realChange`, so the
 * clusters must be looked at, yet under `stable`, so no sample is unsettled.
 */
const pointer = (x: number): Patch => [x, 330, 8, 14, () => 0];

function screen(patches: Patch[]): Uint8Array {
  const grey = new Uint8Array(WIDTH * HEIGHT).fill(255);
  for (const [left, top, width, height, luma] of patches) {
    // Nothing is clipped: a patch that passes the right edge would go on in the next row.
    for (let y = top; y < top + height; y++) for (let x = left; x < left + width; x++) grey[y * WIDTH + x] = luma(x, y);
  }
  return grey;
}

/** Each screen stands for two seconds. */
function watch(screens: Patch[][], samplesEach = 4) {
  const selector = createKeyframeSelector();
  const samples = screens.map(screen).flatMap((grey) => Array<Uint8Array>(samplesEach).fill(grey));
  for (const [at, grey] of samples.entries()) selector.push(grey, at / 2);
  return selector.finish();
}

test.for<[string, Patch[][], number[], object]>([
  ['nothing', [], [], { samples: 0 }],
  ['a new page', [[page(1)], [page(2)]], [0, 2.5], { unsettled: 2 }],
  ['pointers', [[page(1)], [page(1), pointer(10), pointer(100), pointer(200)]], [0], { cursor_or_tiny: 7 }],
  ['a scroll down and up', [[page(1)], [page(1, 90)], [page(1, 30)]], [0], { scroll: 2 }],
  ['a scroll beside a clock', [[page(1)], [page(1, 90), [400, 40, 130, 130, () => 0]]], [0], { scroll: 1 }],
  ['a blank screen between two', [[page(1)], [], [page(2)]], [0, 4.5], { loading: 1 }],
  [
    'a dialog that stands long on a bare screen',
    [[page(1)], ...Array(3).fill([small(1)]), [page(2)]],
    [0, 2.5, 8.5],
    {},
  ],
  ['a pop-up that closes', [[page(1), small(1)], [page(1)]], [0], { dismissal: 1 }],
  ['edits in one place', [0, 1, 2, 3].map((seed) => [page(1), small(seed)]), [0, 6.5], { merged_in_progress: 2 }],
  ['a long text', [0, 1, 2, 3].map((parts) => [page(1), ...line.slice(0, parts)]), [0, 6.5], { merged_in_progress: 2 }],
  ['a cell and its bar', [0, 1, 2, 3].map(inCell), [0, 6.5], { merged_in_progress: 2 }],
  ['fields side by side', [[page(1)], [page(1), ...fields(1)], [page(1), ...fields(2, 3)]], [0, 2.5, 4.5], {}],
  ['a choice that stays', [0, 1, 2].map((count) => [page(1), ...corners.slice(0, 2 * count)]), [0, 2.5, 4.5], {}],
])('%s', ([, screens, times, stats]) => {
  expect(watch(screens)).toMatchObject({ keyframes: times.map((t) => ({ t })), stats });
});

// The form moves down 40 rows, but the strip it would have lost at the bottom was blank before, so
// `losesSomething` rejects the scroll.
test('a message that pushes a form down is a new state, though the form only moves', () => {
  const form = (top: number): Patch => [20, top, 300, 150, (x, y) => writing(1)(x, y - top)];
  const message: Patch = [20, 20, 300, 24, writing(2)];
  expect(watch([[form(20)], [message, form(60)]])).toMatchObject({
    keyframes: [{ t: 0 }, { t: 2.5 }],
    stats: { scroll: 0 },
  });
});

// At most 144 pixels are typed, too few for a new state, so they only move `done` on. The sample
// at 7.5 s already borders on the scroll.
test('a state is pictured when all is typed into it, and before the page is scrolled away', () => {
  const typed = (length: number): Patch => [40, 330, length, 6, writing(3)];
  const screens = [[page(1)], ...[8, 16, 24].map((length) => [page(1), typed(length)]), [page(1, 90)]];
  expect(watch(screens).keyframes).toMatchObject([{ t: 0, done: 7 }]);
});

test('a screen that never stands still gives only its first picture', () => {
  const screens = [1, 2, 3, 4].map((seed) => [page(seed)]);
  expect(watch(screens, 1).keyframes).toMatchObject([{ t: 0, frac: null, box: { x0: 0, y0: 0, x1: 639, y1: 359 } }]);
});

// The face last changes at 30 s. Three still steps later its parts are no longer restless, and the
// sample then judged, at 31 s, shows it gone.
test('what is done beside a face that never stands still is seen, also when that starts or stops', () => {
  const face = (at: number): Patch => [500, 200, 100, 100, writing(50 + at)];
  const screens = Array.from({ length: 80 }, (_, at) => [page(Math.floor(at / 16)), ...(at < 60 ? [face(at)] : [])]);
  const { keyframes } = watch(screens, 1);
  expect(keyframes.map(({ t }) => t)).toEqual([0, 8.5, 16.5, 24.5, 31, 32.5]);
  expect(keyframes[1]?.box).toEqual({ x0: 20, y0: 20, x1: 319, y1: 319 });
});

// Seed 11 first shows at 5.5 s; its third still step lets the sample at 6.5 s count.
test('what was changed again and again and then stands for two seconds is a keyframe', () => {
  const searching = [...Array(12).keys(), 11, 11, 11, 11].map((seed) => [page(seed)]);
  expect(watch([...searching, ...Array(4).fill([page(20)])], 1).keyframes.map(({ t }) => t)).toEqual([0, 6.5, 8.5]);
});

test('a keyframe says where the screen changed, and how flat it is there', () => {
  const changeTo = (luma: Patch[4]) => watch([[page(1)], [page(1), [400, 100, 200, 200, luma]]]).keyframes[1];
  expect(changeTo(() => 90)).toEqual({
    t: 2.5,
    done: 3.5,
    frac: 0.1736,
    flat: 1,
    box: { x0: 400, y0: 100, x1: 599, y1: 299 },
  });
  // Neighbours differ by 7 or 3 before the remainder of 5, so no two are equal.
  expect(changeTo((x, y) => 90 + ((x * 7 + y * 3) % 5))?.flat).toBe(0);
});
