/*
 * Compares each tag change with the list or null it should give: `A` is not added beside `a`, yet
 * `a` may become `A`, as renaming compares with the others only.
 */
import { expect, test } from 'vitest';
import { withTagAdded, withTagRenamed } from './tag-list.ts';

test.for([
  ['add', withTagAdded(['a'], ' b '), ['a', 'b']],
  ['add again', withTagAdded(['a'], 'A'), null],
  ['rename', withTagRenamed(['a', 'b'], 0, 'A'), ['A', 'b']],
  ['rename to itself', withTagRenamed(['a', 'b'], 0, 'a '), null],
  ['rename to another', withTagRenamed(['a', 'b'], 0, 'b'), ['b']],
  ['rename to blanks', withTagRenamed(['a', 'b'], 1, ' '), ['a']],
] as const)('tags: %s', ([, tags, wanted]) => {
  expect(tags).toEqual(wanted);
});
