import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith } from '../../../test/support/temp-folder.ts';
import { collectPackages } from './collect-packages.ts';
import { findAncestorLibrary, findNestedLibraries, scanBelow } from './library-bounds.ts';
import { isInsideVersionArchive } from './library-store.ts';
import { sameFolder } from './same-folder.ts';

test('nested libraries are found shallowest first and not entered; a linked hidden folder makes none', async () => {
  const root = folderWith('a/b/.ostrel_library/x', 'c/.ostrel_library/x', 'c/d/.ostrel_library/x', 'e/x');
  symlinkSync(path.join(root, 'c/.ostrel_library'), path.join(root, 'e/.ostrel_library'));
  expect(await findNestedLibraries(root)).toEqual([['c'], ['a', 'b']]);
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
  expect(await scanBelow(folderWith(...files), { dirLimit: 3 })).toMatchObject(expected);
});

test('collecting takes a folder’s files before its folders, and only what the library shows', async () => {
  const root = folderWith(
    ...['b/3.ostrel', 'A/2.ostrel', 'z.ostrel', 'notes.txt', '.ostrel_library/versions/l/old.ostrel'],
    ...['library-backup-pre-root-change-1/x.ostrel', 'inner/.ostrel_library/x', 'inner/theirs.ostrel'],
  );
  expect((await collectPackages(root)).map(({ segments, stem }) => [...segments, stem].join('/'))).toEqual([
    'z',
    'A/2',
    'b/3',
  ]);
});

test('a folder and a link to it are the same; its neighbour is not', async () => {
  const top = folderWith('a/x', 'b/x');
  const at = (name: string) => path.join(top, name);
  symlinkSync(at('a'), at('link'));
  expect([await sameFolder(at('a'), at('link')), await sameFolder(at('a'), at('b'))]).toEqual([true, false]);
});

test.each([
  ['/lib/.ostrel_library/Versions/l/a.ostrel', true],
  ['/lib/.versions/l/a.ostrel', true],
  ['/lib/.ostrel_library/versions-old/a.ostrel', false],
])('%s is archived: %s', (file, archived) => {
  expect(isInsideVersionArchive('/lib', file)).toBe(archived);
});
