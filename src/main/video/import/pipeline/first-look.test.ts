/*
 * Checks how joinSlices carries a state over the border between two slices.
 */
import { expect, test } from 'vitest';
import { joinSlices } from './first-look.ts';

const slice = (from: number, to: number, heldUntil: number, ...states: [t: number, done: number][]) => ({
  from,
  to,
  heldUntil,
  thumbs: [],
  stats: {},
  keyframes: states.map(([t, done]) => ({ t, done, frac: null, box: null, flat: null })),
});

test('a text that is typed from one slice into the next is done at its end, and a page that was left stays left', () => {
  // Given out of order on purpose. 59.5 lies within 2 seconds of 60, so it becomes 64; 80 is far
  // from 120 and stays.
  const typing = [slice(60, 120, 64, [70, 80]), slice(0, 60, 0, [0, 20], [58, 59.5]), slice(120, 180, 180)];
  expect(joinSlices(typing).map(({ t, done }) => [t, done])).toEqual([
    [0, 20],
    [58, 64],
    [70, 80],
  ]);
});
