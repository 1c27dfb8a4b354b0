// The folders that were moved aside, and how many of them are kept.

import path from 'node:path';
import { finiteOrNull, textOrNull } from '../../../shared/plain.ts';
import type { Files } from '../../kit/files.ts';
import { RESCUE_DIR } from '../working/working-area.ts';
import { foldersIn, readRecord } from '../working/working-manifest.ts';
import { assessWorkingCopy, RECORD } from './at-risk.ts';

const MOST_SAVES = 20;

const ENTRY_RE = /^[0-9a-f]{40}-(\d+)-[0-9a-f]{8}$/;

export interface KeptFolder {
  dir: string;
  keptAtMs: number;
  reason: string | null;
}

export const isKeptFolder = (dir: string): boolean => ENTRY_RE.test(path.basename(dir));

/** Oldest first. A kill can leave a folder without its record; its name and its content then say the same. */
export async function listPending(area: string, files: Files): Promise<KeptFolder[]> {
  const pending: KeptFolder[] = [];
  for (const name of await foldersIn(path.join(area, RESCUE_DIR), files)) {
    const dir = path.join(area, RESCUE_DIR, name);
    const record = await readRecord(path.join(dir, RECORD), files).catch(() => null);
    const keptAtMs = finiteOrNull(record?.keptAtMs) ?? Number(ENTRY_RE.exec(name)?.[1] ?? 0);
    pending.push({ dir, keptAtMs, reason: textOrNull(record?.reason) ?? (await assessWorkingCopy(dir, files)) });
  }
  return pending.sort((a, b) => a.keptAtMs - b.keptAtMs);
}

/**
 * The oldest saves, once there are too many: they had reached their package. Edits that never did, and what could not be
 * read, are not given up: the library's drive may be away for months.
 */
export const savesToDiscard = (pending: KeptFolder[]): KeptFolder[] =>
  pending.filter(({ reason }) => reason === 'own-save').slice(0, -MOST_SAVES);
