// Whether a folder holds SOPs or processes. "empty" is said only when every entry could be examined.

import fs from 'node:fs/promises';
import path from 'node:path';
import { type FolderEntry, readdirEntries } from '../cloud/cloud-entries.ts';
import { blocksZeroMeansDataless } from '../cloud/sync-state.ts';
import { isLibraryFileName } from '../library-names.ts';

const MAX_ENTRIES = 5000;
const STUB_ENDING = /\.icloud$/;

export interface FolderStateSystem {
  platform?: NodeJS.Platform;
  readdir?: (folder: string) => Promise<FolderEntry[]>;
  lstat?: (file: string) => Promise<{ size: number; blocks: number }>;
}

/**
 * False when `lstat` fails as well, so a file that vanishes or can't be examined rules out
 * "empty".
 */
async function isLocalFile(file: string, { platform = process.platform, lstat = fs.lstat }: FolderStateSystem) {
  const found = await lstat(file).catch(() => null);
  return found !== null && !blocksZeroMeansDataless(platform, found.size, found.blocks);
}

export async function folderState(
  root: string,
  system: FolderStateSystem = {},
): Promise<'holds' | 'empty' | 'unknown'> {
  const start = await fs.realpath(root).catch(() => null);
  if (start === null) return 'unknown';
  const queue = [start];
  // Counts entries across the whole walk, not per folder: the 5001st ends it with "unknown".
  let seen = 0;
  let certain = true;

  // The array grows while it is walked: `for...of` also reaches the subfolders pushed below, level
  // by level.
  for (const folder of queue) {
    const entries = await readdirEntries(folder, system).catch(() => null);
    // The walk goes on after an unreadable folder, since a later one may still give "holds".
    if (!entries) certain = false;
    for (const entry of entries ?? []) {
      if (++seen > MAX_ENTRIES) return 'unknown';
      const [name, file] = [entry.name.toLowerCase(), path.join(folder, entry.name)];
      // A stub such as "plan.docx.icloud" is judged as "plan.docx", so a match counts without its
      // content being here.
      if (isLibraryFileName(name.replace(STUB_ENDING, ''))) return 'holds';
      // Once false, `certain` stays false, and `&&=` below then skips the `lstat`.
      if (entry.cloud || STUB_ENDING.test(name)) certain = false;
      if (entry.isDirectory()) queue.push(file);
      else certain &&= entry.isFile() && (await isLocalFile(file, system));
    }
  }
  return certain ? 'empty' : 'unknown';
}
