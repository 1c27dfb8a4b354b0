// Looks after the library in the background, a while after the start and after each burst of changes.
// One sweep runs at a time; whatever is asked for meanwhile leads to one more.

import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { outsideOrgPin } from '../gate/org-pin.ts';
import { type AsWrite, hurrySignal } from '../gate/running-writes.ts';
import type { LogLine } from '../kit/log-file.ts';
import * as timing from '../kit/step-timing.ts';

const SWEEP_DELAY_MS = 30_000;
/** A backfill of thousands of lineages must not make the reason the longest part of every log line. */
const LONGEST_REASON = 64;

/** Asks for one more sweep, whose reason is this one's and `why`. */
export type SweepAgain = (why: string) => void;

export interface ReconcileSweepDeps {
  /** Started at the head of every sweep and not waited for; each keeps its own least interval. */
  rechecks: readonly (() => Promise<unknown>)[];
  /** The sweep's own work, in order. A step that fails ends this sweep. */
  steps: readonly ((reason: string, again: SweepAgain) => Promise<unknown>)[];
  asWrite: AsWrite;
  log: LogLine;
  clock?: Clock;
}

export function createReconcileSweep({ rechecks, steps, asWrite, log, clock = systemClock }: ReconcileSweepDeps) {
  let cancelTimer: Cancel | undefined;
  let isRunning = false;
  /** The reason of a sweep that fell due meanwhile. */
  let due: string | null = null;

  const noteFailure = (error: unknown) => log(`[reconcile] ${errorMessage(error)}`);

  async function sweep(reason: string): Promise<void> {
    for (const recheck of rechecks) recheck().catch(noteFailure);
    for (const step of steps) {
      // Somebody waits for the library. The rest is done when it is quiet again.
      if (hurrySignal()?.aborted) return schedule(reason);
      await step(reason, (why) => schedule(reason.length < LONGEST_REASON ? `${reason}+${why}` : reason));
    }
  }

  async function timedSweep(reason: string): Promise<void> {
    const timed = timing.start(`sweep ${reason.split('+')[0]}`);
    await timing.run(timed, () => sweep(reason)).catch(noteFailure);
    timed.done();
  }

  async function runInTurn(reason: string): Promise<void> {
    if (isRunning) {
      due = reason;
      return;
    }
    isRunning = true;
    // It is refused while the library is changing.
    await asWrite('a sweep', () => timedSweep(reason)).catch(() => schedule(reason));
    isRunning = false;
    if (due !== null) schedule(due);
    due = null;
  }

  /** Every request starts the wait anew. */
  function schedule(reason: string): void {
    cancelTimer?.();
    cancelTimer = outsideOrgPin(() => clock.after(SWEEP_DELAY_MS, () => void runInTurn(reason)));
  }

  return { schedule };
}
