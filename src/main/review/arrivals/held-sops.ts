// What makes a package in an owner folder a held SOP, or a sync client's copy of one, and how one is found.

import { createHash } from 'node:crypto';
import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';
import type { MarkerNote } from '../../../shared/requests/review.ts';
import { isSafeFileStem } from '../../kit/safe-names.ts';
import { isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import { copyLabel } from '../../storage/cloud/conflict-names.ts';
import { MARK_LENGTH } from '../../storage/cloud/ordinary-names.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import type { Area } from '../surroundings.ts';
import type { ItemPlace } from './marker-file.ts';
import { readDone } from './markers.ts';
import { heldDirs, type OwnerKeys } from './owner-folders.ts';

const REPLACED_HOPS = 8;

export interface HeldPackage extends ItemPlace {
  file: string;
}

export const copyToken = (stem: string): string =>
  `copy.${createHash('sha256').update(stem).digest('hex').slice(0, 16)}`;

export const isCopyToken = (id: string): boolean => /^copy\.[0-9a-f]{16}$/.test(id);

export const isHoldable = (manifest: StoredManifest, id: unknown): boolean =>
  manifest.id === id &&
  manifest.version_pending === true &&
  manifest.pending_publish !== true &&
  textOrNull(manifest.parent_version_id) === null;

/**
 * Null unless the stem is that of a copy of the id's file. Nobody names files in a hidden folder by hand, so whatever
 * follows the id is a sync client's work, also that of one whose names we do not know.
 */
export function copyLabelOf(stem: string, id: unknown): string | null {
  if (!isValidDocId(id) || stem === id || !isSafeFileStem(stem) || !stem.startsWith(id)) return null;
  // An id has hyphens of its own, which would be taken for a computer's name.
  return copyLabel(`x${stem.slice(id.length)}`);
}

export function heldCopyOf(stem: string, { id }: StoredManifest): { token: string; label: string } | null {
  const label = copyLabelOf(stem, id);
  return label === null ? null : { token: copyToken(stem), label };
}

/** The file's name is the manifest's id, or that of a copy of it. */
export function isNamedRightly(file: string, manifest: StoredManifest): boolean {
  const stem = stemOfPackage(file);
  return isValidDocId(manifest.id) && (stem === manifest.id || heldCopyOf(stem, manifest) !== null);
}

export const lineageOfHeld = (manifest: StoredManifest): string =>
  textOrNull(manifest.lineage_id) ?? textOr(manifest.id);

export const isPackageName = (name: string): boolean =>
  name.endsWith(OSTREL_EXT) && isSafeFileStem(stemOfPackage(name));

/** No link, folder or pipe. */
export const isPlainFile = async ({ files }: Area, file: string): Promise<boolean> =>
  (await files.lstat(file).catch(() => null))?.isFile() ?? false;

async function nameIn({ files }: Area, { dir, id }: ItemPlace): Promise<string | undefined> {
  if (!isCopyToken(id)) return id + OSTREL_EXT;
  const names = (await files.readdir(dir).catch(() => [])).filter(isPackageName);
  return (
    names.find((name) => copyToken(stemOfPackage(name)) === id) ??
    // It had the name of a conflict when the page listed it.
    names.find((name) => stemOfPackage(name).endsWith(`_${id.slice('copy.'.length).slice(0, MARK_LENGTH)}`))
  );
}

export async function findHeld(area: Area, keys: OwnerKeys, id: string): Promise<HeldPackage | null> {
  for (const { dir } of isValidDocId(id) ? await heldDirs(area, keys) : []) {
    const name = await nameIn(area, { dir, id });
    if (name && (await isPlainFile(area, path.join(dir, name)))) return { dir, id, file: path.join(dir, name) };
  }
  return null;
}

/** The first note that `read` finds for the id in the owner folders. */
export async function firstNote(area: Area, keys: OwnerKeys, id: string, read = readDone): Promise<MarkerNote | null> {
  for (const { dir } of await heldDirs(area, keys)) {
    const note = await read(area, { dir, id });
    if (note) return note;
  }
  return null;
}

/** The held item that took the place of a discarded one. */
export async function heldReplacementFor(area: Area, keys: OwnerKeys, id: string): Promise<string | null> {
  const seen = new Set<string>();
  for (let current = id; seen.size <= REPLACED_HOPS; ) {
    seen.add(current);
    const next = (await firstNote(area, keys, current))?.replacedBy;
    if (!next || seen.has(next)) return current !== id && (await findHeld(area, keys, current)) ? current : null;
    current = next;
  }
  return null;
}
