// Runs plans, and takes up those that were left: at the start, and before the next command on the versions of either
// lineage. What was carried out stands, whatever happens afterwards; all else is taken back, never finished later on.

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { isOneOf, textOr } from '../../../shared/plain.ts';
import { realPathOrNull } from '../../kit/path-confine.ts';
import { noted } from '../../kit/plan-trace.ts';
import type { VersionEvents } from '../events.ts';
import { slotOf } from '../lineage/read-lineage.ts';
import {
  CHANGED,
  isChange,
  type Outcome,
  type Refusal,
  Refused,
  recycleVersion,
  refuse,
  type Store,
  sentenceOf,
  startRun,
} from '../store.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { carryOut, removeAllOld, type Tidied } from './carry-out.ts';
import { type KeptPlan, newFields, planFolder, type Rewrite, type RewritePlan } from './rewrite-plan.ts';
import { takeBack } from './take-back.ts';
import { createTurns } from './turns.ts';
import { isPlaced, isThere, lineageAfter, manifestAt, moves } from './where.ts';

export type PlanRunner = ReturnType<typeof createPlanRunner>;

/** `left`: something of it could not be taken back yet. */
export type Progress = Outcome<Pick<Tidied, 'visibleStays'> & { copied: number }, { left?: true }>;

const WILL_GO_ON = 'Nothing is lost, and Ostrel puts this right when you try again or start it again.';

/** Of a run that was cut off before it could say so: its last step was made. */
async function hasCarriedOut(run: Store, plan: KeptPlan): Promise<boolean> {
  const last = plan.rewrites.findLast(isPlaced);
  if (plan.isDone || !last || !plan.written.some(({ file }) => file === last.to)) return plan.isDone;
  for (const { to, from } of plan.rewrites) if (to === null && (await isThere(run, from.file))) return false;
  const [id, fields] = [textOr(last.set.id) || last.id, Object.entries(newFields(last))];
  // A colleague may have made the next version since.
  for (const file of [last.to, slotOf(run, lineageAfter(plan, last), id)]) {
    const now = file === last.from.file && file !== last.to ? null : await manifestAt(run, file);
    const bears = ([name, value]: [string, unknown]) => isDeepStrictEqual(now?.[name], value);
    if (now?.id === id && (fields.length === 0 || fields.some(bears))) return true;
  }
  return false;
}

/**
 * Two people can do the same at the same moment. A sync client takes equal files for one, and whoever then gives up would
 * remove the other's.
 */
const asOwnFile =
  (placed_by: string) =>
  (rewrite: Rewrite): Rewrite =>
    isPlaced(rewrite) && moves(rewrite) && !rewrite.over ? { ...rewrite, set: { ...rewrite.set, placed_by } } : rewrite;

export function createPlanRunner(
  { documents, library, userDataDir, store, startupLog }: VersionsSurroundings,
  events: Pick<VersionEvents, 'happened' | 'recordPlacement'> & { beforeHistoryGoes(lineageId: string): Promise<void> },
) {
  const plans = () => planFolder(store(), userDataDir);
  const runOf = (plan: KeptPlan, turns = createTurns()) =>
    startRun(store(), plan.written, async (written) => {
      // Before any has its name: on a full disk a note could fail as well.
      await plans().note(plan, written);
      await turns.pass(written.file);
    });

  async function tell({ news = [], lineageIds }: RewritePlan): Promise<void> {
    for (const { event, payload } of news) await events.happened(event, payload);
    if (lineageIds.length > 1) await Promise.all(lineageIds.map((lineageId) => events.recordPlacement(lineageId)));
  }

  function whyStopped(error: unknown): Refusal {
    if (error instanceof Refused) return error.refusal;
    const isGone = errorCode(error) === 'ENOENT' && realPathOrNull(store().root) !== null;
    return isChange(error) || isGone ? CHANGED : refuse('interrupted', sentenceOf(error));
  }

  const waiting = (why: Refusal): Progress => ({ ...why, error: `${why.error} ${WILL_GO_ON}`, left: true });

  async function giveUp(run: Store, plan: KeptPlan, why: Refusal): Promise<Progress> {
    try {
      await takeBack(run, plan);
      await plans().drop(plan);
      return why;
    } catch (error) {
      startupLog(`[lineage-plan] ${plan.lineageIds.join(' + ')} could not be taken back yet: ${errorMessage(error)}`);
      return waiting(why);
    }
  }

  async function finish(run: Store, plan: KeptPlan, copied: number): Promise<Progress> {
    if (!plan.isDone) {
      await tell(plan);
      // On a full disk the files themselves still tell it.
      await plans()
        .noteDone(plan)
        .catch(() => {});
    }
    const { visibleStays, again } = await removeAllOld(run, plan);
    if (!again) await plans().drop(plan);
    return { ok: true, copied, visibleStays };
  }

  /** The versions of an SOP that is in the Trash follow it. */
  async function finishDeletion(plan: KeptPlan, deletedSop: string): Promise<Progress> {
    const isBack = (await manifestAt(store(), deletedSop))?.lineage_id === plan.lineageIds[0];
    if (!isBack) {
      // The SOP may be back in another folder, which only the index can tell.
      for (const lineageId of plan.lineageIds) await events.beforeHistoryGoes(lineageId);
      for (const { id, from } of plan.rewrites) {
        if ((await manifestAt(store(), from.file))?.id !== id) continue;
        await noted('bin', () => recycleVersion(store(), from.file), id);
      }
    }
    await plans().drop(plan);
    return { ok: true, copied: 0, visibleStays: false };
  }

  async function resume(plan: KeptPlan): Promise<Progress> {
    try {
      if (plan.deletedSop) return await finishDeletion(plan, plan.deletedSop);
      const run = runOf(plan);
      return (await hasCarriedOut(run, plan)) ? await finish(run, plan, 0) : await giveUp(run, plan, CHANGED);
    } catch (error) {
      return waiting(whyStopped(error));
    }
  }

  /** Files lie elsewhere now, and their working copies stand on what is no longer there. */
  async function follow({ rewrites, lineageIds }: RewritePlan): Promise<void> {
    await library.index.refresh();
    if (lineageIds.length > 1) for (const { id } of rewrites) await documents.releaseWorkingCopy(id);
  }

  async function begin(planned: RewritePlan): Promise<Progress> {
    const ids = planned.rewrites.map(({ id }) => id);
    const rewrites = planned.rewrites.map(asOwnFile(randomUUID()));
    const plan = await noted('keep-plan', () => plans().keep({ ...planned, rewrites }), ids);
    const turns = createTurns();
    const run = runOf(plan, turns);
    const progress = await carryOut(run, plan, turns).then(
      (copied) => finish(run, plan, copied),
      (error: unknown) => giveUp(run, plan, whyStopped(error)),
    );
    if (plan.lineageIds.length > 1) await follow(plan);
    return progress;
  }

  /** For work that is done elsewhere, and by this plan only if that is cut off. Answers how to strike it out again. */
  async function writeDown(planned: RewritePlan): Promise<() => Promise<void>> {
    const plan = await plans().keep(planned);
    return () => plans().drop(plan);
  }

  /** Null when whoever held the locks has finished it meanwhile. */
  function takeUp(left: KeptPlan): Promise<Progress | null> {
    return documents.lineageLocks.runUnderAll(left.lineageIds, async () => {
      const plan = await plans().reread(left);
      const progress = plan && (await resume(plan));
      if (progress) {
        await follow(plan);
        startupLog(`[lineage-plan] ${left.lineageIds.join(' + ')}: ${progress.ok ? 'finished' : progress.why}`);
      }
      return progress;
    });
  }

  /** Answers why a plan for one of these SOPs still stands. Takes locks. */
  async function finishFor(tokens: string[]): Promise<Refusal | null> {
    for (const plan of await plans().left()) {
      const lineageIds = await Promise.all(tokens.map(documents.lineageOf));
      const progress = lineageIds.some((id) => isOneOf(plan.lineageIds, id)) ? await takeUp(plan) : null;
      if (progress && !progress.ok && progress.left) return progress;
    }
    return null;
  }

  /** Never fails. Answers whether nothing stays half done. */
  async function finishAll(): Promise<boolean> {
    let isWhole = true;
    try {
      for (const plan of await plans().left()) {
        const progress = await takeUp(plan);
        if (progress && !progress.ok && progress.left) isWhole = false;
      }
      return isWhole;
    } catch (error) {
      startupLog(`[lineage-plan] FAILED: ${errorMessage(error)}`);
      return false;
    }
  }

  return { begin, writeDown, finishFor, finishAll };
}
