/*
 * Asks for the picture digests of a package, a folder and a process file lying side by side, so
 * that the three answers stay distinct: digests, null and an empty list.
 */
import { hash } from 'node:crypto';
import path from 'node:path';
import { expect, test } from 'vitest';
import { pngPicture, writeSop } from '../../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { createPackages } from './packages.ts';
import { pictureDigestsOf } from './picture-digests.ts';

// The folder’s failed read is caught and becomes null; the '.osproc' file is answered by its
// ending, before anything is opened.
test('the pictures of a draft that is being discarded are told, and of a folder it is said that they can’t be', async () => {
  const folder = tempFolder();
  const at = (name: string) => path.join(folder, name);
  const digestsOf = (name: string) => pictureDigestsOf(createPackages(), at(name));
  const picture = pngPicture();
  await writeSop(at('draft.ostrel.discarding.m1.2'), { steps: [{ picture }] });
  putFiles(folder, { 'versions/old.ostrel': '', 'week.osproc': '{}' });
  expect(await Promise.all(['draft.ostrel.discarding.m1.2', 'versions', 'week.osproc'].map(digestsOf))).toEqual([
    [hash('sha256', picture)],
    null,
    [],
  ]);
});
