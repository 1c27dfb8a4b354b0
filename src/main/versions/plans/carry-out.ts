// Carries a plan out: all files are made, and then get their names, that of the current version last. Only then are the
// old files removed, and nothing that can go wrong there undoes the rest.

import { noted } from '../../kit/plan-trace.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import type { Source } from '../../packages/package-writer.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { slotFor } from '../lineage/archive.ts';
import { isArchived, originalOf } from '../lineage/read-lineage.ts';
import {
  changedElsewhere,
  isChange,
  isOwn,
  isUnchanged,
  Refused,
  recycleVersion,
  refuse,
  removeSeen,
  type Store,
  stampVersion,
  wordedOr,
} from '../store.ts';
import { newFields, type Rewrite, type RewritePlan, revOf } from './rewrite-plan.ts';
import type { Turns, Write } from './turns.ts';
import { isPlaced, isThere, lineageAfter, lineageBefore, manifestAt, moves, type PlacedRewrite } from './where.ts';

export interface Tidied {
  /** A visible file that should have gone is still there, and so is its archive. */
  visibleStays: boolean;
  /** Something in use is still to be removed. */
  again: boolean;
}

const NOT_RECYCLED = 'The version could not be moved to the Recycle Bin. Nothing was deleted.';

/** A version that stays in its file may have been saved meanwhile, but not stamped by others. */
async function isAsPlanned(run: Store, { id, from, to, over, rev }: Rewrite): Promise<boolean> {
  if (over && !(await isUnchanged(over))) return false;
  if (to !== null && run.written?.some(({ file }) => file === to)) return isOwn(run, to);
  if (to !== from.file) return isUnchanged(from);
  const manifest = await manifestAt(run, to);
  return manifest?.id === id && revOf(manifest) === rev;
}

async function assertStillAsPlanned(run: Store, { rewrites }: RewritePlan): Promise<void> {
  for (const rewrite of rewrites) if (!(await isAsPlanned(run, rewrite))) throw changedElsewhere();
}

async function place(run: Store, rewrite: PlacedRewrite, held: Source | null): Promise<void> {
  const { from, to, over } = rewrite;
  const seen = { ...(await run.packages.seePackage(from.file)), ...from };
  await run.packages.stampInto(to, seen, newFields(rewrite), (over ?? held)?.signature ?? 'absent');
}

function stamp(run: Store, rewrite: PlacedRewrite): Promise<boolean> {
  return stampVersion(run, rewrite.to, rewrite.id, (manifest) => {
    if (revOf(manifest) !== rewrite.rev) throw changedElsewhere();
    return newFields(rewrite);
  });
}

/** What lies in its place in the archive, if it goes there. */
async function heldFor(run: Store, plan: RewritePlan, rewrite: PlacedRewrite): Promise<Source | null> {
  const version = { lineageId: lineageAfter(plan, rewrite), versionId: rewrite.id, source: rewrite.from };
  const found = isArchived(run, rewrite.to) && moves(rewrite) ? await slotFor(run, version) : null;
  if (found && !found.ok) throw new Refused(found);
  return found?.held ?? null;
}

/** The store of an earlier release keeps what was copied from there until a later start. */
async function binOriginal(run: Store, { file }: Source): Promise<void> {
  const original = originalOf(run, file);
  if (original !== null && (await isThere(run, original))) await recycleVersion(run, original);
}

async function binLeaving(run: Store, rewrite: Rewrite): Promise<void> {
  const { id, from } = rewrite;
  if (!(await isThere(run, from.file))) return;
  await noted('bin', () => recycleVersion(run, from.file), id).catch((error: unknown) => {
    throw new Refused(refuse('remove', wordedOr(error, NOT_RECYCLED)));
  });
  await binOriginal(run, from);
}

/** Answers how many versions are new in an archive. When it fails, all that it has written can be taken back. */
export async function carryOut(run: Store, plan: RewritePlan, turns: Turns): Promise<number> {
  const placed = plan.rewrites.filter(isPlaced);
  const writes: Write[] = [];
  let copied = 0;
  for (const rewrite of placed) {
    const held = await heldFor(run, plan, rewrite);
    if (!held && isArchived(run, rewrite.to) && moves(rewrite)) copied++;
    const write = () => (moves(rewrite) ? place(run, rewrite, held) : stamp(run, rewrite));
    writes.push({ file: rewrite.to, write });
  }
  await turns.take(writes, async (at, pass) => {
    if (at === 0 || at === writes.length - 1) await assertStillAsPlanned(run, plan);
    const rewrite = placed[at];
    if (rewrite) await noted(moves(rewrite) ? 'place' : 'stamp', pass, rewrite.id);
  });
  for (const rewrite of plan.rewrites) if (!isPlaced(rewrite)) await binLeaving(run, rewrite);
  return copied;
}

/** What somebody has changed since stays. */
async function removeOld(run: Store, { id, from }: Pick<Rewrite, 'id' | 'from'>): Promise<void> {
  if (await isThere(run, from.file)) await noted('unlink', () => removeSeen(run, from), id);
  await binOriginal(run, from);
}

/** A file that somebody has just looked into is free again in a moment. */
const twice = (work: () => Promise<void>): Promise<void> =>
  work().catch((error: unknown) => (isChange(error) ? Promise.reject(error) : work()));

/** An SOP whose visible file stays keeps its archive. Never fails. */
export async function removeAllOld(run: Store, plan: RewritePlan): Promise<Tidied> {
  const old = plan.rewrites.filter(isPlaced).filter(moves);
  const isVisible = ({ from }: PlacedRewrite) => !isArchived(run, from.file);
  const staying = new Set<string>();
  let again = false;
  for (const rewrite of [...old.filter(isVisible), ...old.filter((one) => !isVisible(one))]) {
    if (staying.has(lineageBefore(plan, rewrite))) continue;
    await twice(() => removeOld(run, rewrite)).catch((error: unknown) => {
      if (isVisible(rewrite)) staying.add(lineageBefore(plan, rewrite));
      again ||= !isChange(error);
    });
  }
  for (const from of plan.leftovers ?? []) {
    await twice(() => removeOld(run, { id: stemOfPackage(from.file), from })).catch((error: unknown) => {
      again ||= !isChange(error);
    });
  }
  await removeEmptyFolders(run, plan);
  return { visibleStays: staying.size > 0, again };
}

export async function removeEmptyFolders({ root, files }: Store, { lineageIds }: RewritePlan): Promise<void> {
  for (const folder of lineageIds.flatMap((id) => versionsLineageSourceDirs(root, id)))
    await files.rmdir(folder).catch(() => {});
}
