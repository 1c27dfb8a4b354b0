// Keeps paths under their roots. Links in the folders above a file are followed and then confined;
// a link at the file itself is never followed. No guard throws: a refusal is an answer.

import { lstatSync, realpathSync, type Stats } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isInProofStore } from './internal-folder.ts';
import { isNetworkPath } from './network-guard.ts';
import { isSafeSegment } from './safe-names.ts';

export type FileTest =
  { ok: true; reason: 'ready'; safePath: string } | { ok: false; reason: 'missing' | 'symlink' | 'confinement' };

const OUTSIDE: FileTest = Object.freeze({ ok: false, reason: 'confinement' });
const PICTURE_ENDING = /\.(png|jpe?g|webp|gif|bmp|tiff?|avif|heic)$/i;

const withSeparator = (folder: string) => (folder.endsWith(path.sep) ? folder : folder + path.sep);
const isUnder = (file: string, root: string) => file === root || file.startsWith(withSeparator(root));

/** The path with every link resolved, or null when it cannot be found. */
export function realPathOrNull(file: string): string | null {
  try {
    return realpathSync.native(file);
  } catch {
    return null;
  }
}

/** What lies at the path, without following a link; null when nothing can be seen. */
export function lstatOrNull(file: string): Stats | null {
  try {
    return lstatSync(file, { throwIfNoEntry: false }) ?? null;
  } catch {
    return null;
  }
}

export function isLexicallyUnder(file: string, root: string): boolean {
  return isUnder(path.resolve(file), path.resolve(root));
}

export function isLexicallyUnderRoots(file: string, roots: readonly string[]): boolean {
  return roots.some((root) => isLexicallyUnder(file, root)) && !isInProofStore(file);
}

export function safeJoinUnder(root: string, segments: readonly string[]): string | null {
  if (!segments.every(isSafeSegment)) return null;
  const joined = path.resolve(path.join(root, ...segments));
  return isLexicallyUnder(joined, root) ? joined : null;
}

export async function isSymlinkAsync(file: string): Promise<boolean> {
  return (await fs.lstat(file).catch(() => null))?.isSymbolicLink() ?? false;
}

/**
 * Creates folders one level at a time, never through a link. What counts is what stands there afterwards,
 * so two first writers at once both succeed.
 */
export async function safeMkdirpUnderAsync(realRoot: string, segments: readonly string[]): Promise<string | null> {
  if (!safeJoinUnder(realRoot, segments)) return null;
  let folder = realRoot;
  for (const segment of segments) {
    folder = path.join(folder, segment);
    try {
      await fs.mkdir(folder);
    } catch {
      if (!(await fs.lstat(folder).catch(() => null))?.isDirectory()) return null;
    }
  }
  return folder;
}

export function confinedRealDir(realRoot: string, folder: string): string | null {
  const real = realPathOrNull(folder);
  return real !== null && isUnder(real, realRoot) ? real : null;
}

export async function confinedRealDirAsync(realRoot: string, folder: string): Promise<string | null> {
  const real = await fs.realpath(folder).catch(() => null);
  return real !== null && isUnder(real, realRoot) ? real : null;
}

/** For files that may lie anywhere, as long as they are not links. */
export function realFileNoFollow(file: string): FileTest {
  const found = lstatOrNull(file);
  if (found?.isSymbolicLink()) return { ok: false, reason: 'symlink' };
  if (!found?.isFile()) return { ok: false, reason: 'missing' };
  const parent = realPathOrNull(path.dirname(file));
  return parent === null ? OUTSIDE : { ok: true, reason: 'ready', safePath: path.join(parent, path.basename(file)) };
}

export function confinedRealFile(file: string, root: string): FileTest {
  const realRoot = realPathOrNull(root);
  if (realRoot === null) return OUTSIDE;
  const found = realFileNoFollow(file);
  return found.ok && !isUnder(path.dirname(found.safePath), realRoot) ? OUTSIDE : found;
}

export function confinedRealFileUnderRoots(file: string, roots: readonly string[]): FileTest {
  // Decided on the text: merely looking at a foreign share would send it the user's credentials.
  const covers = (root: string) => isLexicallyUnder(file, root) || isLexicallyUnder(file, realPathOrNull(root) ?? root);
  if (isNetworkPath(file) && !roots.some(covers)) return OUTSIDE;

  let refusal = OUTSIDE;
  for (const root of roots) {
    const found = confinedRealFile(file, root);
    if (found.ok) return isInProofStore(file) || isInProofStore(found.safePath) ? OUTSIDE : found;
    if (found.reason === 'symlink') refusal = found;
  }
  return refusal;
}

const realOrResolved = (file: string) => realPathOrNull(file) ?? path.resolve(file);

/** With links resolved and case ignored. A folder is not under itself. */
export function isReallyUnder(file: string, folder: string): boolean {
  return realOrResolved(file)
    .toLowerCase()
    .startsWith(withSeparator(realOrResolved(folder)).toLowerCase());
}

/** Whether this is a file that one of the pictures-only folders must not give out. */
export function isOtherThanImageUnder(file: string, folders: readonly string[], ownFolder?: string | null): boolean {
  if (folders.length === 0) return false;
  const real = realOrResolved(file);
  if (PICTURE_ENDING.test(real) || (ownFolder && isReallyUnder(real, ownFolder))) return false;
  return folders.some((folder) => isReallyUnder(real, folder));
}
