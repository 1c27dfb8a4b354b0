// Where the versions of a plan lie, before and after it.

import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf, textOr } from '../../../shared/plain.ts';
import type { Store } from '../store.ts';
import type { Rewrite, RewritePlan } from './rewrite-plan.ts';

export type PlacedRewrite = Rewrite & { to: string };

export const isPlaced = (rewrite: Rewrite): rewrite is PlacedRewrite => rewrite.to !== null;
export const moves = (rewrite: PlacedRewrite): boolean => rewrite.to !== rewrite.from.file;

/** Fails when it cannot be told: a file that cannot be read just now says nothing about what has been done. */
export async function isThere({ files }: Store, file: string): Promise<boolean> {
  try {
    await files.lstat(file);
    return true;
  } catch (error) {
    if (isOneOf(['ENOENT', 'ENOTDIR'], errorCode(error))) return false;
    throw error;
  }
}

export const manifestAt = async (store: Store, file: string): Promise<StoredManifest | null> =>
  (await isThere(store, file)) ? store.packages.readManifest(file) : null;

/** A version that stays in its lineage has no other one set. */
export const lineageAfter = ({ lineageIds }: RewritePlan, { set }: Rewrite): string =>
  textOr(set.lineage_id) || (lineageIds[0] ?? '');
export const lineageBefore = ({ lineageIds }: RewritePlan, { was }: Rewrite): string =>
  textOr(was.lineage_id) || (lineageIds[0] ?? '');
