// Finds the lineages whose visible files need attention, for the listing to show, and tidies one of them
// when that may be done unasked and its files have been at rest.

import { errorMessage } from '../../../shared/errors.ts';
import type { Drift } from '../../../shared/listing.ts';
import { textOr } from '../../../shared/plain.ts';
import type { Sibling } from '../../library/index-tables.ts';
import { readArchive } from '../../library/listing/version-archive.ts';
import {
  type HealthRow,
  healthRow,
  pathsTouchedBy,
  pickOne,
  settledVerdict,
  tierActions,
} from '../../library/reconcile-gate.ts';
import { probeFilesSettled } from '../../library/reconcile-probe.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { manifestOrNull } from '../store.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { applyLineageReconcile, type Reconciled } from './apply-reconcile.ts';
import { type LineagePlan, planLineageReconcile } from './plan-reconcile.ts';

type Guarded = { applied: true; lineageId: string; result: Reconciled } | { applied: false; reason: string };

/**
 * Both limits go into `settledVerdict`: how long the library must have been without a change, and
 * how far apart the samples of the files must lie.
 */
const REST = Object.freeze({ minQuietMs: 120_000, minSampleMs: 2000 });

/**
 * The counts matter beside `drifted`: a lineage with a single visible file has not drifted by its
 * plan, yet a stale snapshot in its slot still leaves a step to do.
 */
const needsAttention = (row: HealthRow) => row.drifted || row.autoFixable + row.needsConfirm + row.needsDecision > 0;

/**
 * `tiersOf` decides which actions may be carried out unasked. It is a parameter so that a caller
 * can draw that line elsewhere, as the test does.
 */
export function createDriftWatch(
  { library, documents, store, log }: Pick<VersionsSurroundings, 'library' | 'documents' | 'store' | 'log'>,
  tiersOf = tierActions,
) {
  // Each detection replaces this map as a whole, and `driftOf` answers from it in between. Before
  // the first sweep it is empty, so no lineage is reported.
  let flags = new Map<string, HealthRow>();
  // Counting starts when the watch is created, so a watch that has just been made treats the
  // library as just changed.
  let lastChangeAt = store().clock.elapsed();
  // Guards the tidying only, not the detection before it. Two sweeps may look for drift at once,
  // but the second one to reach the tidying turns back.
  let inFlight = false;

  async function planFor(
    lineageId: string,
    siblings: Sibling[],
  ): Promise<{ plan: LineagePlan; row: HealthRow } | null> {
    // The first sibling stands for the tip. If it is missing, is only a placeholder on this disk,
    // or names another lineage in its own manifest than the index does, there is no plan.
    const tipPath = siblings[0]?.path;
    if (tipPath === undefined || !(await detectPackageState(tipPath)).materialized) return null;
    const tipManifest = await manifestOrNull(store(), tipPath);
    if (tipManifest?.lineage_id !== lineageId) return null;
    const plan = await planLineageReconcile(store(), { tipPath, tipManifest }, siblings);
    return plan.ok ? { plan, row: healthRow({ lineageId, title: textOr(tipManifest.title), plan }) } : null;
  }

  /** The plans of the lineages that need attention. */
  async function runDriftDetection(reason: string): Promise<LineagePlan[]> {
    const lineageIds = library.index.lineageIds();
    const archive = await readArchive(store().root, new Set(lineageIds));
    const found: { plan: LineagePlan; row: HealthRow }[] = [];
    for (const lineageId of lineageIds) {
      const siblings = library.index.siblingsOf(lineageId);
      // Nearly all are like this, and need no read: one file, and no slot under its own id.
      if (siblings.length === 1 && !siblings.some(({ id }) => archive.get(lineageId)?.has(id))) continue;
      // An error in one lineage must not end the sweep for the rest. That lineage is passed over,
      // and since `flags` is rebuilt below, it also loses the flag it had.
      const planned = await planFor(lineageId, siblings).catch(() => null);
      if (planned && needsAttention(planned.row)) found.push(planned);
    }
    flags = new Map(found.map(({ row }) => [row.lineage_id, row]));
    if (flags.size > 0) log(`[reconcile] ${reason}: ${flags.size} lineage(s) need attention`);
    return found.map(({ plan }) => plan);
  }

  // The order matters: the files are probed first, then the lock is tried, then the plan is
  // applied, and the index is refreshed last, because it may still list files that were just
  // removed.
  async function applyWhenAtRest(plan: LineagePlan, say: (line: string) => void): Promise<Guarded> {
    const { lineageId } = plan;
    const { clock } = store();
    const seen = await probeFilesSettled(pathsTouchedBy(plan.actions), { clock });
    // The quiet time is measured after the probe has ended, so a change reported while it ran sets
    // the count back and holds the tidying off.
    const verdict = settledVerdict({ ...seen, ...REST, quietForMs: clock.elapsed() - lastChangeAt });
    if (!verdict.settled) {
      say(`holding off on ${lineageId} — ${verdict.reason} (${seen.detail})`);
      return { applied: false, reason: verdict.reason };
    }
    // Does not wait for the lock. While someone else holds it the sweep gives up, and a later one
    // makes a new plan from the files as they are then.
    const tried = await documents.lineageLocks.tryRun(lineageId, () => applyLineageReconcile(store(), plan));
    if (!tried.ran) {
      say(`holding off on ${lineageId} — write-in-flight`);
      return { applied: false, reason: 'write-in-flight' };
    }
    const result = tried.value;
    // Thrown so that `runGuardedReconcile` logs it and answers `error`. Single actions that failed
    // do not come this way: they are logged below and the run still counts as applied.
    if (!result.ok) throw new Error(result.error);
    say(
      `${lineageId} — dropped=${result.dropped.length} defused=${result.defused.length} failed=${result.failed.length}`,
    );
    for (const { id, error } of result.failed) log(`[reconcile]   ${id}: ${error}`);
    await library.index.refresh();
    return { applied: true, lineageId, result };
  }

  async function runGuardedReconcile(reason: string, plans: LineagePlan[]): Promise<Guarded> {
    if (inFlight) return { applied: false, reason: 'already-in-flight' };
    // At most one lineage is tidied in a sweep. The others keep their flags and wait for a later
    // one.
    const chosen = pickOne(plans.map((plan) => ({ ...plan, auto: tiersOf(plan).auto })));
    if (!chosen) return { applied: false, reason: 'nothing-to-do' };
    const say = (line: string) => log(`[reconcile] ${reason}: ${line}`);
    // No await lies between the check above and this line, so two sweeps cannot both get past it.
    inFlight = true;
    try {
      // `includes` compares by identity, so `tiersOf` has to return the very action objects of the
      // plan; copies would all be filtered out. The await is needed as well: without it a
      // rejection would skip the catch, and `inFlight` would be cleared while the work still ran.
      return await applyWhenAtRest(
        { ...chosen, actions: chosen.actions.filter((action) => chosen.auto.includes(action)) },
        say,
      );
    } catch (error) {
      say(`error on ${chosen.lineageId} — ${errorMessage(error)}`);
      return { applied: false, reason: 'error' };
    } finally {
      inFlight = false;
    }
  }

  return {
    /** The last step of the background sweep. */
    sweep: async (reason: string) => runGuardedReconcile(reason, await runDriftDetection(reason)),
    // Has to be called on each change to the library, since the quiet time counts from here.
    libraryChanged(): void {
      lastChangeAt = store().clock.elapsed();
    },
    driftOf(lineageId: string): Drift | null {
      const row = flags.get(lineageId);
      return row
        ? {
            drifted: row.drifted,
            autoFixable: row.autoFixable,
            needsConfirm: row.needsConfirm,
            needsDecision: row.needsDecision,
          }
        : null;
    },
  };
}
