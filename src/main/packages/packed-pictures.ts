// Remembers, for each working folder, where its pictures already lie compressed: in the package that it was
// last opened from or sealed to. Those bytes were checked on the way, so a save can copy them as they are.

import type { Stats } from 'node:fs';
import path from 'node:path';
import { createLruCache } from '../kit/lru-cache.ts';
import { type StatSignature, signatureChanged } from '../storage/cloud/package-integrity.ts';
import type { ZipEntry } from './zip/zip-format.ts';

/** File times are this coarse on some disks: a younger file could change again and look the same. */
export const SETTLED_MS = 2000;
const FOLDERS_REMEMBERED = 32;

export interface PackedPicture {
  file: string;
  stats: Stats;
  entry: ZipEntry;
}

export type PackedPictures = ReturnType<typeof createPackedPictures>;

// Not by path: a picture is unpacked in one folder and sealed after that folder was renamed.
const keyOf = (file: string, { ino, size, mtimeMs }: Stats) => `${ino} ${size} ${mtimeMs} ${path.basename(file)}`;

export function createPackedPictures() {
  const folders = createLruCache<string, { signature: StatSignature; entries: Map<string, ZipEntry> }>({
    maxEntries: FOLDERS_REMEMBERED,
  });

  return {
    /** `seenAt` is a time before any of the pictures' bytes were read. */
    remember(workingDir: string, signature: StatSignature, pictures: PackedPicture[], seenAt: number): void {
      const entries = new Map<string, ZipEntry>();
      for (const { file, stats, entry } of pictures) {
        const { name, method, crc, size, packedSize, offset } = entry;
        if (seenAt - stats.mtimeMs < SETTLED_MS) continue;
        entries.set(keyOf(file, stats), { name, method, crc, size, packedSize, offset });
      }
      folders.set(path.resolve(workingDir), { signature, entries });
    },

    /** The entry that holds this very picture in the package with that signature, if it is known. */
    find(workingDir: string, signature: StatSignature, file: string, stats: Stats): ZipEntry | undefined {
      const known = folders.get(path.resolve(workingDir));
      return signatureChanged(known?.signature, signature) ? undefined : known?.entries.get(keyOf(file, stats));
    },
  };
}
