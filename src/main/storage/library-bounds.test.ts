/*
 * Tests the walks up and down from a folder against small trees on disk, where a hidden folder
 * with a file in it makes its parent a library.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith } from '../../../test/support/temp-folder.ts';
import { findAncestorLibrary, findNestedLibraries, scanBelow } from './library-bounds.ts';

test('nested libraries are found shallowest first and not entered; a linked hidden folder makes none', async () => {
  const root = folderWith('a/b/.ostrel_library/x', 'c/.ostrel_library/x', 'c/d/.ostrel_library/x', 'e/x');
  // `e` gets only a link to a hidden folder, so it must be missing from the result below.
  symlinkSync(path.join(root, 'c/.ostrel_library'), path.join(root, 'e/.ostrel_library'));
  expect(await findNestedLibraries(root)).toEqual([['c'], ['a', 'b']]);
  // The last two levels don't exist; the walk still climbs past them to `a/b`.
  expect(await findAncestorLibrary(path.join(root, 'a/b/not/yet'))).toBe(path.join(root, 'a/b'));
  expect(await findAncestorLibrary(path.join(root, 'c'))).toBeNull();
});

test.each([
  [['.ostrel_library/x', 'a.ostrel'], { verdict: 'documents', own: true }],
  [['sub/.a.ostrel.icloud'], { verdict: 'documents', own: false }],
  [['sub/a.ostrel', 'sub/.ostrel_library/x'], { verdict: 'contains-library' }],
  [['.git/a.ostrel', 'a/b/x'], { verdict: 'clear' }],
  [['a/b/c/x'], { verdict: 'too-large' }],
])('below %j lies %j', async (files, expected) => {
  // With a limit of 3, `a/b/c/x` fails: the root, `a` and `a/b` are read, and `c` would be the
  // fourth.
  expect(await scanBelow(folderWith(...files), { dirLimit: 3 })).toMatchObject(expected);
});
