// The one video import that may run at a time: starting, cancelling, trying again, writing more, and letting go of
// the recording and its scratch folder once nothing needs them.

import type { Cancel, Clock } from '../../../../shared/clock.ts';
import { errorMessage } from '../../../../shared/errors.ts';
import { failure, type Reply } from '../../../../shared/reply.ts';
import type { GoChoices, ImportGate, ImportJob, ImportJobState } from '../../../../shared/video-import.ts';
import type { SendEvent } from '../../../gate/handle.ts';
import { isCancelled, stopIfCancelled } from '../../../kit/cancelled.ts';
import { diskSentenceFor } from '../../../kit/disk-sentences.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import type { ImportOrder, RunLink, VideoImport } from '../contract.ts';
import { createHerald, snapshotOf } from './herald.ts';
import { createRun, type Run } from './run.ts';
import { type Ending, end, newJob, restart } from './snapshot.ts';

const TIMES = Object.freeze({ keptMs: 30 * 60_000, cancelGraceMs: 8000, windDownMs: 10_000, quitMs: 2000 });

export const BUSY = failure('A video is already being imported.');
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

interface Material {
  job: ImportJob;
  video: VideoImport;
  scratch: string;
}

interface Current extends Material {
  run: Run;
  stopGrace?: Cancel;
}

export type ImportJobs = ReturnType<typeof createImportJobs>;

export function createImportJobs(deps: JobDeps) {
  const { clock, log } = deps;
  const herald = createHerald(deps.send, clock);
  let shown: ImportJob | null = null;
  let current: Current | null = null;
  let starting = false;
  /** A failed import that can be tried again, or a finished one with procedures left to write. */
  let kept: (Material & { stopTimer: Cancel }) | null = null;
  /** Runs and clean-ups that have not ended. */
  const unfinished = new Set<Promise<unknown>>();
  const scratchDirs = new Set<string>();

  function track(work: Promise<unknown>): void {
    const ending = work
      .catch((error) => log(`[video] ${errorMessage(error)}`))
      .finally(() => unfinished.delete(ending));
    unfinished.add(ending);
  }

  /** False when the time ran out first. */
  function endsWithin(ms: number, works: Promise<unknown>[]): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const stopTimer = clock.after(ms, () => resolve(false));
    void Promise.all(works).then(() => resolve(true));
    return promise.finally(stopTimer);
  }

  const removeScratch = (dir: string) => deps.removeScratch(dir).finally(() => scratchDirs.delete(dir));
  const release = ({ video, scratch }: Material) => video.release().finally(() => removeScratch(scratch));

  function dropKept(): void {
    if (!kept) return;
    kept.stopTimer();
    track(release(kept));
    kept.job.canRetry = false;
    delete kept.job.result?.rest;
    kept = null;
  }

  function dismiss(state: ImportJob['state']): Reply {
    const job = kept?.job;
    if (job?.state !== state) return OK;
    dropKept();
    herald.now(job);
    return OK;
  }

  function keep({ job, video, scratch }: Material): void {
    const stopTimer = clock.after(TIMES.keptMs, () => {
      if (job.state === 'failed') log('[video] a failed import kept for try again was put away after 30 minutes');
      dismiss(job.state);
    });
    kept = { job, video, scratch, stopTimer };
  }

  function conclude(running: Current, ending: Ending): void {
    const { job, video, run } = running;
    running.stopGrace?.();
    run.stop();
    current = null;
    const { rest, ...result } = video.result();
    end(job, ending, ending.state === 'done' && rest ? { ...result, rest } : result, clock.now());
    if (job.canRetry || job.result?.rest) keep(running);
    herald.now(job);
  }

  function logEnd({ job, video }: Material): void {
    const { calls, est_input_tokens } = video.usage();
    const took = `${(snapshotOf(job, clock.now()).elapsedMs / 1000).toFixed(1)} s`;
    const spent = `${calls} AI call(s), ~${Math.round(est_input_tokens / 1000)}k input tokens est`;
    const onTry = job.retried > 0 ? ` on try ${job.retried + 1}` : '';
    const what = job.continued ? 'continued' : `done${onTry}`;
    if (job.state === 'done') log(`[video] import ${what}: ${job.result?.sops.length} SOP(s) in ${took} · ${spent}`);
    if (job.state === 'failed')
      log(`[video] import failed${job.canRetry ? ' (kept for try again)' : ''}: ${job.error}`);
  }

  function launch(material: Material, label: string, work: (link: RunLink) => Promise<void>): void {
    const running: Current = { ...material, run: createRun(material.job, herald, clock) };
    const { link } = running.run;
    current = running;
    shown = running.job;
    herald.now(running.job);

    const failed = (error: unknown): Ending =>
      link.signal.aborted || isCancelled(error)
        ? { state: 'cancelled' }
        : { state: 'failed', label, error: errorMessage(error), canRetry: running.video.canRetry() };

    async function follow(): Promise<void> {
      const ending = await Promise.try(work, link).then((): Ending => ({ state: 'done' }), failed);
      const wasLetGo = current !== running;
      if (!wasLetGo) {
        conclude(running, ending);
        logEnd(running);
      }
      if (wasLetGo || kept?.video !== running.video) await release(running);
    }
    track(follow());
  }

  /** The engine holds one recording at a time. */
  async function afterEarlierImports(earlier: Promise<unknown>[]): Promise<void> {
    if (await endsWithin(TIMES.windDownMs, earlier)) return;
    log('[video] the cancelled import had not stopped; its recording was closed');
    for (const work of earlier) unfinished.delete(work);
    await deps.releaseEngine();
  }

  async function prepare(videoPath: string): Promise<Material> {
    const scratch = await deps.makeScratch();
    scratchDirs.add(scratch);
    const id = `v${clock.now().toString(36)}`;
    const video = await deps.prepare({ id, videoPath, scratchDir: scratch }).catch(async (error) => {
      await removeScratch(scratch);
      throw error;
    });
    return { job: newJob(id, videoPath, clock.now()), video, scratch };
  }

  async function start(videoPath: string): Promise<Reply<{ id: string }>> {
    if (current || starting) return BUSY;
    starting = true;
    try {
      const material = await prepare(videoPath);
      dropKept();
      const earlier = [...unfinished];
      launch(material, 'Could not import the video', async (link) => {
        await afterEarlierImports(earlier);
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

  /** Hands the kept import to `goOn`, unless its SOPs could not land; then it stays kept. */
  async function takeKept(state: ImportJob['state'], nothing: string, goOn: (material: Material) => void) {
    const asked = kept;
    const refusal = asked?.job.state === state ? await asked.video.refusal() : null;
    if (current || starting) return BUSY;
    if (!asked || asked !== kept || asked.job.state !== state) return failure(nothing);
    if (refusal) return failure(refusal);
    asked.stopTimer();
    kept = null;
    goOn(asked);
    return OK;
  }

  const retry = (): Promise<Reply> =>
    takeKept('failed', 'There is nothing to try again.', (material) => {
      log('[video] trying the write-up again');
      material.job.retried++;
      restart(material.job, 'judging', clock.now());
      launch(material, 'Could not write the steps', material.video.retry);
    });

  const writeMore = (indices: number[]): Promise<Reply> =>
    takeKept('done', 'There is nothing more to write from this recording.', (material) => {
      material.job.continued = true;
      delete material.job.result?.rest;
      restart(material.job, 'writing', clock.now());
      launch(material, 'Could not write the rest', (link) => material.video.more(indices, link));
    });

  function cancel(): Reply {
    const running = current;
    if (!running) return failure('Nothing is being imported.');
    if (running.job.stage === 'adding') return failure('The SOPs are already being added.');
    if (running.stopGrace) return OK;
    running.stopGrace = clock.after(TIMES.cancelGraceMs, () => {
      log('[video] a cancelled import did not stop in time; let go');
      conclude(running, { state: 'cancelled' });
      track(Promise.try(deps.releaseEngine));
    });
    running.job.label = 'Cancelling…';
    running.run.stop();
    herald.now(running.job);
    track(Promise.try(deps.cancelEngine));
    return OK;
  }

  function go(choices: GoChoices): Reply {
    if (!current) return failure('Nothing is waiting to start.');
    if (current.job.go) return failure('This import has already started.');
    current.run.go(choices);
    return OK;
  }

  const answer = (gate: ImportGate, indices?: number[]): Reply =>
    current?.run.answer(gate, indices) ? OK : failure('The import is not waiting for that.');

  /** Returns the scratch folders that there were. */
  async function shutdown(): Promise<string[]> {
    const known = [...scratchDirs];
    if (known.length === 0) return known;
    current?.stopGrace?.();
    current?.run.stop();
    current = null;
    track(Promise.try(deps.releaseEngine));
    dropKept();
    await endsWithin(TIMES.quitMs, [...unfinished]);
    await Promise.allSettled([...scratchDirs].map(removeScratch));
    return known;
  }

  return {
    start,
    go,
    cancel,
    privacyDone: () => answer('privacy'),
    choose: (indices: number[]) => answer('choose', indices),
    retry,
    dismissFailed: () => dismiss('failed'),
    writeMore,
    dismissRest: () => dismiss('done'),
    shutdown,
    status: (): ImportJobState => (shown ? snapshotOf(shown, clock.now()) : { state: 'idle', elapsedMs: 0 }),
    /** Also while a cancelled one is stopping. */
    running: () => current !== null || starting,
    scratchDirs: () => [...scratchDirs],
  };
}
