// Removes what interrupted writes left behind, once it is so old that no computer can still be writing it.

import fs from 'node:fs/promises';
import path from 'node:path';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { entriesOrNone } from './cloud/cloud-entries.ts';

export const WEEK_MS = 7 * 24 * 60 * 60 * 1000;
const LIMITS = Object.freeze({ entries: 200_000, depth: 12 });
/** Below the hidden folder: the event log and its store. They hold many times more files than the library does. */
const NOT_ENTERED = ['log', 'blobs', 'snapshots'];

const PATTERNS = [
  /(\.ostrel|\.osproc|\.json|^moved\.txt)\.tmp\.\d+\.[0-9a-f]{8}$/, // writeFileSafely
  /(\.osproc|^library\.json)\.tmp\.\d+\.\d{10,16}$/,
  /^\.consolidated\.tmp\.\d+(\.[0-9a-f]{8})?$/,
  /^\.sync-conflict-[\dA-Z-]+\.consolidated$/, // two computers left their marker at once
  /\.ostrel\.(ver|promote)-tmp\.\d+\.[0-9a-f]{8}$/,
  /\.(ostrel|json)\.(varch|rehome)-tmp\.\d+\.\d{10,16}$/,
  /^\.[0-9a-f]{16}\.json\.tmp-\d+$/, // a folder proof of earlier releases
  /^\..+\.move-tmp\.\d+\.[0-9a-f]{12}$/,
];

export const isCrashTempName = (name: string): boolean => PATTERNS.some((pattern) => pattern.test(name));

export async function sweepCrashTemps(root: string, { now = Date.now(), maxAgeMs = WEEK_MS } = {}) {
  const counts = { removed: 0, seen: 0 };

  async function removeWhenOld(file: string): Promise<void> {
    const found = await fs.lstat(file);
    if (!found.isFile() || now - Math.max(found.mtimeMs, found.ctimeMs) < maxAgeMs) return;
    await fs.unlink(file);
    counts.removed++;
  }

  async function sweep(folder: string, depth: number): Promise<void> {
    for (const entry of await entriesOrNone(folder)) {
      if (counts.seen === LIMITS.entries) return;
      counts.seen++;
      const { name } = entry;
      const isHidden = name.startsWith('.') && !(depth === 0 && name === INTERNAL_PARENT);
      const isOfTheLog = path.basename(folder) === INTERNAL_PARENT && NOT_ENTERED.includes(name);
      const mayEnter = depth < LIMITS.depth && !isHidden && !isOfTheLog;
      if (entry.isDirectory() && mayEnter) await sweep(path.join(folder, name), depth + 1);
      // A busy file is skipped; the next start finds it again.
      else if (entry.isFile() && isCrashTempName(name)) await removeWhenOld(path.join(folder, name)).catch(() => {});
    }
  }

  await sweep(path.resolve(root), 0);
  return counts;
}
