// A sync client keeps no second copy of a file whose name already tells of a conflict: of two people who go on writing
// in such a file, one would lose everything. So it gets an ordinary name.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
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

/** One file that bears both names, because a renaming was cut off. */
async function isOneFile(a: string, b: string, files: Files): Promise<boolean> {
  const [first, second] = await Promise.all([files.lstat(a), files.lstat(b)]);
  return first.nlink > 1 && first.ino === second.ino && first.dev === second.dev;
}

/** Answers the file's new place; null for a name that stays. Fails when another file lies there, and removes neither. */
export async function giveOrdinaryName(file: string, files: Files): Promise<string | null> {
  const place = ordinaryNameFor(file);
  if (place === null) return null;
  try {
    await placeNew(file, place, files);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST' || !(await isOneFile(file, place, files))) throw error;
    await files.rm(file, { force: true });
  }
  return place;
}
