/*
 * Checks how action times, screen changes and speech turn into stretches of work. The helpers make
 * even series of times and one sentence repeated at given times, so that each expected bound can
 * be worked out by hand. A region starts 5 s before its first action and ends 5 s after its last,
 * but stays within the recording.
 */
import { expect, test } from 'vitest';
import {
  coverageGaps,
  densityRegions,
  narrationScore,
  quietStretches,
  withoutNoise,
  workStretches,
} from './activity-regions.ts';

/**
 * Both ends count: `every(10, 0, 60)` gives seven times.
 */
const every = (step: number, from: number, to: number) =>
  Array.from({ length: (to - from) / step + 1 }, (_, at) => from + at * step);
const saying = (text: string, times: number[]) => times.map((start) => ({ start, end: start + 5, text }));

// The burst from 100 to 120 gives 95-125, shorter than the 60 s needed. The five actions up to 180
// span 90 s, but a region needs six. The reversed row shows that order does not matter.
test.for<[string, number[], string]>([
  ['a short burst', every(1, 100, 120), ''],
  ['too few actions', every(20, 100, 180), ''],
  ['work from the first to the last second', [...every(10, 0, 990), 999].reverse(), '0-1000'],
  ['two bursts close together', [...every(10, 0, 60), ...every(10, 200, 260)], '0-265'],
  ['two bursts far apart', [...every(10, 0, 60), ...every(10, 500, 560)], '0-65 495-565'],
])('the regions of %s', ([, events, regions]) => {
  const found = densityRegions(events, 1000).map(({ start, end }) => `${start}-${end}`);
  expect(found.join(' ')).toBe(regions);
});

// The action at 210 is the last one near, and the screen at 240 follows within 45 s, so the end is
// 245. The action at 300 is 90 s away and joins neither stretch. The screen at 490 changes
// nothing, as screens only move an end.
test('a region reaches to the slow work before and after it, and to the screen after the last action', () => {
  const events = [30, ...every(10, 70, 130), 170, 210, 300, ...every(10, 500, 560)];
  const found = workStretches(events, [...events, 240, 290, 490], 1000);
  expect(found.map(({ start, end }) => [start, end])).toEqual([
    [25, 245],
    [495, 565],
  ]);
});

test('what is shown once more is a stretch without new states', () => {
  const [busy, screens] = [[{ start: 0, end: 170 }], [10, 60, 200, 210, 220, 230]];
  expect(quietStretches(busy, [10, 60], screens, 300, 3)).toMatchObject([{ start: 195, end: 235, events: 0 }]);
});

// In the first row two cue words and half a one for "then", among four words, give 62.5. The
// second has 26 letters, just over the 25 that 10 s ask for, so it is speech without cues. The
// sentence at 500 is out of range.
test.for<[string, number, object]>([
  ['Then right-click the checkbox', 10, { per100: 62.5, silent: false, pass: true }],
  ['these buttons and that setting', 10, { per100: 0, silent: false, pass: false }],
  ['I’m sorry.', 10, { silent: true, pass: true }],
  ['lovely weather', 100, { silent: true, pass: true }],
])('the narration "%s" in %d s', ([text, end, narration]) => {
  expect(narrationScore(saying(text, [0, 500]), { start: 0, end })).toMatchObject(narration);
});

test('one sentence again and again is noise, unless it tells what to do', () => {
  const [work, noise] = [saying('Click Next.', every(10, 0, 50)), saying('I’m not sure.', every(10, 100, 150))];
  const ranges = [
    { start: 0, end: 60 },
    { start: 100, end: 160 },
  ];
  expect(withoutNoise([...work, ...noise], ranges)).toEqual(work);
});

// With 10 s of padding, 150 to 600 is open. The last window with a cue is 290-320, hence the end.
// In the second case that window is all that is left, and 30 s are too short.
test('a gap is what is busy, narrated as a demonstration, and far enough from what is covered', () => {
  const [region, events] = [{ start: 0, end: 600 }, every(10, 0, 590)];
  const speech = [...saying('click the button', every(10, 0, 290)), ...saying('how was lunch', every(10, 300, 590))];
  expect(coverageGaps(region, [{ start: 50, end: 140 }], events, speech)).toMatchObject([{ start: 150, end: 320 }]);
  expect(coverageGaps(region, [{ start: 0, end: 280 }], events, speech)).toEqual([]);
});
