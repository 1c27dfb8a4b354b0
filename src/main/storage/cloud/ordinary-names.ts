// A sync client keeps no second copy of a file whose name already tells of a conflict: of two people who go on writing
// in such a file, one would lose everything. So it gets an ordinary name.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { digestOf } from '../../kit/file-digest.ts';
import type { Files } from '../../kit/files.ts';
import { placeNew } from '../../kit/write-file.ts';
import { parseConflictName } from './conflict-names.ts';

/** The new name ends in these first letters of the old one's SHA-256. */
export const MARK_LENGTH = 6;

/** From the old name alone, so that every computer chooses the same. Null for a name that may stay. */
export function ordinaryNameFor(file: string): string | null {
  const { dir, name, ext } = path.parse(file);
  const conflict = parseConflictName(name);
  if (conflict?.provider !== 'syncthing') return null;
  const mark = createHash('sha256').update(name).digest('hex').slice(0, MARK_LENGTH);
  return path.join(dir, `${conflict.base}_${mark}${ext}`);
}

/**
 * Answers the file's new place; null for a name that stays. Another computer may have been faster: the same file is then
 * there only once, and another one leaves this as it is.
 */
export async function giveOrdinaryName(file: string, files: Files): Promise<string | null> {
  const place = ordinaryNameFor(file);
  if (place === null) return null;
  try {
    await placeNew(file, place, files);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST' || (await digestOf(place)) !== (await digestOf(file))) throw error;
    await files.rm(file, { force: true });
  }
  return place;
}
