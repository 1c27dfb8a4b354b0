// Which changes under the library's root matter. Of the hidden folder only what waits does, drafts and
// proposals, and the word that the library has moved.

import path from 'node:path';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { MOVED_BASENAME } from '../identity/moved-mark.ts';
import { isLibraryFileName, isSkippedFolder, OS_CRUFT, OSTREL_EXT } from '../library-names.ts';
import { ARRIVALS_SUBDIR, PENDING_SUBDIR } from '../library-store.ts';

const IGNORED_EXTS = ['.tmp', '.temp', '.partial', '.crdownload', '.download', '.icloud', '.swp', '.swx', '.lock'];

/**
 * Folders that the system is not even asked to watch, by their path below the root: a long version archive
 * would use up the system's watches for nothing.
 */
export const NEVER_WATCHED = [
  /(^|[\\/])\.(?!ostrel_library([\\/]|$))/,
  /(^|[\\/])\.ostrel_library[\\/](?!(?:arrivals|pending|moved\.txt)([\\/]|$))/,
];

/** What a path would be if it mattered. Whether a `folder` is one, only the disk can tell. */
export interface Watched {
  area: 'library' | 'arrivals' | 'proposals' | 'place';
  /** An innermost folder holds files alone. */
  as: 'file' | 'folder' | 'innermost-folder';
}

function isIgnoredName(name: string): boolean {
  if (name.startsWith('.') || name.startsWith('~$') || OS_CRUFT.includes(name)) return true;
  return IGNORED_EXTS.includes(path.extname(name).toLowerCase());
}

/** Below the area lie folders, each of one owner or one lineage, and in them the packages. */
function inWaiting(area: 'arrivals' | 'proposals', [folder, name, ...deeper]: string[]): Watched | null {
  // The area and its first folder are made in one go, before the system watches either.
  if (folder === undefined) return { area, as: 'folder' };
  if (isIgnoredName(folder) || deeper.length > 0) return null;
  if (name === undefined) return { area, as: 'innermost-folder' };
  const isDraft = !isIgnoredName(name) && (name.endsWith(OSTREL_EXT) || name.endsWith('.done.json'));
  return isDraft ? { area, as: 'file' } : null;
}

function inHidden([area, ...below]: string[]): Watched | null {
  if (area === MOVED_BASENAME) return { area: 'place', as: 'file' };
  if (area === PENDING_SUBDIR) return inWaiting('proposals', below);
  return area === ARRIVALS_SUBDIR ? inWaiting('arrivals', below) : null;
}

/** `relative` is the path below the root, so the root's own name never counts against it. */
export function classifyWatched(relative: string): Watched | null {
  const segments = relative.split(path.sep);
  if (segments[0] === INTERNAL_PARENT) return inHidden(segments.slice(1));
  // The listing's own rule decides about the folders above: whatever it shows is kept fresh.
  if (segments.some(isSkippedFolder)) return null;
  const name = path.basename(relative);
  if (isLibraryFileName(name)) return isIgnoredName(name) ? null : { area: 'library', as: 'file' };
  return { area: 'library', as: 'folder' };
}

/** A path that is gone cannot be looked at; names like these were never folders. */
export const wasNoFolder = (relative: string): boolean =>
  isIgnoredName(path.basename(relative)) || relative.includes('.tmp.');
