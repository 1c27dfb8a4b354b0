// Looks after the library in the background, a while after the start and after each burst of changes.
// One sweep runs at a time; whatever is asked for meanwhile leads to one more.

import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { outsideOrgPin } from '../gate/org-pin.ts';
import type { LogLine } from '../kit/log-file.ts';
import * as timing from '../kit/step-timing.ts';

const SWEEP_DELAY_MS = 30_000;

export interface SweepDeps {
  /** Started at the head of every sweep and not waited for; each keeps its own least interval. */
  rechecks: readonly (() => Promise<unknown>)[];
  /** The sweep's own work, in order. A step that fails ends this sweep. */
  steps: readonly ((reason: string) => Promise<unknown>)[];
  log: LogLine;
  clock?: Clock;
}

export function createReconcileSweep({ rechecks, steps, log, clock = systemClock }: SweepDeps) {
  let cancelTimer: Cancel | undefined;
  let running = false;
  let again: string | null = null;

  const noteFailure = (error: unknown) => log(`[reconcile] ${errorMessage(error)}`);

  async function sweep(reason: string): Promise<void> {
    for (const recheck of rechecks) recheck().catch(noteFailure);
    for (const step of steps) await step(reason);
  }

  async function runInTurn(reason: string): Promise<void> {
    again = running ? reason : null;
    if (running) return;
    running = true;
    const timed = timing.start(`sweep ${reason.split('+')[0]}`);
    await timing.run(timed, () => sweep(reason)).catch(noteFailure);
    timed.done();
    running = false;
    if (again !== null) schedule(again);
  }

  /** Every request starts the wait anew. */
  function schedule(reason: string): void {
    cancelTimer?.();
    cancelTimer = outsideOrgPin(() => clock.after(SWEEP_DELAY_MS, () => void runInTurn(reason)));
  }

  return { schedule };
}
