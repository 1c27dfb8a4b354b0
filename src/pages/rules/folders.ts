// The library's folders: their paths and names, what lies below each, and where something may be moved.

import type { LibraryFolder, LibraryTree, ListingRow, ProcessRow } from '../../shared/listing.ts';
import { compareTexts, type LibraryItem } from './library-items.ts';

export const LIBRARY_ROOT_REL = '';

const isHiddenFolderPath = (path: string) => path.split('/').some((name) => name.startsWith('.'));
export const parentFolderRel = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));
export const folderName = (rootLabel: string, path: string) => path.slice(path.lastIndexOf('/') + 1) || rootLabel;

export function isSameOrInsideFolder(path: string, folder: string): boolean {
  return folder === LIBRARY_ROOT_REL || path === folder || path.startsWith(`${folder}/`);
}

/** Every path from the root down to this one, both included. */
export function folderTrail(path: string): string[] {
  return path === LIBRARY_ROOT_REL ? [path] : [...folderTrail(parentFolderRel(path)), path];
}

export function folderPathLabel(rootLabel: string, path: string): string {
  return path ? [rootLabel, ...path.split('/')].join(' / ') : rootLabel;
}

const visibleFolders = (tree: LibraryTree) => tree.folders.filter(({ path }) => !isHiddenFolderPath(path));

/** The folder itself, or the closest one above it when it is no longer there. */
export function nearestFolder(tree: LibraryTree, path: string): string {
  const present = new Set(visibleFolders(tree).map((folder) => folder.path));
  return folderTrail(path).findLast((rel) => present.has(rel)) ?? LIBRARY_ROOT_REL;
}

/** Each folder's direct subfolders, by name. A folder without any has no entry. */
export function childFolders(tree: LibraryTree): Map<string, LibraryFolder[]> {
  const byName = visibleFolders(tree).sort((a, b) => compareTexts(a.name, b.name));
  return Map.groupBy(byName, ({ path }) => parentFolderRel(path));
}

/** The SOPs, then the processes, in the folder and everywhere below it. */
export function itemsUnderFolder(tree: LibraryTree, path: string): LibraryItem[] {
  const root = path === LIBRARY_ROOT_REL ? [{ docs: tree.rootDocs, processes: tree.rootProcesses }] : [];
  const folders = [...root, ...visibleFolders(tree).filter((folder) => isSameOrInsideFolder(folder.path, path))];
  return [...folders.flatMap(({ docs }) => docs), ...folders.flatMap(({ processes }) => processes)];
}

/** A folder's count includes everything below it. */
export function countItemsByFolder(tree: LibraryTree): Map<string, number> {
  const counts = new Map([[LIBRARY_ROOT_REL, tree.rootDocs.length + tree.rootProcesses.length]]);
  for (const { path, docs, processes } of visibleFolders(tree)) {
    for (const rel of folderTrail(path)) counts.set(rel, (counts.get(rel) ?? 0) + docs.length + processes.length);
  }
  return counts;
}

export type MoveSubject = { label: string; parentRel: string } & (
  | { kind: 'doc'; id: string }
  | { kind: 'process'; id: string | null; slug: string }
  | { kind: 'folder'; rel: string }
);

export function sopSubject({ id, title, folder }: ListingRow): MoveSubject {
  return { kind: 'doc', id, label: title || id, parentRel: folder };
}

export function processSubject({ id, slug, title, folder }: ProcessRow): MoveSubject {
  return { kind: 'process', id, slug, label: title, parentRel: folder };
}

export function folderSubject(rel: string): MoveSubject {
  return { kind: 'folder', rel, label: folderName('', rel), parentRel: parentFolderRel(rel) };
}

/** Why the subject cannot go into the target folder; null when it can. */
export function moveRefusal(subject: MoveSubject, target: string): string | null {
  if (subject.kind === 'folder' && isSameOrInsideFolder(target, subject.rel)) {
    return `A folder can’t be moved into ${target === subject.rel ? 'itself' : 'its own subfolder'}.`;
  }
  return target === subject.parentRel ? 'Already in this folder.' : null;
}

export function nextNewFolderName(siblingNames: string[]): string {
  const taken = new Set(siblingNames.map((name) => name.toLowerCase()));
  for (let n = 1; ; n++) {
    const name = n === 1 ? 'New Folder' : `New Folder ${n}`;
    if (!taken.has(name.toLowerCase())) return name;
  }
}
