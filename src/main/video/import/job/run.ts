// One run of an import: its signal, its progress and its gates. Once it is stopped, nothing that it reports or waits
// for reaches the job's record, which may by then belong to the next run.

import type { Clock } from '../../../../shared/clock.ts';
import type { GoChoices, ImportGate, ImportJob } from '../../../../shared/video-import.ts';
import { cancelledError } from '../../../kit/cancelled.ts';
import type { Gates, PipelineProgress, RunLink, WatchedReview } from '../contract.ts';
import type { Herald } from './herald.ts';
import { applyProgress } from './progress.ts';
import { resume } from './snapshot.ts';

export type ImportRun = ReturnType<typeof createRun>;

export function createRun(job: ImportJob, herald: Herald, clock: Clock) {
  const stopper = new AbortController();
  const { signal } = stopper;
  // Listeners that came before the user's go; emptied when it comes or when the run stops.
  const goListeners: ((choices: GoChoices) => void)[] = [];
  // Set while the run is paused at a gate. There is room for one, so a run must not wait at two
  // gates at once.
  let waiter: PromiseWithResolvers<number[]> | null = null;

  function onProgress(record: PipelineProgress): void {
    if (signal.aborted) return;
    herald.live(record);
    const when = applyProgress(job, record, clock.now());
    // The answer of `applyProgress` doubles as the name of the herald's method, `now` or `soon`.
    if (when) herald[when](job);
  }

  function wait(gate: ImportGate, shown: Partial<ImportJob> = {}): Promise<number[]> {
    // After a stop nothing would settle a new promise, so the wait has to fail at once.
    if (signal.aborted) return Promise.reject(cancelledError());
    waiter = Promise.withResolvers();
    // The data to show and the gate are set together, so the page never gets one without the
    // other.
    Object.assign(job, shown, { awaiting: gate, pausedAt: clock.now() });
    herald.now(job);
    return waiter.promise;
  }

  /** False when the run does not wait there. */
  function answer(gate: ImportGate, indices: number[] = []): boolean {
    if (!waiter || job.awaiting !== gate) return false;
    // What was reviewed outlives the gate: its counts move to `checked` and `kept` before the live
    // ones are cleared.
    if (job.privacy) {
      job.checked = { blurs: job.privacy.blurs };
      job.kept = { screens: job.privacy.frames, blurs: job.privacy.blurs };
      job.privacy = null;
    }
    // The waiting code continues only after this method has finished, so by then the waiter is
    // gone and the job has resumed.
    waiter.resolve(indices);
    waiter = null;
    resume(job, clock.now());
    herald.now(job);
    return true;
  }

  async function awaitGo(): Promise<GoChoices> {
    // Passes without a pause when the choices are already there. `go` stores them before it
    // answers, which ends the loop.
    while (!job.go) await wait('go');
    return job.go;
  }

  async function awaitPrivacy(review: WatchedReview): Promise<void> {
    const unsubscribe = review.subscribe((quiet) => {
      // Changes that come before the pause begins or after it was answered are ignored.
      if (!waiter) return;
      job.privacy = review.counts();
      herald[quiet ? 'soon' : 'now'](job);
    });
    // Unsubscribes after an answer and after a cancel alike.
    await wait('privacy', { privacy: review.counts() }).finally(unsubscribe);
  }

  const gate: Gates = {
    // A listener that comes after the go is called at once with the stored choices.
    onGo: (listener) => void (job.go ? listener(job.go) : goListeners.push(listener)),
    awaitGo,
    awaitPrivacy,
    awaitChoice: (choose) => wait('choose', { choose }),
  };
  const link: RunLink = { signal, onProgress, gate };

  return {
    link,
    answer,
    go(choices: GoChoices): void {
      job.go = choices;
      for (const listener of goListeners.splice(0)) listener(choices);
      // `answer` tells the herald itself, but only if the run was waiting for the go. Choices made
      // earlier have to be announced here.
      if (!answer('go')) herald.now(job);
    },
    stop(): void {
      // `conclude` calls this for runs that ended by themselves too, so a second call must do
      // nothing.
      if (signal.aborted) return;
      waiter?.reject(cancelledError());
      waiter = null;
      goListeners.length = 0;
      job.privacy = null;
      resume(job, clock.now());
      // Comes last because abort listeners run synchronously: they find the job already resumed,
      // and what they report is dropped.
      stopper.abort(cancelledError());
    },
  };
}
