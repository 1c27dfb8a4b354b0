/*
 * Checks the folder rules against one small tree that the first tests share and none of them
 * changes. The listing, counting and nearest-folder tests read it, while the move and naming tests
 * pass in their own subjects and names. Paths are relative to the library, and the empty one is
 * its root.
 */
import { expect, test } from 'vitest';
import { processRow, sopRow, treeOf } from '../../../test/support/pages/library-rows.ts';
import {
  childFolders,
  countItemsByFolder,
  folderSubject,
  itemsUnderFolder,
  moveRefusal,
  nearestFolder,
  nextNewFolderName,
  sopSubject,
} from './folders.ts';

/**
 * "ab" begins like "a" without lying in it, so a bare prefix test would fail here. The folder "c"
 * is hidden only through its parent ".trash".
 */
const TREE = treeOf({
  '': [sopRow('top')],
  ab: [sopRow('beside')],
  a: [],
  'a/b': [processRow('process'), sopRow('deep')],
  'a/.trash/c': [sopRow('thrown away')],
  '.cache': [sopRow('cached')],
});

test.each([
  ['', ['top', 'beside', 'deep', 'process']],
  ['a', ['deep', 'process']],
  ['gone', []],
])('below "%s" lie %j', (rel, titles) => {
  expect(itemsUnderFolder(TREE, rel).map(({ title }) => title)).toEqual(titles);
});

test('hidden folders are in no count and no tree', () => {
  // "a" holds nothing itself: its 2 come from "a/b", which also adds 2 to the root's own 1, and
  // "ab" makes it 4.
  expect(Object.fromEntries(countItemsByFolder(TREE))).toEqual({ '': 4, a: 2, 'a/b': 2, ab: 1 });
  const names = [...childFolders(TREE)].map(([rel, folders]) => [rel, folders.map(({ name }) => name)]);
  expect(Object.fromEntries(names)).toEqual({ '': ['a', 'ab'], a: ['b'] });
});

test.each([
  ['a/b', 'a/b'],
  ['a/gone/too', 'a'],
  ['a/.trash/c', 'a'],
  ['gone', ''],
])('the nearest folder to "%s" is "%s"', (rel, nearest) => {
  expect(nearestFolder(TREE, rel)).toBe(nearest);
});

test.each([
  [folderSubject('a'), 'a', 'A folder can’t be moved into itself.'],
  [folderSubject('a'), 'a/b', 'A folder can’t be moved into its own subfolder.'],
  [folderSubject('a'), '', 'Already in this folder.'],
  [folderSubject('a'), 'ab', null],
  [folderSubject('a/b'), '', null],
  [sopSubject(sopRow('deep', { folder: 'a' })), 'a', 'Already in this folder.'],
  [sopSubject(sopRow('deep', { folder: 'a' })), 'a/b', null],
])('moving %j into "%s": %s', (subject, target, refusal) => {
  expect(moveRefusal(subject, target)).toBe(refusal);
});

test('a new folder is offered the first free name, whatever the case of the others', () => {
  expect(nextNewFolderName(['New Folder 2'])).toBe('New Folder');
  // "new folder 2" takes the second name too, since both sides are compared in lower case.
  expect(nextNewFolderName(['New Folder', 'new folder 2'])).toBe('New Folder 3');
});
