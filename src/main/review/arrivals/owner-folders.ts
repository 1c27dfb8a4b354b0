// The arrivals area has one folder for each owner. Only a real folder inside the library counts as one.

import type { Dirent } from 'node:fs';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { isLexicallyUnder, safeMkdirpUnderAsync } from '../../kit/path-confine.ts';
import { placeNew } from '../../kit/write-file.ts';
import { arrivalsSegments } from '../../storage/library-store.ts';
import type { Area } from '../surroundings.ts';

export const EVERY_OWNER = Symbol('every owner');
export type OwnerKeys = readonly string[] | typeof EVERY_OWNER;

export interface OwnerFolder {
  owner: string;
  dir: string;
}

const isOwnerKey = (name: string): boolean => /^[um]-[0-9a-f]{32}$/.test(name);

/** The entries of a hidden folder that are folders and no links. Throws when the library itself cannot be read. */
export async function foldersUnder({ root, files }: Area, segments: string[]): Promise<string[]> {
  const folder = path.resolve(root, ...segments);
  function noneWhenAbsent(error: unknown): Dirent[] {
    if (isOneOf(['ENOENT', 'ENOTDIR'], errorCode(error))) return [];
    throw error;
  }
  // Every save of a draft asks, so the three looks go out together.
  const [realRoot, real, entries] = await Promise.all([
    files.realpath(root),
    files.realpath(folder).catch(() => null),
    files.readdir(folder, { withFileTypes: true }).catch(noneWhenAbsent),
  ]);
  if (real === null || !isLexicallyUnder(real, realRoot)) return [];
  return entries.flatMap((entry) => (entry.isDirectory() ? entry.name : []));
}

/** Made if missing; null when it cannot be made, or a link stands in the way. */
export async function madeFolder({ root, files }: Area, segments: string[]): Promise<string | null> {
  const realRoot = await files.realpath(root).catch(() => null);
  const made = realRoot && (await safeMkdirpUnderAsync(realRoot, segments));
  return made ? path.resolve(root, ...segments) : null;
}

/** Throws when the library cannot be read. */
export async function ownerDirs(area: Area, keys: OwnerKeys): Promise<OwnerFolder[]> {
  const present = (await foldersUnder(area, arrivalsSegments())).filter(isOwnerKey);
  const owners = keys === EVERY_OWNER ? present.sort() : keys.filter((key) => present.includes(key));
  return owners.map((owner) => ({ owner, dir: path.resolve(area.root, ...arrivalsSegments(owner)) }));
}

/** For those who look for one item: a library that cannot be read holds none. */
export const heldDirs = (area: Area, keys: OwnerKeys): Promise<OwnerFolder[]> => ownerDirs(area, keys).catch(() => []);

export async function ownHeldDir(area: Area, keys: readonly string[]): Promise<string | null> {
  const key = keys.find(isOwnerKey);
  return key === undefined ? null : madeFolder(area, arrivalsSegments(key));
}

/** Empties an owner's folder into that of their new key. A file whose name is taken there stays where it is. */
export async function migrateOwner(area: Area, from: string, to: string): Promise<{ moved: number; kept: number }> {
  const { files, clock } = area;
  const result = { moved: 0, kept: 0 };
  const [old] = from === to ? [] : await heldDirs(area, [from]);
  const target = old && (await ownHeldDir(area, [to]));
  if (!old || !target) return result;

  for (const entry of await files.readdir(old.dir, { withFileTypes: true })) {
    const [source, dest] = [path.join(old.dir, entry.name), path.join(target, entry.name)];
    const move = () => retryBusy(() => placeNew(source, dest, files), { totalMs: 1000, clock }).then(() => true);
    result[entry.isFile() && (await move().catch(() => false)) ? 'moved' : 'kept']++;
  }
  await files.rmdir(old.dir).catch(() => {});
  return result;
}
