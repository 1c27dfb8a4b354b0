// What a library leaves in its old folder when it moves and the folder has to stay: where it went, and which files it
// took along. Other computers sync or share that folder. They find it read-only, and their later work comes along.

import fs from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { confinedRealFile } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { readJsonFile } from '../cloud/sync-state.ts';

export const MOVED_BASENAME = 'moved.json';

export interface MovedMark {
  /** As the computer that moved it names the folder. */
  to: string;
  /** The checksum of each file that was taken along, then or later, by its path below the root, with "/" between the names. */
  copied: ReadonlyMap<string, string>;
}

const movedMarkPath = (root: string): string => path.join(root, INTERNAL_PARENT, MOVED_BASENAME);

/** Null for a library that is where it belongs. */
export async function readMovedMark(root: string): Promise<MovedMark | null> {
  const found = confinedRealFile(movedMarkPath(root), root);
  const { to, copied } = fieldsOf(found.ok ? await readJsonFile(found.safePath) : undefined);
  if (!textOr(to)) return null;
  return {
    to: textOr(to),
    copied: new Map(Object.entries(fieldsOf(copied)).map(([file, sum]) => [file, textOr(sum)])),
  };
}

export const writeMovedMark = (root: string, { to, copied }: MovedMark): Promise<void> =>
  writeFileSafely(movedMarkPath(root), JSON.stringify({ to, copied: Object.fromEntries(copied) }), {
    what: 'noting that the library has moved',
  });

export const removeMovedMark = (root: string): Promise<void> => fs.rm(movedMarkPath(root), { force: true });
