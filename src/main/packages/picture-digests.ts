// Tells the pictures of an SOP's file by their SHA-256, as the cache of cleaned pictures names them.

import { digestOfBytes } from '../kit/file-digest.ts';
import { PROCESS_EXT } from '../storage/library-names.ts';
import { contentsOf } from './package-reader.ts';
import type { Packages } from './packages.ts';

/** Of an SOP under any name, for one that is being discarded has another. Null when it cannot be told, as for a folder. */
export async function pictureDigestsOf({ withPackage }: Pick<Packages, 'withPackage'>, file: string) {
  if (file.endsWith(PROCESS_EXT)) return [];
  return withPackage(file, async (opened) => {
    const digests: string[] = [];
    for (const entry of (await contentsOf(opened, file)).others)
      digests.push(await digestOfBytes(await opened.unpacked(entry)));
    return digests;
  }).catch(() => null);
}
