/*
 * Checks how a draft's list is merged with what is present, how it is reordered by single moves,
 * and how it is turned into the sequence to submit.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { buildSubmitSequence, mergeStagedOrder, moveListItem, reorderMoves, type StagedEntry } from './staged-order.ts';

/** Capitals are frames; "p…" are pictures, and the other small letters notes. */
const orderOf = (names: string) =>
  names.split(' ').map((name): StagedEntry => (/[A-Z]/.test(name) ? { t: 'frame', k: name } : { t: 'item', id: name }));

// X has gone and the second B is a duplicate, so B, n and A are kept. C and m are new and go in
// together.
test.each([
  ['before the chosen entry, frames first', 'i:n', 'B C m n A'],
  ['at the end when that entry has gone', 'f:X', 'B n A C m'],
])('what is new goes %s', (_, insertBefore, merged) => {
  expect(mergeStagedOrder(orderOf('B X n A B'), ['A', 'B', 'C'], ['m', 'n'], insertBefore)).toEqual(orderOf(merged));
});

test('the moves bring any list into any order', async () => {
  const keys = [...'abcdefg'];
  await fc.assert(
    fc.property(fc.shuffledSubarray(keys), (wanted) => {
      // The moves count from 1 but `moveListItem` counts from 0. The key "gone" isn't in the list
      // and must not shift any place.
      const moved = reorderMoves(keys, ['gone', ...wanted]).reduce(
        (list, [from, to]) => moveListItem(list, from - 1, to - 1),
        keys,
      );
      expect(moved.slice(0, wanted.length)).toEqual(wanted);
    }),
  );
});

test('what stands between screenshots names those after it, and only neighbouring pictures of one place are joined', () => {
  // Here p3 and p4 differ in anchor, and m parts p4 from p5. Only p1 and p2 stand between frames,
  // so they alone name a later one.
  const built = buildSubmitSequence(
    orderOf('n A p1 p2 B p3 p4 m p5'),
    (id) => id.startsWith('p'),
    (id) => (id === 'p4' ? 2 : null),
  );
  expect(built.frameOrder).toEqual(['A', 'B']);
  expect(built.sequence).toEqual([
    { type: 'item', id: 'n', anchor: null },
    { type: 'capture' },
    { type: 'images', ids: ['p1', 'p2'], anchor: null, beforeFrames: ['B'] },
    { type: 'images', ids: ['p3'], anchor: null },
    { type: 'images', ids: ['p4'], anchor: 2 },
    { type: 'item', id: 'm', anchor: null },
    { type: 'images', ids: ['p5'], anchor: null },
  ]);
});
