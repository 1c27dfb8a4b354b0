// Carries a plan out: the new files are made, then all are stamped with the current version last, and only then
// is anything removed. Each step looks whether it has been done, so the whole can be run again after a crash.

import { isDeepStrictEqual } from 'node:util';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import { realPathOrNull } from '../../kit/path-confine.ts';
import { noted } from '../../kit/plan-trace.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { archivePackageInto } from '../lineage/archive.ts';
import { isArchived } from '../lineage/read-lineage.ts';
import {
  CHANGED,
  changedElsewhere,
  isChange,
  isUnchanged,
  type Outcome,
  type Refusal,
  refuse,
  removeSeen,
  type Store,
  sentenceOf,
  stampVersion,
} from '../store.ts';
import { type Rewrite, type RewritePlan, revOf } from './rewrite-plan.ts';

export interface CarriedOut {
  copied: number;
  /** A visible file that should have gone is still there, and so is its archive. */
  visibleStays: boolean;
}

/** `left`: the plan still stands, and is taken up again later, be it only to remove what was in use. */
export type Progress = Outcome<CarriedOut & { left?: true }, { left?: true }>;

const WILL_GO_ON = 'Nothing is lost, and Ostrel finishes this when you try again or start it again.';

const moves = (rewrite: Rewrite) => rewrite.to !== rewrite.from.file;

const fieldsOf = ({ set, unset }: Rewrite): StoredManifest => ({
  ...set,
  ...Object.fromEntries(unset.map((name) => [name, undefined])),
});

const bears = (manifest: StoredManifest, rewrite: Rewrite) =>
  manifest.id === rewrite.id &&
  Object.entries(fieldsOf(rewrite)).every(([name, value]) => isDeepStrictEqual(manifest[name], value));

/** Null only when nothing is there: a file that cannot be read just now says nothing about what has been done. */
async function manifestAt({ packages, files }: Store, file: string): Promise<StoredManifest | null> {
  return (await pathExists(file, files)) ? packages.readManifest(file) : null;
}

/** The version lies at its new place, stamped, in the very state that was planned with. */
async function hasArrived(store: Store, rewrite: Rewrite): Promise<boolean> {
  const manifest = await manifestAt(store, rewrite.to);
  return manifest !== null && bears(manifest, rewrite) && textOr(manifest.updated_at) === rewrite.updatedAt;
}

/** Until it is stamped such a copy belongs to its old lineage, and no reader of the new one takes notice of it. */
async function copyIntoArchives(store: Store, { rewrites }: RewritePlan): Promise<Outcome<{ copied: number }>> {
  let copied = 0;
  for (const rewrite of rewrites.filter((one) => moves(one) && isArchived(store, one.to))) {
    if (await hasArrived(store, rewrite).catch(() => false)) continue;
    const copy = { lineageId: textOr(rewrite.set.lineage_id), versionId: rewrite.id, source: rewrite.from };
    const made = await noted('archive', () => archivePackageInto(store, copy), rewrite.id);
    if (!made.ok) return made;
    if (!made.existed) copied++;
  }
  return { ok: true, copied };
}

/** Before the first stamp any change stops the plan, for both SOPs are still as they were. Later only one that it cannot get past. */
async function assertStillAsPlanned(store: Store, { rewrites }: RewritePlan): Promise<void> {
  let [hasBegun, isChanged] = [false, false];
  for (const rewrite of rewrites) {
    const manifest = await manifestAt(store, rewrite.to);
    const isStamped = manifest !== null && bears(manifest, rewrite);
    if (manifest && !isStamped && (manifest.id !== rewrite.id || revOf(manifest) !== rewrite.rev))
      throw changedElsewhere();
    hasBegun ||= isStamped && revOf(manifest) > rewrite.rev;
    isChanged ||= !(await isUnchanged(rewrite.from));
  }
  if (isChanged && !hasBegun) throw changedElsewhere();
}

async function placeVisible(store: Store, rewrite: Rewrite): Promise<void> {
  if ((await manifestAt(store, rewrite.to))?.id === rewrite.id) return;
  const seen = await store.packages.seePackage(rewrite.from.file);
  await store.packages.stampInto(rewrite.to, { ...seen, ...rewrite.from }, fieldsOf(rewrite), 'absent');
}

/** A colleague's save of the same version is stamped as it is. Their stamp would be undone by ours. */
function stamp(store: Store, rewrite: Rewrite): Promise<boolean> {
  return stampVersion(store, rewrite.to, rewrite.id, (manifest) => {
    if (bears(manifest, rewrite)) return null;
    if (revOf(manifest) !== rewrite.rev) throw changedElsewhere();
    return fieldsOf(rewrite);
  });
}

async function removeOld(store: Store, rewrite: Rewrite): Promise<void> {
  if (!(await pathExists(rewrite.from.file, store.files))) return;
  // A new visible file may have been edited since, and still holds the version.
  const isThere = isArchived(store, rewrite.to)
    ? await hasArrived(store, rewrite)
    : (await manifestAt(store, rewrite.to))?.id === rewrite.id;
  if (!isThere) throw changedElsewhere();
  await noted('unlink', () => removeSeen(store, rewrite.from), rewrite.id);
}

/** Only what was copied goes, and a folder only when that leaves it empty. `again`: it is worth another try. */
async function removeAllOld(store: Store, plan: RewritePlan): Promise<{ visibleStays: boolean; again: boolean }> {
  const { visible = [], archived = [] } = Object.groupBy(plan.rewrites.filter(moves), ({ from }) =>
    isArchived(store, from.file) ? 'archived' : 'visible',
  );
  try {
    for (const rewrite of visible) await removeOld(store, rewrite);
  } catch {
    return { visibleStays: true, again: false };
  }
  let again = false;
  for (const rewrite of archived) {
    await removeOld(store, rewrite).catch((error: unknown) => {
      again ||= !isChange(error);
    });
  }
  for (const folder of plan.lineageIds.flatMap((id) => versionsLineageSourceDirs(store.root, id))) {
    await store.files.rmdir(folder).catch(() => {});
  }
  return { visibleStays: false, again };
}

async function rewriteAll(store: Store, plan: RewritePlan): Promise<Outcome<{ copied: number }>> {
  const copies = await copyIntoArchives(store, plan);
  if (!copies.ok) return copies;
  await assertStillAsPlanned(store, plan);
  const becomeVisible = plan.rewrites.filter((one) => moves(one) && !isArchived(store, one.to));
  for (const rewrite of becomeVisible) await noted('place', () => placeVisible(store, rewrite), rewrite.id);
  for (const rewrite of plan.rewrites)
    if (!becomeVisible.includes(rewrite)) await noted('stamp', () => stamp(store, rewrite), rewrite.id);
  return copies;
}

function whyStopped(store: Store, error: unknown): Refusal & { left?: true } {
  const isGone = errorCode(error) === 'ENOENT' && realPathOrNull(store.root) !== null;
  return isChange(error) || isGone
    ? CHANGED
    : { ...refuse('interrupted', `${sentenceOf(error)} ${WILL_GO_ON}`), left: true };
}

/** Where somebody else has changed the files, nothing is removed. */
export async function carryOut(store: Store, plan: RewritePlan): Promise<Progress> {
  const rewritten: Outcome<{ copied: number }, { left?: true }> = await rewriteAll(store, plan).catch(
    (error: unknown) => whyStopped(store, error),
  );
  if (!rewritten.ok) return rewritten;
  const { visibleStays, again } = await removeAllOld(store, plan);
  return { ...rewritten, visibleStays, ...(again && { left: true }) };
}
