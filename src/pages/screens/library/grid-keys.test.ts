/*
 * Checks indexAfterKey on seven items in three columns: stops at the edges, the short last row,
 * and an unknown key.
 */
import { expect, test } from 'vitest';
import { indexAfterKey } from './grid-keys.ts';

// 0 1 2
// 3 4 5
// 6
test.each([
  ['ArrowRight', 2, 3],
  ['ArrowLeft', 0, 0],
  ['ArrowUp', 1, 1],
  ['ArrowDown', 5, 6],
  ['ArrowDown', 6, 6],
  ['PageUp', 5, 2],
  ['PageDown', 1, 6],
  ['x', 1, null],
])('%s takes the cursor from %i to %s', (key, from, to) => {
  expect(indexAfterKey(key, from, { count: 7, columns: 3, rowsPerPage: 5 })).toBe(to);
});
