// Names a package by its place, for files that have no document id of their own, and finds it again.

import { createHash } from 'node:crypto';
import { isLibraryCopyToken } from '../../shared/listing.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { collectPackages } from './collect-packages.ts';
import { joinRel } from './listing/library-walk.ts';

/** The same for as long as the file keeps its folder and its name. */
export function libraryCopyToken(folder: string, stem: string): string {
  const digest = createHash('sha256').update(joinRel(folder, stem + OSTREL_EXT));
  return `lcopy.${digest.digest('hex').slice(0, 16)}`;
}

export async function findCopyPath(root: string, token: string): Promise<string | null> {
  if (!isLibraryCopyToken(token)) return null;
  const all = await collectPackages(root);
  return all.find(({ segments, stem }) => libraryCopyToken(segments.join('/'), stem) === token)?.abs ?? null;
}

/** The first of that name: the root's before a folder's, folder A's before folder B's. */
export async function findPackagePath(root: string, stem: string): Promise<string | null> {
  return (await collectPackages(root)).find((found) => found.stem === stem)?.abs ?? null;
}
