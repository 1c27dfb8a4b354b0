// Carries a plan out: the new files are made, then all are stamped with the current version last, and only then
// is anything removed. Each step looks whether it has been done, so the whole can be run again after a crash.

import { textOr } from '../../../shared/plain.ts';
import { noted } from '../../kit/plan-trace.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { archivePackageInto } from '../lineage/archive.ts';
import { isArchived } from '../lineage/read-lineage.ts';
import {
  changedElsewhere,
  isChange,
  isUnchanged,
  type Recycle,
  Refused,
  refuse,
  removeSeen,
  type Store,
  stampVersion,
  wordedOr,
} from '../store.ts';
import { isChanged, newFields, type Rewrite, type RewritePlan, revOf } from './rewrite-plan.ts';
import {
  goesToArchive,
  idAfter,
  isPlaced,
  isRewritten,
  isThere,
  lineageAfter,
  lineageBefore,
  manifestAt,
  moves,
  type Placed,
} from './where.ts';

export interface CarriedOut {
  copied: number;
  /** A visible file that should have gone is still there, and so is its archive. */
  visibleStays: boolean;
  /** Something in use is still to be removed. */
  again: boolean;
}

interface HowFar {
  recycle: Recycle;
  /** An earlier run has got as far as the current version. */
  isWritten: boolean;
}

const NOT_RECYCLED = 'The version could not be moved to the Recycle Bin. Nothing was deleted.';

/** The version lies at its new place, stamped, in the very state that was planned with. */
async function hasArrived(store: Store, rewrite: Placed): Promise<boolean> {
  const manifest = await manifestAt(store, rewrite.to);
  return isRewritten(manifest, rewrite) && textOr(manifest.updated_at) === rewrite.updatedAt;
}

/** Until it is stamped such a copy belongs to its old lineage, and no reader of the new one takes notice of it. */
async function copyIntoArchives(store: Store, plan: RewritePlan): Promise<number> {
  let copied = 0;
  for (const rewrite of plan.rewrites) {
    if (!goesToArchive(store, rewrite) || (await hasArrived(store, rewrite).catch(() => false))) continue;
    const copy = { lineageId: lineageAfter(plan, rewrite), versionId: rewrite.id, source: rewrite.from };
    const made = await noted('archive', () => archivePackageInto(store, copy), rewrite.id);
    if (!made.ok) throw new Refused(made);
    if (!made.existed) copied++;
  }
  return copied;
}

/** What leaves its file must still be as it was read. What stays there may have been saved, but not stamped by others. */
async function assertStillAsPlanned(store: Store, { rewrites }: RewritePlan): Promise<void> {
  for (const rewrite of rewrites) {
    const { id, from, to, over, rev } = rewrite;
    const manifest = to === null ? null : await manifestAt(store, to);
    const stays =
      to === from.file && manifest?.id === id && (revOf(manifest) === rev || isRewritten(manifest, rewrite));
    if (!stays && (to === from.file || !(await isUnchanged(from)))) throw changedElsewhere();
    if (over && !(await isUnchanged(over))) throw changedElsewhere();
  }
}

/** In one write, and byte for byte where no field changes. */
async function placeVisible(store: Store, rewrite: Placed): Promise<void> {
  const { from, to, over } = rewrite;
  if ((await manifestAt(store, to))?.id === idAfter(rewrite)) return;
  const expect = over?.signature ?? 'absent';
  if (!isChanged(rewrite)) return void (await store.packages.replacePackage(to, from, { expect }));
  const seen = await store.packages.seePackage(from.file);
  await store.packages.stampInto(to, { ...seen, ...from }, newFields(rewrite), expect);
}

/** A colleague's save of the same version is stamped as it is. Their stamp would be undone by ours. */
function stamp(store: Store, rewrite: Placed): Promise<boolean> {
  return stampVersion(store, rewrite.to, rewrite.id, (manifest) => {
    if (isRewritten(manifest, rewrite)) return null;
    if (revOf(manifest) !== rewrite.rev) throw changedElsewhere();
    return newFields(rewrite);
  });
}

async function rewriteAll(store: Store, plan: RewritePlan): Promise<number> {
  const copied = await copyIntoArchives(store, plan);
  const last = plan.rewrites.findLast(isPlaced);
  await assertStillAsPlanned(store, plan);
  for (const rewrite of plan.rewrites.filter(isPlaced)) {
    if (rewrite === last) await assertStillAsPlanned(store, plan);
    const isNewFile = moves(rewrite) && !isArchived(store, rewrite.to);
    if (isNewFile) await noted('place', () => placeVisible(store, rewrite), rewrite.id);
    else await noted('stamp', () => stamp(store, rewrite), rewrite.id);
  }
  return copied;
}

/** Whatever has been changed at a place where nobody looks any more goes to the Trash. */
async function removeOld(store: Store, rewrite: Placed, recycle: Recycle): Promise<void> {
  const { from, to } = rewrite;
  if (!(await isThere(store, from.file))) return;
  // A new visible file may have been edited since, and still holds the version.
  const hasMoved = isArchived(store, to)
    ? await hasArrived(store, rewrite)
    : (await manifestAt(store, to))?.id === idAfter(rewrite);
  if (!hasMoved) throw changedElsewhere();
  if (isArchived(store, from.file) && !(await isUnchanged(from)))
    await noted('bin', () => recycle(from.file), rewrite.id);
  else await noted('unlink', () => removeSeen(store, from), rewrite.id);
}

/** A file that somebody has just looked into is free again in a moment. */
const twice = (work: () => Promise<void>): Promise<void> =>
  work().catch((error: unknown) => (isChange(error) ? Promise.reject(error) : work()));

/** Only what was copied goes, and a folder only when that leaves it empty. An SOP whose visible file stays keeps its archive. */
async function removeAllOld(
  store: Store,
  plan: RewritePlan,
  { recycle, isWritten }: HowFar,
): Promise<Omit<CarriedOut, 'copied'>> {
  const old = plan.rewrites.filter(isPlaced).filter(moves);
  const staying = new Set<string>();
  let again = false;
  for (const rewrite of old.filter(({ from }) => !isArchived(store, from.file))) {
    await twice(() => removeOld(store, rewrite, recycle)).catch((error: unknown) => {
      // Nothing has been removed yet, and nobody has been told.
      if (isChange(error) && !isWritten) throw error;
      staying.add(lineageBefore(plan, rewrite));
      again ||= !isChange(error);
    });
  }
  for (const rewrite of old.filter(({ from }) => isArchived(store, from.file))) {
    if (staying.has(lineageBefore(plan, rewrite))) continue;
    await twice(() => removeOld(store, rewrite, recycle)).catch((error: unknown) => {
      again ||= !isChange(error);
    });
  }
  await removeEmptyFolders(store, plan);
  return { visibleStays: staying.size > 0, again };
}

export async function removeEmptyFolders({ root, files }: Store, { lineageIds }: RewritePlan): Promise<void> {
  for (const folder of lineageIds.flatMap((id) => versionsLineageSourceDirs(root, id)))
    await files.rmdir(folder).catch(() => {});
}

async function binLeaving(store: Store, { id, from }: Rewrite, recycle: Recycle): Promise<void> {
  if ((await manifestAt(store, from.file))?.id !== id) return;
  if (!isArchived(store, from.file) && !(await isUnchanged(from))) throw changedElsewhere();
  await noted('bin', () => recycle(from.file), id).catch((error: unknown) => {
    throw new Refused(refuse('remove', wordedOr(error, NOT_RECYCLED)));
  });
}

/** Fails only while all of it can be taken back. */
export async function carryOut(store: Store, plan: RewritePlan, { recycle, isWritten }: HowFar): Promise<CarriedOut> {
  const copied = isWritten ? 0 : await rewriteAll(store, plan);
  for (const rewrite of plan.rewrites) if (!isPlaced(rewrite)) await binLeaving(store, rewrite, recycle);
  return { copied, ...(await removeAllOld(store, plan, { recycle, isWritten })) };
}
