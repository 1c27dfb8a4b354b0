// How far a plan has come, as the files themselves tell it.

import { isDeepStrictEqual } from 'node:util';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf, textOr } from '../../../shared/plain.ts';
import { isArchived, slotOf } from '../lineage/read-lineage.ts';
import type { Store } from '../store.ts';
import { isChanged, newFields, type Rewrite, type RewritePlan } from './rewrite-plan.ts';

export type Placed = Rewrite & { to: string };

export const isPlaced = (rewrite: Rewrite): rewrite is Placed => rewrite.to !== null;
export const moves = (rewrite: Placed): boolean => rewrite.to !== rewrite.from.file;

/** A version that becomes an SOP of its own gets another id. */
export const idAfter = ({ id, set }: Rewrite): string => textOr(set.id) || id;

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

/** Files are written whole, so one of the new fields tells of all. Others may have been changed again since. */
export function isRewritten(manifest: StoredManifest | null, rewrite: Rewrite): manifest is StoredManifest {
  if (manifest?.id !== idAfter(rewrite)) return false;
  const isThere = ([name, value]: [string, unknown]) => isDeepStrictEqual(manifest[name], value);
  return !isChanged(rewrite) || Object.entries(newFields(rewrite)).some(isThere);
}

/** A version that stays in its lineage has no other one set. */
export const lineageAfter = ({ lineageIds }: RewritePlan, { set }: Rewrite): string =>
  textOr(set.lineage_id) || (lineageIds[0] ?? '');
export const lineageBefore = ({ lineageIds }: RewritePlan, { was }: Rewrite): string =>
  textOr(was.lineage_id) || (lineageIds[0] ?? '');

/** A version that stays in its file may have gone to the archive since, when a colleague made the next one. */
export async function fileNow(store: Store, plan: RewritePlan, rewrite: Placed): Promise<string | null> {
  const lineageIds = moves(rewrite) ? [] : [lineageAfter(plan, rewrite), lineageBefore(plan, rewrite)];
  const slots = lineageIds.map((id) => slotOf(store, id, rewrite.id));
  for (const file of new Set([rewrite.to, ...slots]))
    if ((await manifestAt(store, file))?.id === idAfter(rewrite)) return file;
  return null;
}

/** The current version, which is written last, bears what was planned for it. */
export async function isWritten(store: Store, plan: RewritePlan): Promise<boolean> {
  const last = plan.rewrites.findLast(isPlaced);
  const file = last && (await fileNow(store, plan, last));
  return !last || (typeof file === 'string' && isRewritten(await manifestAt(store, file), last));
}

export const goesToArchive = (store: Store, rewrite: Rewrite): rewrite is Placed =>
  isPlaced(rewrite) && moves(rewrite) && isArchived(store, rewrite.to);
