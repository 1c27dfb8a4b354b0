// Nothing but the folder tree says which SOPs exist, so listing and id index both begin with this walk.
// It passes over links, skipped folders and nested libraries, and never fails on a single file or folder.

import path from 'node:path';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { entriesOrNone, type FolderEntry } from '../../storage/cloud/cloud-entries.ts';
import type { CloudOptions } from '../../storage/cloud/sync-state.ts';
import { byName, isSkippedFolder, nameBehindStub, OSTREL_EXT } from '../../storage/library-names.ts';
import type { PackageFacts } from './package-facts.ts';
import type { Probed, ProbePackage } from './package-probe.ts';

/** As many as the process has threads for file work. */
export const FILES_AT_ONCE = 4;

export interface WalkedFolder {
  abs: string;
  /** Relative to the library; empty for the root. */
  rel: string;
  entries: FolderEntry[];
}

export interface WalkedFile {
  abs: string;
  folder: string;
  stem: string;
}

export type WalkedPackage = WalkedFile & Probed;
export type ReadPackage = WalkedPackage & { facts: PackageFacts };

export const isRead = (found: WalkedPackage): found is ReadPackage => typeof found.facts === 'object';

export const joinRel = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name);

/** The root first; every folder is followed by what lies below it, in name order. */
export async function walkFolders(root: string): Promise<WalkedFolder[]> {
  async function visit(abs: string, rel: string): Promise<WalkedFolder[]> {
    const entries = await entriesOrNone(abs);
    const folders = entries.filter((entry) => entry.isDirectory());
    if (rel !== '' && folders.some(({ name }) => name === INTERNAL_PARENT)) return [];
    const below = await sideBySide(
      folders.filter(({ name }) => !isSkippedFolder(name)).sort(byName),
      // Only the top level fans out, so that the limit holds at any depth.
      rel === '' ? FILES_AT_ONCE : 1,
      ({ name }) => visit(path.join(abs, name), joinRel(rel, name)),
    );
    return [{ abs, rel, entries }, ...below.flat()];
  }
  return visit(path.resolve(root), '');
}

/** The folder's own files with that ending, and what its entries say about their being in the cloud. */
export function filesIn({ abs, rel, entries }: WalkedFolder, ending: string): (WalkedFile & CloudOptions)[] {
  const stubs = new Set(entries.map(({ name }) => nameBehindStub(name)));
  const prefix = path.join(abs, path.sep);
  return entries
    .filter((entry) => entry.name.endsWith(ending) && entry.isFile())
    .map(({ name, cloud }) => ({
      abs: prefix + name,
      folder: rel,
      stem: name.slice(0, -ending.length),
      cloud,
      hasStub: stubs.has(name),
    }));
}

export function probePackages(folders: WalkedFolder[], probe: ProbePackage): Promise<WalkedPackage[]> {
  const files = folders.flatMap((folder) => filesIn(folder, OSTREL_EXT));
  return sideBySide(files, FILES_AT_ONCE, async ({ abs, folder, stem, cloud, hasStub }) => {
    const { facts, fileTimeMs } = await probe(abs, { cloud, hasStub });
    return { abs, folder, stem, facts, fileTimeMs };
  });
}
