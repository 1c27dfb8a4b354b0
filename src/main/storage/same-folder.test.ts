/*
 * Checks `sameFolder` on real folders and a symbolic link, so the answers come from the disk and
 * not from comparing the written paths alone.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith } from '../../../test/support/temp-folder.ts';
import { sameFolder } from './same-folder.ts';

test('a folder and a link to it are the same; its neighbour is not', async () => {
  const top = folderWith('a/x', 'b/x');
  const at = (name: string) => path.join(top, name);
  symlinkSync(at('a'), at('link'));
  expect([await sameFolder(at('a'), at('link')), await sameFolder(at('a'), at('b'))]).toEqual([true, false]);
});
