// The run under way, from its launch to its end, with the user's answers to what it asks. One that is cancelled and does
// not stop is let go: it ends unseen, and then gives back what it holds.

import type { Cancel, Clock } from '../../../../shared/clock.ts';
import { errorMessage } from '../../../../shared/errors.ts';
import { failure, type Reply } from '../../../../shared/reply.ts';
import type { GoChoices, ImportGate } from '../../../../shared/video-import.ts';
import { isCancelled } from '../../../kit/cancelled.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { RunLink } from '../contract.ts';
import type { Belongings, ImportMaterial } from './belongings.ts';
import { type Herald, jobSnapshotOf } from './herald.ts';
import { createRun, type ImportRun } from './run.ts';
import type { Shelf } from './shelf.ts';
import { type Ending, end } from './snapshot.ts';

/**
 * How long a cancelled run may take to stop before it is let go.
 */
const CANCEL_GRACE_MS = 8000;

export interface RunnerDeps {
  belongings: Belongings;
  shelf: Shelf;
  herald: Herald;
  /** Both act on whichever recording is open. */
  cancelEngine(): unknown;
  releaseEngine(): unknown;
  clock: Clock;
  log: LogLine;
}

interface Running extends ImportMaterial {
  run: ImportRun;
  /**
   * Present once a cancel has been asked for; calling it calls off the timer.
   */
  stopGrace?: Cancel;
}

/**
 * Null for a cancelled import, which gets no summary in the log.
 */
function sumUp({ job, video }: ImportMaterial, now: number): string | null {
  if (job.state === 'failed') return `import failed${job.canRetry ? ' (kept for try again)' : ''}: ${job.error}`;
  if (job.state !== 'done') return null;
  const { calls, inputTokens } = video.spent();
  const took = `${(jobSnapshotOf(job, now).elapsedMs / 1000).toFixed(1)} s`;
  const spent = `${calls} AI call(s), ~${Math.round(inputTokens / 1000)}k input tokens est`;
  // `retried` is 1 during the first retry, which gives "on try 2".
  const onTry = job.retried > 0 ? ` on try ${job.retried + 1}` : '';
  return `import ${job.continued ? 'continued' : `done${onTry}`}: ${job.result?.sops.length} SOP(s) in ${took} · ${spent}`;
}

export function createRunner({ belongings, shelf, herald, clock, log, ...deps }: RunnerDeps) {
  let current: Running | null = null;

  function conclude(running: Running, ending: Ending): void {
    const { job, video, run } = running;
    running.stopGrace?.();
    // Stopped before the ending is written, so a late report cannot change the finished record.
    run.stop();
    current = null;
    const { rest, ...result } = video.result();
    // What is left to write is passed on only when the run succeeded.
    end(job, ending, ending.state === 'done' && rest ? { ...result, rest } : result, clock.now());
    // From here the shelf owns the scratch folder, and `follow` does not release it.
    if (job.canRetry || job.result?.rest) shelf.keep({ job, video, scratch: running.scratch });
    herald.now(job);
    const summary = sumUp(running, clock.now());
    if (summary) log(`[video] ${summary}`);
  }

  async function follow(running: Running, label: string, work: (link: RunLink) => Promise<void>): Promise<void> {
    const { link } = running.run;
    // `Promise.try` also catches an error thrown synchronously. Once the signal is aborted,
    // whatever error comes out counts as a cancel, such as one caused by the engine stopping
    // midway.
    const ending = await Promise.try(work, link).then(
      (): Ending => ({ state: 'done' }),
      (error: unknown): Ending =>
        link.signal.aborted || isCancelled(error)
          ? { state: 'cancelled' }
          : { state: 'failed', label, error: errorMessage(error), canRetry: running.video.canRetry() },
    );
    // False once the run was let go: its ending is not shown, and what it holds is released below.
    if (current === running) conclude(running, ending);
    if (!shelf.holds(running)) await belongings.release(running);
  }

  /** `label` says what did not work, should it fail. */
  function launch(material: ImportMaterial, label: string, work: (link: RunLink) => Promise<void>): void {
    // Set before `follow` starts the work, because `follow` compares its run with `current` at the
    // end.
    current = { ...material, run: createRun(material.job, herald, clock) };
    herald.now(material.job);
    belongings.follow(follow(current, label, work));
  }

  function cancel(): Reply {
    const running = current;
    if (!running) return failure('Nothing is being imported.');
    // Refused from this stage on, so the adding is not cut off halfway.
    if (running.job.stage === 'adding') return failure('The SOPs are already being added.');
    // A second cancel is accepted but does not start the time again.
    if (running.stopGrace) return { ok: true };
    running.stopGrace = clock.after(CANCEL_GRACE_MS, () => {
      log('[video] a cancelled import did not stop in time; let go');
      // Clears `current`, so when the work does end later, `follow` only releases its belongings.
      conclude(running, { state: 'cancelled' });
      belongings.follow(Promise.try(deps.releaseEngine));
    });
    running.job.label = 'Cancelling…';
    running.run.stop();
    // A stopped run no longer reports, so the new label has to be sent from here.
    herald.now(running.job);
    belongings.follow(Promise.try(deps.cancelEngine));
    return { ok: true };
  }

  function go(choices: GoChoices): Reply {
    if (!current) return failure('Nothing is waiting to start.');
    // The stored choices mark the go as given; a second one must not replace them.
    if (current.job.go) return failure('This import has already started.');
    current.run.go(choices);
    return { ok: true };
  }

  const answer = (gate: ImportGate, indices?: number[]): Reply =>
    current?.run.answer(gate, indices) ? { ok: true } : failure('The import is not waiting for that.');

  /** Nobody is told, and nothing of it is kept. */
  function letGo(): void {
    // Without this, the timer of a cancelled run would fire later, announce that run and clear
    // `current`, which may by then be another import.
    current?.stopGrace?.();
    current?.run.stop();
    current = null;
    // Happens even when no run was under way.
    belongings.follow(Promise.try(deps.releaseEngine));
  }

  return { launch, go, answer, cancel, letGo, isRunning: () => current !== null };
}
