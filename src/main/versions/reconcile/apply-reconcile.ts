// Carries out a reconcile plan. It trusts nothing that the plan says: each file is read or compared again
// just before another is removed on its account.

import { confinedRealFile } from '../../kit/path-confine.ts';
import { endedAs, note, traced } from '../../kit/plan-trace.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { archiveTipVerbatim, compareFiles } from '../lineage/archive.ts';
import { isArchived } from '../lineage/read-lineage.ts';
import {
  manifestOrNull,
  type Outcome,
  type Refusal,
  refuse,
  removeSeen,
  type Store,
  sentenceOf,
  startRun,
} from '../store.ts';
import { type LineagePlan, namedSteps, type ReconcileAction } from './plan-reconcile.ts';

/**
 * Each list holds version ids, apart from `failed`, which keeps the whole action with the reason
 * it was refused. `conflicts` is handed over from the plan as it is, since nothing here acts on
 * it.
 */
export interface Reconciled extends Pick<LineagePlan, 'conflicts'> {
  archived: string[];
  dropped: string[];
  defused: string[];
  failed: (ReconcileAction & { why: string; error: string })[];
}

type Action<Kind> = Extract<ReconcileAction, { kind: Kind }>;

const UNCONFINED = refuse('unconfined', 'Not a confined package under this library.');
const FILE_CHANGED = refuse('changed', 'The file changed since the plan was made.');

/**
 * Later steps work with the path that comes back from here, not with the one in the plan. So two
 * spellings that lead to one file can be recognised as the same file before anything is removed.
 */
function usable({ root }: Store, file: string): string | null {
  const found = confinedRealFile(file, root);
  return found.ok ? found.safePath : null;
}

/** Null unless the file holds this version of this lineage. */
async function seeVersion({ packages }: Store, file: string, id: string, lineageId: string) {
  // A file that cannot be read ends up as null too, so callers treat it like one that has changed
  // and leave it alone.
  const seen = await packages.seePackage(file).catch(() => null);
  return seen?.manifest.id === id && seen.manifest.lineage_id === lineageId ? seen : null;
}

/**
 * Turns a removal that fails into a refusal, and one that succeeds into null. The loop in
 * `applyPlan` can then record it and go on with the next action.
 */
const unlinked = (removal: Promise<void>, opening = ''): Promise<Refusal | null> =>
  removal.then(
    () => null,
    (error: unknown) => refuse('unlink', opening + sentenceOf(error)),
  );

/**
 * Copies first, reads the copy back, and only then removes the visible file. The `to` of the
 * action is not used: the place that counts is the one `archiveTipVerbatim` reports.
 */
async function archive(store: Store, { id, from }: Action<'archive'>, lineageId: string): Promise<Refusal | null> {
  const file = usable(store, from);
  if (file === null) return refuse('unconfined', 'The file is not a confined package under this library.');
  if (isArchived(store, file))
    return refuse('already-archived', 'Only a VISIBLE package is archived; this one already lives in the archive.');
  const seen = await seeVersion(store, file, id, lineageId);
  if (!seen) return FILE_CHANGED;
  const run = startRun(store);
  const archived = await archiveTipVerbatim(run, seen);
  if (!archived.ok) return refuse('archive', archived.error);
  // The visible file may be the only one that holds this version, so it goes only when the copy
  // can be read and carries the same id. A copy that cannot be read fails this test as well.
  if ((await manifestOrNull(store, archived.archivePath))?.id !== id) {
    return refuse('unverified', 'The archive could not be verified; the visible file was left in place.');
  }
  // When only this last step fails, the version lies in both places. The next plan finds the two
  // identical and asks for `drop-duplicate` instead of `archive`.
  return unlinked(removeSeen(run, archived.tip), 'Archived, but the visible copy could not be removed: ');
}

/**
 * Here the archived file goes and the visible one stays. Both must hold the same version of the
 * same lineage and still differ in content; if either has changed its identity, neither is
 * touched.
 */
async function dropStale(
  store: Store,
  { id, path, archivePath }: Action<'drop-stale-prearchive'>,
  lineageId: string,
): Promise<Refusal | null> {
  const [liveFile, snapshotFile] = [usable(store, path), usable(store, archivePath)];
  if (liveFile === null || snapshotFile === null) return UNCONFINED;
  if (liveFile === snapshotFile) return refuse('self', 'A version is not its own snapshot.');
  if (isArchived(store, liveFile)) return refuse('live-archived', 'The live version must be a visible package.');
  if (!isArchived(store, snapshotFile))
    return refuse('snapshot-visible', 'The snapshot must be in the version archive.');
  const live = await seeVersion(store, liveFile, id, lineageId);
  if (!live) return refuse('changed', 'The live version changed since the plan was made.');
  const snapshot = await seeVersion(store, snapshotFile, id, lineageId);
  if (!snapshot) return refuse('not-this-version', 'The snapshot is not this version.');
  // Only a clear `differ` lets the snapshot go. Any other outcome of the comparison leaves it
  // where it is.
  if ((await compareFiles(liveFile, snapshotFile)) !== 'differ')
    return refuse('not-stale', 'The snapshot matches the live version; it is not stale.');
  return unlinked(removeSeen(store, snapshot));
}

/**
 * The reverse of `dropStale`: the visible file goes and the archived one stays. The id and lineage
 * are read from the visible file alone, because a keeper with the very same bytes must hold the
 * same ones.
 */
async function dropDuplicate(
  store: Store,
  { id, path, sameAs }: Action<'drop-duplicate'>,
  lineageId: string,
): Promise<Refusal | null> {
  const [file, keeper] = [usable(store, path), usable(store, sameAs)];
  if (file === null || keeper === null) return UNCONFINED;
  if (file === keeper) return refuse('self', 'A file is not a duplicate of itself.');
  if (!isArchived(store, keeper)) return refuse('keeper-visible', 'The surviving copy must be the archived snapshot.');
  if (isArchived(store, file))
    return refuse('victim-archived', 'Only a VISIBLE duplicate is dropped; the archive is never pruned here.');
  const duplicate = await seeVersion(store, file, id, lineageId);
  if (!duplicate) return FILE_CHANGED;
  if ((await compareFiles(file, keeper)) !== 'same')
    return refuse('not-identical', 'No longer byte-identical to the archived copy; left in place.');
  return unlinked(removeSeen(store, duplicate));
}

/**
 * Actions run one after another, and a refusal does not stop those that follow. The outcome is
 * therefore `ok` even when each action was refused, and a caller has to look at `failed`. An error
 * that is thrown rather than refused ends the loop and reaches the caller.
 */
async function applyPlan(store: Store, { lineageId, actions, conflicts }: LineagePlan): Promise<Outcome<Reconciled>> {
  if (!isValidDocId(lineageId)) return refuse('no-lineage', 'The plan names no valid lineage.');
  const result: Reconciled = { archived: [], dropped: [], defused: [], failed: [], conflicts };
  for (const action of actions) {
    // Files the id under the list of its kind, or the action under `failed`, and leaves a trace
    // note either way.
    function tell(done: string[], failed: Refusal | null): void {
      note(action.kind, failed?.why ?? 'ok', action.id);
      if (failed) result.failed.push({ ...action, why: failed.why, error: failed.error });
      else done.push(action.id);
    }
    // A `keep` matches none of these three conditions, so it changes nothing and shows up in no
    // list of the result.
    if (action.kind === 'archive') tell(result.archived, await archive(store, action, lineageId));
    if (action.kind === 'drop-stale-prearchive') tell(result.defused, await dropStale(store, action, lineageId));
    if (action.kind === 'drop-duplicate') tell(result.dropped, await dropDuplicate(store, action, lineageId));
  }
  return { ok: true, ...result };
}

/**
 * The trace gets only the kind and id of each step, while the caller receives the full result of
 * `applyPlan`.
 */
export const applyLineageReconcile: typeof applyPlan = (store, plan) =>
  traced(
    'reconcileApplyReplay',
    () => ({ lineageId: plan.lineageId, actions: namedSteps(plan.actions) }),
    () => applyPlan(store, plan),
    endedAs('applied', ({ archived, dropped, defused, failed }) => ({
      archived,
      dropped,
      defused,
      failed: namedSteps(failed),
    })),
  );
