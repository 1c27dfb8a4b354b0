// Which changes under the library's root matter. Of the hidden folder only the arrivals area does.

import path from 'node:path';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { isLibraryFileName, isSkippedFolder, OS_CRUFT, OSTREL_EXT } from '../library-names.ts';
import { ARRIVALS_SUBDIR } from '../library-store.ts';

const IGNORED_EXTS = ['.tmp', '.temp', '.partial', '.crdownload', '.download', '.icloud', '.swp', '.swx', '.lock'];

/**
 * Folders that the system is not even asked to watch, by their path below the root: a long version archive
 * would use up the system's watches for nothing.
 */
export const NEVER_WATCHED = [
  /(^|[\\/])\.(?!ostrel_library([\\/]|$))/,
  /(^|[\\/])\.ostrel_library[\\/](?!arrivals([\\/]|$))/,
];

/** What a path would be if it mattered. Whether a `folder` is one, only the disk can tell. */
export interface Watched {
  area: 'library' | 'arrivals';
  as: 'file' | 'folder';
}

function isIgnoredName(name: string): boolean {
  if (name.startsWith('.') || name.startsWith('~$') || OS_CRUFT.includes(name)) return true;
  return IGNORED_EXTS.includes(path.extname(name).toLowerCase());
}

function inArrivals([owner, name, ...deeper]: string[]): Watched | null {
  // The area and its first owner folder are made in one go, before the system watches either.
  if (owner === undefined) return { area: 'arrivals', as: 'folder' };
  if (isIgnoredName(owner) || deeper.length > 0) return null;
  if (name === undefined) return { area: 'arrivals', as: 'folder' };
  const isDraft = !isIgnoredName(name) && (name.endsWith(OSTREL_EXT) || name.endsWith('.done.json'));
  return isDraft ? { area: 'arrivals', as: 'file' } : null;
}

/** `relative` is the path below the root, so the root's own name never counts against it. */
export function classifyWatched(relative: string): Watched | null {
  const segments = relative.split(path.sep);
  if (segments[0] === INTERNAL_PARENT) return segments[1] === ARRIVALS_SUBDIR ? inArrivals(segments.slice(2)) : null;
  // The listing's own rule decides about the folders above: whatever it shows is kept fresh.
  if (segments.some(isSkippedFolder)) return null;
  const name = path.basename(relative);
  if (isLibraryFileName(name)) return isIgnoredName(name) ? null : { area: 'library', as: 'file' };
  return { area: 'library', as: 'folder' };
}

/** A path that is gone cannot be looked at; names like these were never folders. */
export const wasNoFolder = (relative: string): boolean =>
  isIgnoredName(path.basename(relative)) || relative.includes('.tmp.');
