// A video import in one process: the real job, pipeline and pacer on a fake clock, over a made-up recording.
// The service's rules answer, unless a test answers first.

import { readdirSync } from 'node:fs';
import { mkdtemp, readFile } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as realPause } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import { cancelledError } from '../../src/main/kit/cancelled.ts';
import { loadSharp } from '../../src/main/pictures/load-sharp.ts';
import type { CallOptions } from '../../src/main/shell/ai/ai-client.ts';
import type { MessageRequest } from '../../src/main/shell/ai/ai-messages.ts';
import type { VideoEngine } from '../../src/main/video/engine/door.ts';
import { createPacer } from '../../src/main/video/import/asking/pacer.ts';
import { createImportJobs } from '../../src/main/video/import/job/jobs.ts';
import { makeScratch, removeScratch } from '../../src/main/video/import/job/scratch.ts';
import type { ImportDestination, ProcessOrder } from '../../src/main/video/import/pipeline/kept.ts';
import { videoToProcedures } from '../../src/main/video/import/pipeline/pipeline.ts';
import type { PrivacyReviewer } from '../../src/main/video/import/reviewer.ts';
import { readPrompt } from '../../src/service/ai/prompt.ts';
import { RULES } from '../../src/service/ai/rule-table.ts';
import { type StoredManifest, stepsOf } from '../../src/shared/manifest.ts';
import { textOr } from '../../src/shared/plain.ts';
import { type Keyframe, THUMB_H, THUMB_W } from '../../src/shared/recording.ts';
import type { GoChoices, ImportJob, ImportJobState } from '../../src/shared/video-import.ts';
import { fakeClock } from './fake-clock.ts';
import { seededDice } from './seeded.ts';
import { tempFolder } from './temp-folder.ts';

/** The screen changes at `t`, just after `said`. */
export interface Scene extends Partial<Keyframe> {
  t: number;
  /**
   * Speech that ends at `t`. An empty string makes no transcript segment, so the screen then
   * changes in silence.
   */
  said: string;
}

/**
 * Numbers passed to `say` start at 1. With the default spacing, `scenes(20, 9, …)` gives changes
 * at 20, 28 and so on up to 84.
 */
export const scenes = (from: number, count: number, say: (n: number) => string, every = 8): Scene[] =>
  Array.from({ length: count }, (_, at) => ({ t: from + every * at, said: say(at + 1) }));

/**
 * The first group ends at 84 and the second starts at 400, so 316 quiet seconds lie between the
 * two tasks. The second group's word "invoice" is also what the made reviewer hides.
 */
export const TWO_TASKS = [
  ...scenes(20, 9, (n) => `Click printer button ${n}.`),
  ...scenes(400, 9, (n) => `Open invoice tab ${n}.`),
];

/**
 * Used for the made pictures and for the size that the engine reports, so the two agree.
 */
const STILL = { width: 320, height: 180 };

/** A still tells its time by its colour. */
async function stillAt(t: number): Promise<Buffer> {
  // Red holds the low byte of the time and green the high byte: 400 becomes red 144, green 1. This
  // needs whole seconds below 65536.
  const background = { r: t % 256, g: t >> 8, b: 200 };
  return (await loadSharp())({ create: { ...STILL, channels: 3, background } })
    .png()
    .toBuffer();
}

/**
 * Reverses `stillAt`. It relies on the picture having reached the file without loss, because one
 * changed colour value would give another time.
 */
async function timeOfStill(file: string): Promise<number> {
  const pixels = await (await loadSharp())(await readFile(file))
    .raw()
    .toBuffer();
  // The first pixel's red and green are read as one little-endian number: 144 + 1 * 256 = 400.
  return pixels.readUInt16LE(0);
}

function thumbOf(t: number): Uint8Array {
  // Seeded by the time, so the same moment gives the same thumbnail in every run.
  const random = seededDice(t);
  return Uint8Array.from({ length: THUMB_W * THUMB_H }, () => random.below(256));
}

export function madeEngine(shown: Scene[]) {
  // A test sets `hangsIn` to "reading" or "listening" to make that work stop halfway, and may
  // replace `still` to change or fail the pictures. `isOpen` stands for the recording that the
  // engine holds.
  const state = { isOpen: false, readings: 0, hearings: 0, hangsIn: '', ignoresCancel: false, still: stillAt };
  let hanging = Promise.withResolvers<void>();
  const maybeHang = async (work: string) => {
    if (state.hangsIn !== work) return;
    // A fresh promise for this hang, since one that was settled earlier would let the work through
    // at once.
    hanging = Promise.withResolvers();
    // The changed name tells `cancel` and `goOn` that the work is waiting at this moment. It also
    // makes the hang happen once: the next reading no longer matches "reading".
    state.hangsIn = `${work} now`;
    await hanging.promise;
  };
  const engine: VideoEngine = {
    async analyzeVideo({ onKeyframeSlice, onProgress }) {
      // A recording that was not disposed of makes the next reading fail, so an import that
      // forgets to release the engine shows up here.
      if (state.isOpen) throw new Error('Another recording is being analysed.');
      state.isOpen = true;
      state.readings++;
      // Thirty seconds follow the last change. `TWO_TASKS` ends at 464 and so lasts 494; no scenes
      // at all give 30.
      const duration = (shown.at(-1)?.t ?? 0) + 30;
      await maybeHang('reading');
      onProgress?.({ stage: 'opened', duration });
      // The scene is spread last, so a test can override any of these keyframe values.
      const keyframes = shown.map((scene) => ({ done: scene.t, frac: 0.5, box: null, flat: 0.9, ...scene }));
      const thumbs = shown.map(({ t }) => ({ t, px: thumbOf(t) }));
      // The whole recording arrives as one slice, from 0 to its end.
      onKeyframeSlice?.({ from: 0, to: duration, heldUntil: 0, keyframes, thumbs, stats: {} });
      return { duration, ...STILL };
    },
    async transcribeRanges({ onTranscriptWindow }) {
      state.hearings++;
      await maybeHang('listening');
      // The words take the four seconds before the change: a scene at 20 is spoken from 16 to 20.
      const segments = shown.filter(({ said }) => said).map(({ t, said }) => ({ start: t - 4, end: t, text: said }));
      onTranscriptWindow?.({ id: 0, from: 0, to: 30, segments });
    },
    grabStill: (t) => state.still(t),
    hurryStill() {},
    // Rejects work that hangs now, and does nothing otherwise. With `ignoresCancel` the work keeps
    // hanging until `goOn`.
    cancel: () => void (state.hangsIn.endsWith('now') && !state.ignoresCancel && hanging.reject(cancelledError())),
    dispose() {
      state.isOpen = false;
    },
  };
  function goOn(failure?: Error): void {
    // A failure during the reading closes the recording as well. After a failure while listening
    // it stays open until `dispose`.
    state.isOpen &&= !failure || state.hangsIn !== 'reading now';
    if (failure) hanging.reject(failure);
    else hanging.resolve();
  }
  return { engine, state, goOn };
}

export interface HeldDraft {
  id: string;
  document: StoredManifest;
  /** Each step's instruction, with the time of its picture. */
  steps: [string, number][];
  note?: string;
}

function madeDestination(workingDir: string) {
  const held: HeldDraft[] = [];
  const groups = new Map<string, ProcessOrder>();
  // Tests change these: `refusal` is handed out as it stands, and `room` is how many drafts fit.
  // `isWritten` is true while the work of `asWrite` runs.
  const library = { refusal: null as string | null, room: Number.POSITIVE_INFINITY, isWritten: false };
  function check() {
    if (!library.isWritten) throw new Error('The library could change under this write.');
  }
  let grouped = 0;
  const destination: ImportDestination = {
    refusal: async () => library.refusal,
    async asWrite(work) {
      library.isWritten = true;
      // The flag falls when the promise settles, whether the work succeeded or failed, so a later
      // write outside `asWrite` throws again.
      return work().finally(() => Object.assign(library, { isWritten: false }));
    },
    newWorkingDir: () => mkdtemp(path.join(workingDir, 'draft-')),
    async hold(document) {
      check();
      // With `room` at 1 the first draft is held and the second is refused.
      if (held.length >= library.room) throw new Error('The disk is full.');
      const id = `sop${held.length + 1}`;
      const steps = stepsOf(document).map(
        async (step): Promise<[string, number]> => [
          textOr(step.instruction),
          await timeOfStill(textOr(step.frame_path)),
        ],
      );
      held.push({ id, document, steps: await Promise.all(steps) });
      return { id };
    },
    // An unknown id changes nothing: the note then lands on an object that nobody keeps.
    noteForReview: async (id, { code }) => Object.assign(held.find((draft) => draft.id === id) ?? {}, { note: code }),
    async holdProcess(order) {
      check();
      // A counter and not the size of the map, because a replaced group is deleted and its id must
      // not come back.
      const id = `group${++grouped}`;
      groups.delete(order.replace ?? '');
      groups.set(id, order);
      return { id };
    },
  };
  return { destination, held, groups, library };
}

export interface Asked {
  kind: string;
  text: string;
  pictures: string[];
  signal?: AbortSignal;
}

function madeModel() {
  const asked: Asked[] = [];
  /** Undefined leaves the answer to the rule. */
  const script: { answer(request: Asked): unknown } = { answer: () => undefined };
  async function create(request: MessageRequest, { kind = 'overview', signal }: CallOptions = {}) {
    const prompt = readPrompt({ ...request });
    const blocks = request.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content));
    const pictures = blocks.flatMap((block) => (block.type === 'image' ? block.source.data : []));
    // Tests see the kind without its "video-" prefix, while the rule below is looked up by the
    // full one.
    const one = { kind: kind.replace('video-', ''), text: prompt.text, pictures, signal };
    // Recorded before the script answers, so a request whose answer throws or never comes is still
    // listed.
    asked.push(one);
    const scripted = await script.answer(one);
    // The rule runs even when the script has answered, so the kind needs a rule in either case.
    const ruled = RULES[kind](prompt);
    // Null falls through to the rule just as undefined does, but a scripted empty string is kept
    // as the answer.
    const answer = scripted ?? ('text' in ruled ? ruled.text : '');
    return { content: typeof answer === 'string' ? answer : JSON.stringify(answer), stop_reason: null, usage: {} };
  }
  return { ai: { messages: { create } }, asked, script };
}

function madeReviewer() {
  const reviews = { count: 0, isOpen: false };
  // Matches lower case alone: "Open invoice tab 1." becomes "Open [redacted] tab 1."
  const hide = (text: string) => text.replaceAll('invoice', '[redacted]');
  const reviewer: PrivacyReviewer = {
    warmUp() {
      reviews.isOpen = true;
    },
    async review({ frames, segments, awaitUser }) {
      reviews.count++;
      // The review goes no further until the caller's `awaitUser` resolves. The counts stay the
      // same and subscribers are never called.
      await awaitUser({
        counts: () => ({ frames: frames.length, rev: 1, blurs: 1, matching: 0 }),
        subscribe: () => () => {},
      });
      return {
        segments: segments.map((segment) => ({ ...segment, text: hide(segment.text) })),
        // A covered screen tells a time a thousand seconds later.
        cover: (t) => stillAt(t + 1000),
        redact: hide,
        figures: { redacted: 1, kept: 0 },
      };
    },
    async close() {
      reviews.isOpen = false;
    },
  };
  return { reviewer, reviews };
}

export type ImportRig = Awaited<ReturnType<typeof startImportRig>>;

/** On a made recording, unless there is an engine for a real one. */
export async function startImportRig(shown = TWO_TASKS, language = 'en', realEngine?: VideoEngine) {
  const temp = tempFolder();
  const clock = fakeClock();
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const { engine: played, state: recording, goOn } = madeEngine(shown);
  // With a real engine, `recording` and `goOn` still belong to the made one and have no effect on
  // the import.
  const engine = realEngine ?? played;
  const { destination, ...review } = madeDestination(temp);
  const { ai, ...model } = madeModel();
  const { reviewer, reviews } = madeReviewer();
  // Apart from `clock`, so that `until` can let the pacer's waits pass while the job's own timers
  // stand still until a test moves them.
  const paceClock = fakeClock();
  const pacer = createPacer({ clock: paceClock, log });
  const meta = { author: 'Ada', department: 'Lab', language };
  let told: ImportJobState | undefined;
  const jobs = createImportJobs({
    prepare: async (order) => videoToProcedures(order, { engine, ai, pacer, reviewer, destination, meta, clock, log }),
    makeScratch: () => makeScratch(temp),
    removeScratch,
    cancelEngine: engine.cancel,
    releaseEngine() {
      // Cancelling comes first, so that hanging work ends before the recording is closed.
      engine.cancel();
      engine.dispose();
    },
    send(event, ...[state]) {
      if (event === 'video-import-progress') told = state as ImportJobState;
    },
    clock,
    log,
  });
  // Both at once: what the shutdown may wait for on the fake clock passes only if somebody
  // advances it meanwhile.
  onTestFinished(async () => void (await Promise.all([jobs.shutdown(), clock.advance(10_000)])));

  function job(): ImportJob {
    const status = jobs.status();
    if (status.state === 'idle') throw new Error('No import has started.');
    return status;
  }

  /** Only the pacer's time passes by itself. */
  async function until(holds: (job: ImportJob) => unknown): Promise<ImportJob> {
    // Has no limit of its own: if the condition never holds, the test's timeout ends the wait.
    while (!holds(job())) {
      if (paceClock.pending() > 0) await paceClock.advance(10_000);
      // A real millisecond lets file and picture work finish, which no fake clock can hurry.
      await realPause(1);
    }
    return job();
  }

  return {
    jobs,
    clock,
    paceClock,
    lines,
    recording,
    goOn,
    reviews,
    temp,
    job,
    until,
    ...review,
    ...model,
    async begin(choices?: Partial<GoChoices>, file = '/films/Team_meeting_2024-05-03_10h30.mp4'): Promise<void> {
      const reply = await jobs.start(file);
      if (!reply.ok) throw new Error(reply.error);
      // Without choices the job is started and not told to go. An empty object goes with the
      // defaults.
      if (choices) jobs.go({ hint: '', privacy: 'off', keepFaces: false, ...choices });
    },
    // Resolves for a failed or cancelled import too, so the caller has to look at the state.
    ended: () => until(({ state }) => state !== 'running'),
    /** What the page was told last. */
    told: () => told ?? jobs.status(),
    /** What an import holds on to. */
    leftovers: () => [
      ...readdirSync(temp),
      ...(recording.isOpen ? ['recording'] : []),
      ...(reviews.isOpen ? ['reader'] : []),
    ],
  };
}
