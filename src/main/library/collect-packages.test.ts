/*
 * Builds a small library on disk and checks which packages are listed, and in what order.
 */
import { expect, test } from 'vitest';
import { folderWith } from '../../../test/support/temp-folder.ts';
import { collectPackages } from './collect-packages.ts';

test('collecting takes a folder’s files before its folders, and only what the library shows', async () => {
  // The last two entries give `inner` a `.ostrel_library` of its own, and the expected list leaves
  // its package out.
  const root = folderWith(
    'b/3.ostrel',
    'A/2.ostrel',
    'z.ostrel',
    'notes.txt',
    '.ostrel_library/versions/l/old.ostrel',
    'library-backup-pre-root-change-1/x.ostrel',
    'inner/.ostrel_library/x',
    'inner/theirs.ostrel',
  );
  expect((await collectPackages(root)).map(({ segments, stem }) => [...segments, stem].join('/'))).toEqual([
    'z',
    'A/2',
    'b/3',
  ]);
});
