// Brings what was written in a library's old folder after its move: by a colleague who was still working there, or whose
// laptop was offline. The mark in the old folder says what the move took along, so all else is newer.

import fs from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../../../shared/errors.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { pathExists } from '../../../kit/files.ts';
import { INTERNAL_PARENT } from '../../../kit/internal-folder.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { readMovedMark } from '../../identity/moved-mark.ts';
import { realFolder } from '../../library-bounds.ts';
import { ARRIVALS_SUBDIR, FLAT_STORE_SUBDIRS, PENDING_SUBDIR, VERSIONS_SUBDIR } from '../../library-store.ts';
import { copyVerifiedAtomic } from '../../verified-copy.ts';
import type { TellMove } from './move-news.ts';
import { walkSource } from './source-walk.ts';

/** Of the hidden folder only what people wrote; the rest each library makes for itself. */
const PEOPLES_OWN = [ARRIVALS_SUBDIR, PENDING_SUBDIR, VERSIONS_SUBDIR, ...FLAT_STORE_SUBDIRS];

interface Journey {
  from: string;
  to: string;
  log: LogLine;
  signal?: AbortSignal;
  tell?: TellMove;
}

interface LateFile {
  source: string;
  segs: string[];
  name: string;
  sum: string;
  /** What the move took along under this name. */
  before: string | undefined;
}

/** It replaces only what it was made from. A text that both folders have changed arrives beside the other one. */
async function place({ source, name, sum, before }: LateFile, folder: string): Promise<string> {
  const { name: stem, ext } = path.parse(name);
  for (let count = 1; ; count++) {
    const file = path.join(folder, count === 1 ? name : `${stem} (${count})${ext}`);
    const held = (await pathExists(file)) ? await digestOf(file) : null;
    if (held === null || (count === 1 && held === before)) {
      await copyVerifiedAtomic(source, file, { createOnly: held === null });
      return file;
    }
    if (held === sum) return file;
  }
}

async function bring(late: LateFile, toReal: string): Promise<void> {
  const { source, segs, sum } = late;
  const folder = await safeMkdirpUnderAsync(toReal, segs);
  if (!folder) throw new Error('its folder could not be made safely');
  const file = await place(late, folder);
  // Whoever opens the new folder next must not find it here again, when it may long have been approved or deleted.
  if ((await digestOf(file)) === sum && (await digestOf(source)) === sum) await fs.unlink(source);
}

/** Answers how many files had to stay behind. Does nothing in a folder from which no library has moved away. */
export async function bringAlong({ from, to, log, signal, tell }: Journey): Promise<number> {
  const [fromReal, toReal] = await Promise.all([realFolder(from), realFolder(to)]);
  const mark = await readMovedMark(fromReal);
  if (!mark) return 0;
  const { files, inCloud } = await walkSource(fromReal);
  const isOwn = ([first, second]: string[]) => first !== INTERNAL_PARENT || isOneOf(PEOPLES_OWN, second);
  const candidates = files.filter(({ segs }) => isOwn(segs));
  let stayed = inCloud.filter((segs) => isOwn(segs) && !mark.copied.has(segs.join('/'))).length;
  let brought = 0;
  for (const [done, { segs, name }] of candidates.entries()) {
    stopIfCancelled(signal);
    tell?.({ phase: 'checking', done, total: candidates.length, share: done / candidates.length });
    const source = path.join(fromReal, ...segs, name);
    try {
      const sum = await digestOf(source);
      const before = mark.copied.get([...segs, name].join('/'));
      if (before === sum) continue;
      await bring({ source, segs, name, sum, before }, toReal);
      brought++;
    } catch (error) {
      stayed++;
      log(`“${name}” stays in the old folder: ${errorMessage(error)}`);
    }
  }
  if (brought + stayed > 0) log(`${brought} later file(s) brought along, ${stayed} left in the old folder`);
  return stayed;
}
