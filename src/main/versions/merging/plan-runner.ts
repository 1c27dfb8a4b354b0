// Runs the plans of merges and unmerges, and takes up those that were left: at the start,
// and before the next command on the versions of either lineage.

import { errorMessage } from '../../../shared/errors.ts';
import { note, noted } from '../../kit/plan-trace.ts';
import type { Events } from '../events.ts';
import type { Refusal } from '../store.ts';
import type { Surroundings } from '../surroundings.ts';
import { carryOut, type Progress } from './carry-out.ts';
import { planFolder, type RewritePlan } from './rewrite-plan.ts';

export type PlanRunner = ReturnType<typeof createPlanRunner>;

export function createPlanRunner(
  { documents, library, userDataDir, store, startupLog }: Surroundings,
  events: Pick<Events, 'happened' | 'recordPlacement'>,
) {
  const plans = () => planFolder(store(), userDataDir);

  async function tell({ news, lineageIds }: RewritePlan): Promise<void> {
    if (news) await events.happened(news.event, news.payload);
    await Promise.all(lineageIds.map((lineageId) => events.recordPlacement(lineageId)));
  }

  /** The caller holds the locks of the plan's lineages. */
  async function run(plan: RewritePlan): Promise<Progress> {
    const progress = await carryOut(store(), plan);
    await library.index.refresh();
    if (progress.ok) {
      for (const { id } of plan.rewrites) await documents.releaseWorkingCopy(id);
      await tell(plan);
    }
    // Only now, so that a run which was cut off is also told by the next.
    if (!progress.left) await plans().drop(plan);
    return progress;
  }

  async function begin(plan: RewritePlan): Promise<Progress> {
    note(
      'plan',
      plan.rewrites.map(({ id }) => id),
    );
    await noted('keep-plan', () => plans().keep(plan));
    return run(plan);
  }

  /** Null when whoever held the locks has finished it meanwhile. */
  function takeUp(left: RewritePlan): Promise<Progress | null> {
    return documents.lineageLocks.runUnderAll(left.lineageIds, async () => {
      const plan = await plans().reread(left);
      const progress = plan && (await run(plan));
      if (progress)
        startupLog(`[lineage-plan] ${left.lineageIds.join(' + ')}: ${progress.ok ? 'finished' : progress.why}`);
      return progress;
    });
  }

  /** Answers why a plan for one of these SOPs still stands. Takes locks. */
  async function finishFor(tokens: string[]): Promise<Refusal | null> {
    for (const plan of await plans().left()) {
      const lineageIds = await Promise.all(tokens.map(documents.lineageOf));
      const progress = lineageIds.some((id) => id !== null && plan.lineageIds.includes(id)) ? await takeUp(plan) : null;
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

  return { begin, takeUp, finishFor, finishAll };
}
