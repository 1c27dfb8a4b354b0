// One run of speech recognition. The workers of a speech page pull window after window; a page that is lost is
// replaced once, and its unanswered windows are handed out again.

import { textOr } from '../../../../shared/plain.ts';
import type { SpeechConfig } from '../../../../shared/video-engine.ts';
import { SPEECH_MODEL } from '../../../models/model-rows.ts';
import { MAX_WINDOW_WORDS } from '../../signals/repetition-guard.ts';
import { type AnalysisPlan, PassingError, type TranscriptionRequest } from '../door.ts';
import type { Routes } from '../hidden-pages.ts';
import { empty } from '../replies.ts';
import type { EngineSurroundings } from '../surroundings.ts';
import { runTask, type Task, watchOver } from '../task.ts';
import { readChunks } from './heard-chunks.ts';
import type { SoundFile } from './sound-file.ts';
import { type SpeechModels, speechModelFiles } from './speech-model.ts';
import { packRegions, type SpeechRegion, type SpeechWindow, windowSamples, windowSpan } from './window-packing.ts';

const SILENCE_MS = 180_000;
const RESULT_BYTES = 2 ** 20;

interface Order extends TranscriptionRequest {
  speech: readonly SpeechRegion[];
  soundFile: Pick<SoundFile, 'read'>;
  models: SpeechModels;
  plan: AnalysisPlan;
  language: string;
  signal: AbortSignal;
}

export async function transcribe(around: EngineSurroundings, order: Order): Promise<void> {
  const windows = packRegions(order.speech, order.ranges);
  // Without speech in the ranges it ends here, before the speech model is waited for.
  if (windows.length === 0) return;
  const run = { ...order, windows, files: await speechModelFiles(order.models, order) };
  await runTask<void>(order.signal, (task) => hear(around, run, task));
}

type Run = Order & { windows: SpeechWindow[]; files: Map<string, string> };

function hear({ pages, clock, log }: EngineSurroundings, run: Run, task: Task<void>): void {
  const { windows, plan, language } = run;
  // `queue` holds what the present page has yet to fetch, `unanswered` everything without a
  // result. A window that is handed out leaves only the queue, which is how a restart can find it
  // again.
  const unanswered = new Set(windows);
  let queue: SpeechWindow[] = [];
  let lastActivity = 0;
  let hasRestarted = false;

  const routes: Routes = {
    'asr-config'() {
      // No more workers than windows left, but at least one: a plan for 4 with 2 windows queued
      // gives 2.
      const workers = Math.max(1, Math.min(plan.asrWorkers, queue.length));
      const config: SpeechConfig = { workers, threads: plan.asrThreads, language, modelId: SPEECH_MODEL };
      return Response.json(config);
    },
    async 'asr-next'() {
      const window = queue.shift();
      if (!window) return empty(410);
      lastActivity = clock.elapsed();
      // A failed read ends the whole task; the page then gets the same 410 as when the queue is
      // empty.
      const samples = await windowSamples(window, run.soundFile.read).catch(task.fail);
      return samples ? new Response(samples, { headers: { 'x-window': String(window.id) } }) : empty(410);
    },
    async 'asr-result'(call) {
      const { id, chunks } = await call.json(RESULT_BYTES);
      const window = windows.find((one) => one.id === id);
      // Taking the window out of `unanswered` is also the test for a second answer, which gets 400
      // and isn't reported again.
      if (!window || !Array.isArray(chunks) || !unanswered.delete(window)) return empty(400);
      task.attempt(() => takeResult(window, chunks));
    },
    // An error that the page reports itself ends the run at once; only a lost page gets another
    // try.
    async 'asr-error'(call) {
      const { error } = await call.json();
      task.fail(new PassingError(`Transcription failed: ${textOr(error, 'unknown').slice(0, 200)}`));
    },
  };

  function takeResult(window: SpeechWindow, chunks: unknown[]): void {
    const { id } = window;
    const { segments, cut } = readChunks(window, chunks);
    if (cut) log(`transcription window ${id} sent more than ${MAX_WINDOW_WORDS} words; the rest was left out`);
    lastActivity = clock.elapsed();
    // Windows are reported in the order of their answers, which may differ from that of the
    // recording. One without any speech is reported too, with no segments.
    run.onTranscriptWindow?.({ id, ...windowSpan(window), segments });
    if (unanswered.size === 0) task.finish();
  }

  function openPage(): void {
    // A set keeps its insertion order, so windows handed back go out again in the order of
    // packing.
    queue = [...unanswered];
    lastActivity = clock.elapsed();
    const onLost = (reason: string) => task.attempt(() => restart(reason));
    pages.open({ name: 'asr', routes, files: run.files, signal: task.signal, onLost });
  }

  function restart(reason: string): void {
    // Both callers' errors end in `attempt`, so throwing here fails the task.
    if (hasRestarted || reason === 'clean-exit') throw new PassingError(`Transcription stopped (${reason}).`);
    hasRestarted = true;
    // This has to come before `openPage`, which refills the queue: with 5 unanswered and 3 still
    // queued, 2 were in the lost page's hands.
    log(`transcription stopped (${reason}); started again, ${unanswered.size - queue.length} window(s) handed back`);
    openPage();
  }

  // The time runs from the page's opening: one that hangs in loading the model never asks for a window.
  watchOver(task, clock, () => {
    // Handing out a window and taking a result both restart the three minutes, so a single window
    // may take that long. The look comes every two seconds, and what it throws fails the task.
    if (clock.elapsed() - lastActivity > SILENCE_MS) throw new PassingError('Transcription stopped responding.');
  });
  openPage();
}
