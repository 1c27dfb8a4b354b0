// The folders that were moved aside, and how many of them are kept for how long.

import path from 'node:path';
import { finiteOrNull, textOrNull } from '../../../shared/plain.ts';
import type { Files } from '../../kit/files.ts';
import { RESCUE_DIR } from '../working/working-area.ts';
import { foldersIn, readRecord } from '../working/working-manifest.ts';
import { assessWorkingCopy, RECORD } from './at-risk.ts';

export const MAX_KEPT = 20;
export const MAX_AGE_MS = 30 * 24 * 60 * 60 * 1000;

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

/** Over the cap, saves that reached their package go before edits that never did, and older before newer. */
export function boundsToDiscard(pending: KeptFolder[], nowMs: number): (KeptFolder & { why: 'age' | 'cap' })[] {
  const isOld = ({ keptAtMs }: KeptFolder) => nowMs - keptAtMs > MAX_AGE_MS;
  const worth = ({ reason }: KeptFolder) => (reason === 'own-save' || reason === null ? 0 : 1);
  const young = pending.filter((one) => !isOld(one)).sort((a, b) => worth(a) - worth(b) || a.keptAtMs - b.keptAtMs);
  return [
    ...pending.filter(isOld).map((one) => ({ ...one, why: 'age' as const })),
    ...young.slice(0, -MAX_KEPT).map((one) => ({ ...one, why: 'cap' as const })),
  ];
}
