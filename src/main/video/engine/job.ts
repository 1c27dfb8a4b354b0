// One open recording: its analysis, and afterwards its stills and its speech.

import type { RecordingFacts } from '../../../shared/video-engine.ts';
import { cancelledError } from '../../kit/cancelled.ts';
import { checkRecording, RECORDING_GONE, whyUnreadable } from './check-recording.ts';
import type { AnalysisPlan, AnalysisRequest, TranscriptionRequest } from './door.ts';
import type { Routes } from './hidden-pages.ts';
import { readPictures } from './pictures/read-pictures.ts';
import { createStillPage } from './pictures/stills.ts';
import { empty, mediaReply } from './replies.ts';
import { readSound } from './sound/read-sound.ts';
import { createSoundFile } from './sound/sound-file.ts';
import { askForSpeechModel, type SpeechModels } from './sound/speech-model.ts';
import { transcribe } from './sound/transcription.ts';
import type { SpeechRegion } from './sound/window-packing.ts';
import type { EngineSurroundings } from './surroundings.ts';

/**
 * Ties everything done with one recording to two lifetimes: `closed` lasts as long as the job,
 * `running` as long as one analysis or transcription. The analysis has to come first, because it
 * sets the `size` that the routes answer with and the `speech` that transcription works from. An
 * error in either the work or the recording file goes through `failWork`, which reaches both the
 * running work and the waiting stills.
 */
type JobDeps = Omit<EngineSurroundings, 'recordingRoutes'> & { models: SpeechModels };

export type Job = ReturnType<typeof createJob>;

export function createJob(deps: JobDeps, request: AnalysisRequest, plan: AnalysisPlan) {
  const { models } = deps;
  const { videoPath, language = 'en', onProgress } = request;
  const closed = new AbortController();
  /** Of the analysis, and then of each transcription. */
  let running: AbortController | null = null;
  // The routes read this when a page asks, so it must be set before a page is opened.
  let size = 0;
  let speech: SpeechRegion[] = [];

  const recordingRoutes: Routes = {
    'audio-info': () => Response.json({ size }),
    async media({ headers }) {
      const reply = await mediaReply(videoPath, size, headers.get('range'));
      // A missing reply is taken to mean that the file is gone, which ends the work at once
      // instead of leaving pages to retry.
      if (!reply) failWork(new Error(RECORDING_GONE));
      return reply ?? empty(404);
    },
  };
  const around = { ...deps, recordingRoutes };
  const stills = createStillPage(around, closed.signal);
  const soundFile = createSoundFile(request.scratchDir);

  function failWork(error: Error): void {
    running?.abort(error);
    stills.failAll(error);
  }

  async function run<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const own = new AbortController();
    running = own;
    try {
      const result = await work(own.signal);
      // Work that finishes although it was cancelled meanwhile still rejects, with the reason
      // given to `abort`.
      own.signal.throwIfAborted();
      return result;
    } finally {
      // Also done after a failure: when one of two parallel readers rejects, this is what tells
      // the other to stop.
      own.abort();
      running = null;
    }
  }

  async function analyze(signal: AbortSignal): Promise<RecordingFacts> {
    size = await checkRecording(videoPath);
    // The check of the file is not given the signal, so a cancellation during it is noticed here.
    signal.throwIfAborted();
    await soundFile.create();
    const facts = await stills.open(signal);
    askForSpeechModel(models, deps.log);
    onProgress?.({ stage: 'opened', duration: facts.duration });

    // `speech` is filled when both readers are done, not as soon as the sound is.
    [speech] = await Promise.all([
      readSound(around, { soundFile, onProgress, signal }),
      readPictures(around, { ...request, duration: facts.duration, concurrency: plan.decodeWindows, signal }),
    ]);
    return facts;
  }

  return {
    stills,
    analyze: () =>
      run(analyze).catch(async (error: unknown) => {
        throw await whyUnreadable(error, videoPath);
      }),
    async transcribe(asked: TranscriptionRequest) {
      // `running` is set during the analysis too, so a transcription is refused then as well.
      if (running) throw new Error('A transcription is already running.');
      return run((signal) => transcribe(around, { ...asked, speech, soundFile, models, plan, language, signal }));
    },
    cancel: () => failWork(cancelledError()),
    close() {
      // A job can be closed twice, by `dispose` and then by the analysis that fails because of it.
      if (closed.signal.aborted) return;
      stills.logFigures();
      closed.abort();
      failWork(cancelledError('The recording is closed.'));
    },
  };
}
