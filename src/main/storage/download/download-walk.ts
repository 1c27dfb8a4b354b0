// Finds the files of a library whose bytes are still in the cloud, and asks Windows to keep the tree on this device.

import type { Stats } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { type FolderEntry, readdirEntries } from '../cloud/cloud-entries.ts';
import { blocksZeroMeansDataless, type CloudOptions, isWindowsCloudPlaceholder } from '../cloud/sync-state.ts';
import type { Winutil } from '../cloud/winutil.ts';
import { isInnerLibrary } from '../library-bounds.ts';
import { nameBehindStub } from '../library-names.ts';
import { TMP_SUBDIR } from '../library-store.ts';

const WALK = Object.freeze({ dirLimit: 20_000, entryLimit: 200_000, looksAtOnce: 16 });

export interface DownloadWalk {
  /** The online-only files. */
  files: { path: string; size: number }[];
  /** Every folder and file, for pinning one by one. */
  entries: string[];
  /** No link, no other library and no limit was met: all below the root is this library's. */
  whole: boolean;
}

export interface WalkOptions extends Pick<CloudOptions, 'platform' | 'recallState'> {
  signal?: AbortSignal;
  lstat?: (file: string) => Promise<Stats>;
}

export function looksOnlineOnly({ size, blocks }: Pick<Stats, 'size' | 'blocks'>, platform: NodeJS.Platform): boolean {
  return size > 0 && (blocksZeroMeansDataless(platform, size, blocks) || (platform === 'win32' && blocks === 0));
}

/** The hidden folder is walked too, so that versions and proposals come down with the SOPs. */
export async function walkLibrary(root: string, options: WalkOptions = {}): Promise<DownloadWalk> {
  const { platform = process.platform, lstat = fs.lstat, signal, recallState } = options;
  const internal = path.join(root, INTERNAL_PARENT);
  const walk: DownloadWalk = { files: [], entries: [], whole: true };
  const queue = [root];

  async function noteFolder(folder: string): Promise<void> {
    if (folder === path.join(internal, TMP_SUBDIR)) return;
    if (folder !== internal && (await isInnerLibrary(folder))) walk.whole = false;
    else for (const list of [walk.entries, queue]) list.push(folder);
  }

  async function look(file: string, { cloud }: FolderEntry) {
    const found = await lstat(file).catch(() => null);
    const isPlaceholder = () => cloud && isWindowsCloudPlaceholder(file, { cloud, platform, recallState });
    return {
      file,
      found,
      onlineOnly: found?.isFile() && (looksOnlineOnly(found, platform) || (await isPlaceholder())),
    };
  }

  for (const [visited, folder] of queue.entries()) {
    if (signal?.aborted) break;
    if (visited === WALK.dirLimit || walk.entries.length >= WALK.entryLimit) return { ...walk, whole: false };
    const listed = await readdirEntries(folder, { platform }).catch(() => []);
    const entries = listed.filter(({ name }) => !nameBehindStub(name));
    const seen = await sideBySide(entries, WALK.looksAtOnce, (entry) => look(path.join(folder, entry.name), entry));
    for (const { file, found, onlineOnly } of seen) {
      if (found?.isSymbolicLink()) walk.whole = false;
      if (found?.isDirectory()) await noteFolder(file);
      if (!found?.isFile()) continue;
      if (walk.entries.length >= WALK.entryLimit) return { ...walk, whole: false };
      walk.entries.push(file);
      if (onlineOnly) walk.files.push({ path: file, size: found.size });
    }
  }
  return walk;
}

/** One recursive pin would reach through links and into other libraries, so a tree with those is pinned entry by entry. */
export async function pinLibrary(root: string, walk: DownloadWalk, pin: Winutil['pin'], signal: AbortSignal) {
  if (walk.whole) return pin(root, { recurse: true });
  let pinned = true;
  for (const entry of [root, ...walk.entries]) {
    if (signal.aborted) return false;
    if (!(await pin(entry))) pinned = false;
  }
  return pinned;
}
