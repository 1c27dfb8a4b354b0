// Brings what was written in a library's old folder after its move: by a colleague who was still working there, or whose
// laptop was offline. The mark in the old folder says what has been taken along, so all else is newer. The old folder
// keeps its files: others may still read there, or be writing.

import path from 'node:path';
import { errorMessage } from '../../../../shared/errors.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { pathExists } from '../../../kit/files.ts';
import { INTERNAL_PARENT } from '../../../kit/internal-folder.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { noteCopied, readMovedMark } from '../../identity/moved-mark.ts';
import { realFolder } from '../../library-bounds.ts';
import { ARRIVALS_SUBDIR, FLAT_STORE_SUBDIRS, PENDING_SUBDIR, VERSIONS_SUBDIR } from '../../library-store.ts';
import { copyVerifiedAtomic } from '../../verified-copy.ts';
import type { TellMove } from './move-news.ts';
import { isGone, keyOf, type SourceFile, walkSource } from './source-walk.ts';

/** Of the hidden folder only what people wrote; the rest each library makes for itself. */
const PEOPLES_OWN = [ARRIVALS_SUBDIR, PENDING_SUBDIR, VERSIONS_SUBDIR, ...FLAT_STORE_SUBDIRS];

export const isPeoplesOwn = ([first, second]: string[]): boolean =>
  first !== INTERNAL_PARENT || isOneOf(PEOPLES_OWN, second);

interface Journey {
  from: string;
  to: string;
  log: LogLine;
  signal?: AbortSignal;
  tell?: TellMove;
}

/** Between two folders of one library, with their links resolved. */
export interface Trip {
  fromReal: string;
  toReal: string;
  /** The checksum of each file that both have held alike, by its path. */
  known: ReadonlyMap<string, string>;
}

interface LateFile {
  source: string;
  name: string;
  sum: string;
  /** What was last taken along under this name. */
  before: string | undefined;
}

const digestOrNull = async (file: string) => ((await pathExists(file)) ? digestOf(file) : null);

/** It replaces only what it was made from. A text that both folders have changed arrives beside the other one. */
async function place(late: LateFile, folder: string): Promise<void> {
  const { name: stem, ext } = path.parse(late.name);
  for (let count = 1; ; ) {
    const file = path.join(folder, count === 1 ? late.name : `${stem} (${count})${ext}`);
    const held = await digestOrNull(file);
    if (held === late.sum) return;
    if (held !== null && !(count === 1 && held === late.before)) count++;
    else if (await copyOver(late, file, held)) return;
  }
}

/** False when somebody else has written the file meanwhile: two colleagues may follow at once. */
async function copyOver({ source, sum }: LateFile, file: string, held: string | null): Promise<boolean> {
  const isAsSeen = async () => (await digestOrNull(file)) === held;
  async function beforeRename(temporary: string) {
    if ((await digestOf(temporary)) !== sum) throw new Error('the copy could not be verified');
    if (!(await isAsSeen())) throw new Error('the file has changed in the new folder');
  }
  try {
    await copyVerifiedAtomic(source, file, { createOnly: held === null, beforeRename });
    return true;
  } catch (error) {
    if (await isAsSeen()) throw error;
    return false;
  }
}

async function bringOnce(file: SourceFile, { fromReal, toReal, known }: Trip): Promise<string | null> {
  const { segs, name } = file;
  const source = path.join(fromReal, ...segs, name);
  const [sum, before] = [await digestOf(source), known.get(keyOf(file))];
  if (before === sum) return null;
  const folder = await safeMkdirpUnderAsync(toReal, segs);
  if (!folder) throw new Error('its folder could not be made safely');
  await place({ source, name, sum, before }, folder);
  return sum;
}

/**
 * Answers the file's checksum; null when there is nothing to bring, since both folders know it or it has gone. Others may
 * be saving it, so it is tried twice.
 */
export const bringFile = (file: SourceFile, trip: Trip): Promise<string | null> =>
  bringOnce(file, trip).catch(async () => ((await isGone(trip.fromReal, file)) ? null : bringOnce(file, trip)));

/** Answers how many files had to stay behind. Does nothing in a folder from which no library has moved away. */
export async function bringAlong({ from, to, log, signal, tell }: Journey): Promise<number> {
  const [fromReal, toReal] = await Promise.all([realFolder(from), realFolder(to)]);
  const mark = await readMovedMark(fromReal);
  if (!mark) return 0;
  const { files, inCloud } = await walkSource(fromReal);
  const candidates = files.filter(({ segs }) => isPeoplesOwn(segs));
  let stayed = inCloud.filter((segs) => isPeoplesOwn(segs) && !mark.copied.has(segs.join('/'))).length;
  let brought = 0;
  for (const [done, file] of candidates.entries()) {
    stopIfCancelled(signal);
    tell?.({ phase: 'checking', done, total: candidates.length, share: done / candidates.length });
    try {
      const sum = await bringFile(file, { fromReal, toReal, known: mark.copied });
      if (!sum) continue;
      brought++;
      await noteCopied(fromReal, keyOf(file), sum).catch((error: unknown) => log(errorMessage(error)));
    } catch (error) {
      stayed++;
      log(`“${file.name}” was not brought along: ${errorMessage(error)}`);
    }
  }
  if (brought + stayed > 0) log(`${brought} later file(s) brought along, ${stayed} only in the old folder`);
  return stayed;
}
