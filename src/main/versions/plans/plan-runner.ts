// Runs plans, and takes up those that were left: at the start, and before the next command on the versions
// of either lineage. Whoever was told that a command failed finds everything as it was before.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { realPathOrNull } from '../../kit/path-confine.ts';
import { noted, tidying } from '../../kit/plan-trace.ts';
import type { Events } from '../events.ts';
import {
  CHANGED,
  isChange,
  type Outcome,
  type Refusal,
  Refused,
  recycleVersion,
  refuse,
  sentenceOf,
} from '../store.ts';
import type { Surroundings } from '../surroundings.ts';
import { type CarriedOut, carryOut } from './carry-out.ts';
import { isChanged, planFolder, type RewritePlan } from './rewrite-plan.ts';
import { takeBack } from './take-back.ts';
import { isPlaced, isWritten, manifestAt, moves } from './where.ts';

export type PlanRunner = ReturnType<typeof createPlanRunner>;

/** `left`: the plan still stands, and is taken up again later. */
export type Progress = Outcome<Omit<CarriedOut, 'again'>, { left?: true }>;

const WILL_GO_ON = 'Nothing is lost, and Ostrel puts this right when you try again or start it again.';

export function createPlanRunner(
  { documents, library, userDataDir, store, trash, startupLog }: Surroundings,
  events: Pick<Events, 'happened' | 'recordPlacement'> & { beforeHistoryGoes(lineageId: string): Promise<void> },
) {
  const plans = () => planFolder(store(), userDataDir);
  const recycle = (file: string) => recycleVersion(store(), trash, file);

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

  /** The plan says so first, for a run that is cut off must not be finished after all. */
  async function giveUp(plan: RewritePlan, why: Refusal): Promise<Progress> {
    try {
      if (!plan.givenUp) await tidying('keep-plan', () => plans().keep({ ...plan, givenUp: true }));
      await takeBack(store(), plan, recycle);
      await plans().drop(plan);
      return why;
    } catch (error) {
      startupLog(`[lineage-plan] ${plan.lineageIds.join(' + ')} could not be taken back yet: ${errorMessage(error)}`);
      return waiting(why);
    }
  }

  /** The caller holds the locks of the plan's lineages. */
  async function run(plan: RewritePlan, hasBegun: { isWritten: boolean }): Promise<Progress> {
    let done: CarriedOut;
    try {
      done = await carryOut(store(), plan, { recycle, ...hasBegun });
    } catch (error) {
      // The versions of an SOP that has gone have nowhere to go back to.
      return plan.deletedSop ? waiting(whyStopped(error)) : giveUp(plan, whyStopped(error));
    }
    await tell(plan);
    // Only now, so that a run which was cut off is also told by the next.
    if (!done.again) await plans().drop(plan);
    return { ok: true, ...done };
  }

  async function isSopBack({ deletedSop, lineageIds }: RewritePlan): Promise<boolean> {
    const found = deletedSop === undefined ? null : await manifestAt(store(), deletedSop);
    return found !== null && found.lineage_id === lineageIds[0];
  }

  /** As long as the files cannot tell how far it had come, it is neither finished nor taken back. */
  async function resume(plan: RewritePlan): Promise<Progress> {
    try {
      if (plan.givenUp || (await isSopBack(plan))) return await giveUp(plan, CHANGED);
      // The SOP may be back in another folder, which only the index can tell.
      if (plan.deletedSop) for (const lineageId of plan.lineageIds) await events.beforeHistoryGoes(lineageId);
      return await run(plan, { isWritten: await isWritten(store(), plan) });
    } catch (error) {
      return waiting(whyStopped(error));
    }
  }

  /** Files lie elsewhere now, and their working copies stand on what is no longer there. */
  async function follow({ rewrites, lineageIds }: RewritePlan): Promise<void> {
    await library.index.refresh();
    if (lineageIds.length > 1) for (const { id } of rewrites) await documents.releaseWorkingCopy(id);
  }

  async function begin(plan: RewritePlan): Promise<Progress> {
    const rewrites = plan.rewrites.filter((one) => !isPlaced(one) || moves(one) || isChanged(one));
    const ids = rewrites.map(({ id }) => id);
    await noted('keep-plan', () => plans().keep({ ...plan, rewrites }), ids);
    const progress = await run({ ...plan, rewrites }, { isWritten: false });
    if (plan.lineageIds.length > 1) await follow(plan);
    return progress;
  }

  /** For work that is done elsewhere, and by this plan only if that is cut off. Answers how to strike it out again. */
  async function writeDown(plan: RewritePlan): Promise<() => Promise<void>> {
    await plans().keep(plan);
    return () => plans().drop(plan);
  }

  /** Null when whoever held the locks has finished it meanwhile. */
  function takeUp(left: RewritePlan): Promise<Progress | null> {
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

  /** Never fails. */
  async function finishAll(): Promise<void> {
    try {
      for (const plan of await plans().left()) await takeUp(plan);
    } catch (error) {
      startupLog(`[lineage-plan] FAILED: ${errorMessage(error)}`);
    }
  }

  return { begin, writeDown, finishFor, finishAll };
}
