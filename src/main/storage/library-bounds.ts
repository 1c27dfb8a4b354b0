// Libraries never nest. A folder is a library's root when it holds its own hidden folder.

import fs from 'node:fs/promises';
import path from 'node:path';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { entriesOrNone, type FolderEntry } from './cloud/cloud-entries.ts';
import { byName, isLibraryFileName, nameBehindStub } from './library-names.ts';

export const BELOW_SCAN_DIR_LIMIT = 2000;

export interface BelowScan {
  verdict: 'contains-library' | 'documents' | 'too-large' | 'clear';
  /** The scanned folder is itself a library's root. */
  own: boolean;
  at?: string;
}

/** The folder need not exist yet. */
export const realFolder = (folder: string): Promise<string> => fs.realpath(folder).catch(() => path.resolve(folder));

const isVisibleFolder = (entry: FolderEntry) => entry.isDirectory() && !entry.name.startsWith('.');

/**
 * Uses `lstat`, so a link in place of the hidden folder doesn't count. A folder that is missing or
 * can't be examined counts as no library.
 */
export async function isInnerLibrary(folder: string): Promise<boolean> {
  return (await fs.lstat(path.join(folder, INTERNAL_PARENT)).catch(() => null))?.isDirectory() ?? false;
}

export async function findAncestorLibrary(folder: string): Promise<string | null> {
  // Links are resolved first, so the walk climbs the real parents. It begins one level up: the
  // folder itself is never the answer, even if it is a library.
  let level = await realFolder(folder);
  while (level !== path.dirname(level)) {
    level = path.dirname(level);
    if (await isInnerLibrary(level)) return level;
  }
  return null;
}

/**
 * Goes depth first and stops at the first finding, so "documents" says nothing about folders not
 * yet read.
 */
export async function scanBelow(folder: string, { dirLimit = BELOW_SCAN_DIR_LIMIT } = {}): Promise<BelowScan> {
  const start = await realFolder(folder);
  const waiting = [start];
  let own = false;
  for (let read = 0, at = waiting.pop(); at !== undefined; read++, at = waiting.pop()) {
    // Tested only once another folder is waiting: a tree of exactly `dirLimit` folders still gets
    // a real verdict.
    if (read === dirLimit) return { verdict: 'too-large', own };
    const entries = await entriesOrNone(at);
    // Tested before the documents, so a nested library that holds documents is reported as a
    // library. In the start folder it only sets `own`, and the walk goes on.
    if (entries.some((entry) => entry.name === INTERNAL_PARENT && entry.isDirectory())) {
      if (at !== start) return { verdict: 'contains-library', own, at };
      own = true;
    }
    // A stub counts as the file it stands for: `.a.ostrel.icloud` is judged as `a.ostrel`.
    if (entries.some((entry) => entry.isFile() && isLibraryFileName(nameBehindStub(entry.name) ?? entry.name))) {
      return { verdict: 'documents', own };
    }
    for (const { name } of entries.filter(isVisibleFolder)) waiting.push(path.join(at, name));
  }
  return { verdict: 'clear', own };
}

/** Each as the folder names that lead to it, the shallowest first. */
export async function findNestedLibraries(root: string, { dirLimit = BELOW_SCAN_DIR_LIMIT, max = 20 } = {}) {
  const start = await realFolder(root);
  const queue: string[][] = [[]];
  const found: string[][] = [];
  // The iterator also visits what is pushed during the loop. That makes the walk breadth first and
  // the result shallowest first.
  for (const [read, names] of queue.entries()) {
    if (read === dirLimit) break;
    const folder = path.join(start, ...names);
    for (const { name } of (await entriesOrNone(folder)).filter(isVisibleFolder).sort(byName)) {
      // A library goes to `found` and not into the queue, so nothing inside it is searched.
      ((await isInnerLibrary(path.join(folder, name))) ? found : queue).push([...names, name]);
      if (found.length === max) return found;
    }
  }
  return found;
}
