// The one video import that may run at a time, as the user steers it: starting, answering its questions, cancelling,
// trying again and writing more.

import type { Clock } from '../../../../shared/clock.ts';
import { errorMessage } from '../../../../shared/errors.ts';
import { failure, type Reply } from '../../../../shared/reply.ts';
import type { ImportJob, ImportJobState } from '../../../../shared/video-import.ts';
import type { SendEvent } from '../../../gate/handle.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { diskSentenceFor } from '../../../kit/disk-sentences.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { ImportOrder, RunLink, VideoImport } from '../contract.ts';
import { createBelongings, type ImportMaterial } from './belongings.ts';
import { createHerald, IDLE, jobSnapshotOf } from './herald.ts';
import { createRunner } from './runner.ts';
import { createShelf } from './shelf.ts';
import { newJob, restart } from './snapshot.ts';

/**
 * In milliseconds. The first limits how long a new run waits for unfinished work before the engine
 * is released from under it, the second how long shutdown waits before it removes the folders.
 */
const WAIT_MS = Object.freeze({ forEarlierImports: 10_000, atQuit: 2000 });

/**
 * Also the answer of the request layer, which refuses a start before it opens a file dialog.
 */
export const BUSY = failure('A video is already being imported.');
const NOT_IMPORTED = 'Could not import the video';
const OK = Object.freeze({ ok: true } as const);

export interface JobDeps {
  /** Opens nothing yet. */
  prepare(order: ImportOrder): Promise<VideoImport>;
  makeScratch(): Promise<string>;
  removeScratch(dir: string): Promise<void>;
  /** Both act on whichever recording is open. */
  cancelEngine(): unknown;
  releaseEngine(): unknown;
  send: SendEvent;
  clock: Clock;
  log: LogLine;
}

export type ImportJobs = ReturnType<typeof createImportJobs>;

export function createImportJobs(deps: JobDeps) {
  const { clock, log } = deps;
  const herald = createHerald(deps.send, clock);
  const belongings = createBelongings(deps);
  const shelf = createShelf({ belongings, herald, clock, log });
  const runner = createRunner({ ...deps, belongings, shelf, herald });
  let shown: ImportJob | null = null;
  let starting = false;
  // `starting` covers the awaits before `runner.launch`, while `isRunning` is still false. Without
  // it, a second request arriving in that gap would pass the check too.
  const isBusy = () => runner.isRunning() || starting;

  // The run changes this same job object in place, so `status` reads live values from `shown`. It
  // stays set after the run has ended, until `forget` or the next launch.
  function launch(material: ImportMaterial, label: string, work: (link: RunLink) => Promise<void>): void {
    shown = material.job;
    runner.launch(material, label, work);
  }

  async function prepare(videoPath: string): Promise<ImportMaterial> {
    const scratch = await belongings.makeScratch();
    // The time in base 36: a clock at 1000000 gives `vlfls`.
    const id = `v${clock.now().toString(36)}`;
    // No material owns the folder yet, so a failure here has to remove it before the error goes on
    // to `start`.
    const video = await deps.prepare({ id, videoPath, scratchDir: scratch }).catch(async (error) => {
      await belongings.removeScratch(scratch);
      throw error;
    });
    return { job: newJob(id, videoPath, clock.now()), video, scratch };
  }

  /** The engine holds one recording at a time. */
  async function afterEarlierImports(earlier: readonly Promise<unknown>[]): Promise<void> {
    // A true result means that the earlier work ended in time and the engine can be used as it is.
    if (await belongings.endWithin(WAIT_MS.forEarlierImports, earlier)) return;
    log('[video] the cancelled import had not stopped; its recording was closed');
    belongings.giveUp(earlier);
    // Awaited, so that the new run does not go on to its own recording before the release has
    // finished.
    await deps.releaseEngine();
  }

  async function start(videoPath: string): Promise<Reply<{ id: string }>> {
    if (isBusy()) return BUSY;
    starting = true;
    try {
      const material = await prepare(videoPath);
      // Dropped only once the new import is prepared: if `prepare` throws, what the shelf keeps
      // can still be tried again or continued.
      shelf.drop();
      // Collected before the launch, because `runner.launch` hands its own run to
      // `belongings.follow`. Taken afterwards, the list could hold the new run, which would then
      // wait for itself until the time limit.
      const earlier = belongings.unfinished();
      // The wait is part of the run, so the reply with the id does not depend on it and the user
      // can cancel meanwhile.
      launch(material, NOT_IMPORTED, async (link) => {
        await afterEarlierImports(earlier);
        // The wait above does not watch the signal, so a cancel that came during it takes effect
        // here, before the video is touched.
        stopIfCancelled(link.signal);
        await material.video.run(link);
      });
      return { ok: true, id: material.job.id };
    } catch (error) {
      log(`[video] an import could not start: ${errorMessage(error)}`);
      return failure(diskSentenceFor(error) ?? 'The import could not start: its temporary folder could not be made.');
    } finally {
      starting = false;
    }
  }

  // Shared by `retry` and `writeMore`. The shelf hands over the material kept in `state`, or a
  // reply that refuses, told apart by the `job` field. `work` launches synchronously, so the
  // runner is already running when `starting` goes back to false and no gap opens between the two.
  async function goOn(
    state: ImportJob['state'],
    nothing: string,
    work: (material: ImportMaterial) => void,
  ): Promise<Reply> {
    if (isBusy()) return BUSY;
    starting = true;
    try {
      const taken = await shelf.take(state, nothing);
      if (!('job' in taken)) return taken;
      work(taken);
      return OK;
    } finally {
      starting = false;
    }
  }

  const retry = (): Promise<Reply> =>
    goOn('failed', 'There is nothing to try again.', (material) => {
      const { job, video } = material;
      log('[video] trying again');
      // Counts the tries after the first, so the log line of the first retry says "on try 2".
      job.retried++;
      // Before the search for procedures, only what has failed is done again.
      const { phase, stage } = job;
      // An import that failed in `transcribing` before any phase was set starts there again. Once
      // `judging` or `plan` has set a phase, it goes back to `judging`, even if it failed while
      // writing.
      restart(job, phase || !stage || stage === 'done' ? 'judging' : stage, clock.now());
      // `video.retry` is passed without its object and called with the link alone, so it must not
      // rely on `this`.
      launch(material, phase ? 'Could not write the steps' : NOT_IMPORTED, video.retry);
    });

  const writeMore = (indices: number[]): Promise<Reply> =>
    goOn('done', 'There is nothing more to write from this recording.', (material) => {
      // Makes the next `scope` report add to the chosen ranges instead of replacing them, so it
      // has to be set before the launch.
      material.job.continued = true;
      // The old offer goes while the run writes; `conclude` passes a new one if the video still
      // has something left.
      delete material.job.result?.rest;
      restart(material.job, 'writing', clock.now());
      launch(material, 'Could not write the rest', (link) => material.video.more(indices, link));
    });

  // Replies ok whether or not anything was kept in that state.
  function dismiss(state: ImportJob['state']): Reply {
    shelf.dismiss(state);
    return OK;
  }

  // Letting go clears the runner's current run, so a late ending no longer reaches `conclude` and
  // cannot put anything back on the shelf.
  function letGoOfAll(): void {
    runner.letGo();
    shelf.drop();
  }

  /** Nothing of any import is shown, sent or kept any more. SOPs that are in Review stay there. */
  function forget(): void {
    if (!shown) return;
    letGoOfAll();
    shown = null;
    herald.idle();
  }

  /** Returns the scratch folders that there were. */
  async function shutdown(): Promise<string[]> {
    // Read before the clean-up, so the answer also names folders that are released meanwhile or
    // cannot be removed.
    const known = belongings.scratchDirs();
    if (known.length === 0) return known;
    letGoOfAll();
    await belongings.endWithin(WAIT_MS.atQuit);
    // The list is read again because runs that ended during the wait may have given back their
    // folders. One failed removal neither stops the others nor rejects the shutdown.
    await Promise.allSettled(belongings.scratchDirs().map(belongings.removeScratch));
    return known;
  }

  return {
    start,
    retry,
    writeMore,
    forget,
    shutdown,
    go: runner.go,
    cancel: runner.cancel,
    privacyDone: () => runner.answer('privacy'),
    choose: (indices: number[]) => runner.answer('choose', indices),
    dismissFailed: () => dismiss('failed'),
    dismissRest: () => dismiss('done'),
    // The snapshot is made at the moment of asking, so its times are current even when no progress
    // has come in.
    status: (): ImportJobState => (shown ? jobSnapshotOf(shown, clock.now()) : IDLE),
    /** Also while a cancelled one is stopping. */
    running: isBusy,
    scratchDirs: belongings.scratchDirs,
  };
}
