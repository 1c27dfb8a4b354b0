// Takes back what has been done of a plan that cannot be finished, so that every version is where it was
// and no screen or folder shows a trace of it. Can be run again, too.

import { isDeepStrictEqual } from 'node:util';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { tidying } from '../../kit/plan-trace.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { hasSameContent } from '../commit/version-fields.ts';
import { slotOf } from '../lineage/read-lineage.ts';
import { type Recycle, removeSeen, type Store, stampVersion } from '../store.ts';
import { removeEmptyFolders } from './carry-out.ts';
import { newFields, type Rewrite, type RewritePlan } from './rewrite-plan.ts';
import {
  fileNow,
  idAfter,
  isPlaced,
  isRewritten,
  isThere,
  lineageBefore,
  manifestAt,
  moves,
  type Placed,
} from './where.ts';

/** What somebody has changed since stays. */
function formerFields(manifest: StoredManifest, rewrite: Rewrite): StoredManifest | null {
  if (!isRewritten(manifest, rewrite)) return null;
  const ours = Object.entries(newFields(rewrite)).filter(([name, value]) => isDeepStrictEqual(manifest[name], value));
  return Object.fromEntries(ours.map(([name]) => [name, rewrite.was[name]]));
}

/** Where the version was copied from, or where a colleague's newer version has sent it since. */
async function originalOf(store: Store, { id, from }: Placed, home: string): Promise<SeenPackage | null> {
  for (const file of [from.file, home]) {
    const seen = (await isThere(store, file)) ? await store.packages.seePackage(file) : null;
    if (seen?.manifest.id === id) return seen;
  }
  return null;
}

/** A copy that is all there is of its text goes to the Trash, unless it lies where the version belongs by now. */
async function dropCopy(store: Store, plan: RewritePlan, rewrite: Placed, recycle: Recycle): Promise<void> {
  if ((await manifestAt(store, rewrite.to))?.id !== idAfter(rewrite)) return;
  const home = slotOf(store, lineageBefore(plan, rewrite), rewrite.id);
  const original = await originalOf(store, rewrite, home);
  if (original?.file === rewrite.to) return giveBack(store, rewrite, rewrite.to);
  const copy = await store.packages.seePackage(rewrite.to);
  const manifest = { ...copy.manifest, title: rewrite.was.title ?? copy.manifest.title };
  if (original && hasSameContent({ ...copy, manifest }, original))
    await removeSeen(store, copy, { onlyWhile: original });
  else await recycle(copy.file);
}

async function giveBack(store: Store, rewrite: Placed, file: string): Promise<void> {
  await stampVersion(store, file, rewrite.id, (manifest) => formerFields(manifest, rewrite));
}

async function undo(store: Store, plan: RewritePlan, rewrite: Placed, recycle: Recycle): Promise<void> {
  if (moves(rewrite)) return dropCopy(store, plan, rewrite, recycle);
  const file = await fileNow(store, plan, rewrite);
  if (file !== null) await giveBack(store, rewrite, file);
}

export async function takeBack(store: Store, plan: RewritePlan, recycle: Recycle): Promise<void> {
  for (const rewrite of plan.rewrites.filter(isPlaced).toReversed())
    await tidying('undo', () => undo(store, plan, rewrite, recycle), rewrite.id);
  await removeEmptyFolders(store, plan);
}
