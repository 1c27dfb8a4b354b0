// The places inside a library's hidden folder. Writers get segments, never joined paths,
// so that the confined folder creation tests each one.

import path from 'node:path';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { isLexicallyUnder } from '../kit/path-confine.ts';

export const VERSIONS_SUBDIR = 'versions';
export const ARRIVALS_SUBDIR = 'arrivals';
export const PENDING_SUBDIR = 'pending';
/** Holds only what is being written: it is neither moved nor downloaded. */
export const TMP_SUBDIR = 'tmp';
export const FLAT_STORE_SUBDIRS = ['verdicts', 'crossrefs', 'dup-explains'] as const;
export const CONSOLIDATED_MARKER = '.consolidated';

export type FlatStore = (typeof FLAT_STORE_SUBDIRS)[number];

// Earlier releases kept these stores at the root, beside the packages.
export const LEGACY_VERSIONS_DIR = '.versions';
export const legacyFlatDir = (store: FlatStore): string => `.${store}`;

export const versionsSegments = (...below: string[]) => [INTERNAL_PARENT, VERSIONS_SUBDIR, ...below];
export const pendingSegments = (...below: string[]) => [INTERNAL_PARENT, PENDING_SUBDIR, ...below];
export const arrivalsSegments = (...below: string[]) => [INTERNAL_PARENT, ARRIVALS_SUBDIR, ...below];
export const backupsSegments = (...below: string[]) => [INTERNAL_PARENT, 'backups', ...below];
export const flatStoreSegments = (store: FlatStore) => [INTERNAL_PARENT, store];

// Until consolidation has finished, a reader that must see every record looks in both places, the new one first.

export function versionsSourceDirs(root: string): string[] {
  return [path.resolve(root, ...versionsSegments()), path.resolve(root, LEGACY_VERSIONS_DIR)];
}

export function versionsLineageSourceDirs(root: string, lineageId: string): string[] {
  return versionsSourceDirs(root).map((folder) => path.join(folder, lineageId));
}

export function flatStoreSourceDirs(root: string, store: FlatStore): string[] {
  return [path.resolve(root, ...flatStoreSegments(store)), path.resolve(root, legacyFlatDir(store))];
}

export function isInsideVersionArchive(root: string, file: string): boolean {
  if (!root || !file) return false;
  const lowered = path.resolve(file).toLowerCase();
  return versionsSourceDirs(root).some((folder) => isLexicallyUnder(lowered, folder.toLowerCase()));
}
