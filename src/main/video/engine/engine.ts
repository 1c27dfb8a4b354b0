// The video engine: at most one open recording, and who may touch it.

import os from 'node:os';
import type { Lifecycle } from '../../../desktop/desktop.ts';
import type { Clock } from '../../../shared/clock.ts';
import { clamp } from '../../../shared/numbers.ts';
import { cancelledError } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { AnalysisPlan, VideoEngine } from './door.ts';
import { createHiddenPages, type HiddenPagesDeps } from './hidden-pages.ts';
import { createJob, type Job } from './job.ts';
import type { SpeechModels } from './sound/speech-model.ts';

/**
 * Holds at most one open recording and passes each request on to its job. `analyzeVideo` fills the
 * `open` slot, and the job stays there after a successful analysis so that stills and
 * transcriptions can be asked of it until `dispose`. Requests name an owner, and `jobOf` decides
 * whether they reach the job.
 */
const NOTHING_OPEN = 'No recording is open.';

export interface EngineDeps {
  desktop: HiddenPagesDeps['desktop'] & { life: Pick<Lifecycle, 'videoDecoding'> };
  /** Where the hidden pages were built to. */
  buildDir: string;
  models: SpeechModels;
  clock: Clock;
  log: LogLine;
}

/**
 * With 8 processors this gives 2 threads and 4 workers, with 12 it gives 4 threads and 3 workers.
 * A single processor gives floor(1 / 2) = 0, which the clamp raises to one worker.
 */
export function defaultPlan(platform = process.platform, processors = os.availableParallelism()): AnalysisPlan {
  const asrThreads = processors >= 12 ? 4 : 2;
  const asrWorkers = clamp(Math.floor(processors / asrThreads), 1, 4);
  return { decodeWindows: platform === 'win32' ? 2 : 4, asrThreads, asrWorkers };
}

export function createVideoEngine(deps: EngineDeps): VideoEngine {
  const { desktop, buildDir, models, clock } = deps;
  const log = (line: string) => deps.log(`[video] ${line}`);
  const pages = createHiddenPages({ desktop, buildDir, log });
  let open: { job: Job; owner: unknown } | null = null;

  // A caller that names no owner reaches whichever job is open; a named owner must be identical to
  // the one that opened it.
  const jobOf = (owner: unknown) => (owner === undefined || owner === open?.owner ? open?.job : undefined);

  function close(job: Job | undefined): void {
    // The comparison matters when an analysis fails after its job was disposed of: by then another
    // recording may hold the slot, and it must stay open.
    if (open?.job === job) open = null;
    job?.close();
  }

  return {
    async analyzeVideo(request) {
      // Nothing is awaited between this check and filling `open`, so two calls cannot both get
      // past it.
      if (open) throw new Error('Another recording is being analysed.');
      const job = createJob({ pages, models, clock, log }, request, { ...defaultPlan(), ...request.plan });
      open = { job, owner: request.owner };
      log(`video decoding: ${desktop.life.videoDecoding()}`);
      try {
        return await job.analyze();
      } catch (error) {
        close(job);
        throw error;
      }
    },
    async transcribeRanges(request) {
      const job = jobOf(request.owner);
      if (!job) throw new Error(NOTHING_OPEN);
      return job.transcribe(request);
    },
    async grabStill(t, { pri, owner } = {}) {
      const job = jobOf(owner);
      if (!job) throw cancelledError(NOTHING_OPEN);
      return job.stills.ask(t, pri);
    },
    hurryStill: (t, pri, { owner } = {}) => jobOf(owner)?.stills.hurry(t, pri),
    cancel: (owner) => jobOf(owner)?.cancel(),
    dispose: (owner) => close(jobOf(owner)),
  };
}
