// Tells the pictures of an SOP's file by their SHA-256, as the cache of cleaned pictures names them.

import { hash } from 'node:crypto';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { contentsOf } from './package-reader.ts';
import type { Packages } from './packages.ts';

/** None for a file of another kind; null when it cannot be told. */
export async function pictureDigestsOf({ withPackage }: Pick<Packages, 'withPackage'>, file: string) {
  if (!file.endsWith(OSTREL_EXT)) return [];
  return withPackage(file, async (opened) => {
    const digests: string[] = [];
    for (const entry of (await contentsOf(opened, file)).others)
      digests.push(hash('sha256', await opened.unpacked(entry)));
    return digests;
  }).catch(() => null);
}
