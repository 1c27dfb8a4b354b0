/*
 * Checks turned() on six numbered pixels, stored 2 wide and 3 high when the turns are odd.
 */
import { expect, test } from 'vitest';
import { turned } from './grey.ts';

test.for([
  [1, [5, 3, 1, 6, 4, 2]],
  [2, [6, 5, 4, 3, 2, 1]],
  [3, [2, 4, 6, 1, 3, 5]],
] as const)('a picture after %i quarter turns to the right', ([turns, upright]) => {
  expect([...turned(Uint8Array.of(1, 2, 3, 4, 5, 6), turns, { width: 3, height: 2 })]).toEqual(upright);
});
