// Makes the document of a new SOP from screenshots: with the model's words, or with the user's own notes. It also has
// the pictures of an SOP described anew.

import path from 'node:path';
import type { Size } from '../../desktop/desktop.ts';
import type { Clock } from '../../shared/clock.ts';
import { codedError } from '../../shared/errors.ts';
import { BLANK_TITLE, type Manifest, type Step } from '../../shared/manifest.ts';
import { unlessCancelled } from '../kit/cancelled.ts';
import type { LogLine } from '../kit/log-file.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import { pictureSentence } from '../pictures/pixels.ts';
import { isWritten, type KnownFacts, type ToldStep, withKnownFacts } from '../shell/ai/model-sop.ts';
import { persistOriginalFrame, type SavedFrame, sessionFolderName } from './frame-files.ts';
import { modelCopyOf } from './model-copy.ts';
import { frameLabel } from './prompts/instructions.ts';
import { buildVisionSystemPrompt } from './prompts/system-prompt.ts';
import { numberRemarks } from './remarks.ts';
import { manualCrop, stepCrop } from './step-crop.ts';
import { frameHasCaptureMetadata, type SubmitFrame } from './submit-frames.ts';
import { detailsFor, type Shown, UNWRITTEN, type Writer, writeUp } from './write-up.ts';

/**
 * Each frame in work holds its picture and the copies made from it, so this number also bounds the
 * memory in use.
 */
const FRAMES_AT_ONCE = 4;

/** An SOP that has no id and no package yet. Its pictures lie in a working folder, named by absolute paths. */
export type DraftDocument = Partial<Omit<Manifest, 'id'>> & { steps: Step[] };

/**
 * Both kinds take a step number, so picture files can skip one: frame, note, frame gives files
 * numbered 1 and 3.
 */
export type ManualItem = { type: 'frame'; frame: SubmitFrame } | { type: 'note'; text: string };

/**
 * `createdAt` is left out because `processSession` reads it from the clock itself.
 */
interface Session extends Omit<KnownFacts, 'createdAt'> {
  /** The working folder. After a failure it is the caller's to remove. */
  outputDir: string;
  signal?: AbortSignal;
}

export interface VisionDeps {
  client: Writer['client'];
  pictures: Pick<Pictures, 'sanitizeImage'>;
  /** The user's choices at the moment of the build. */
  voice(): { language: string; generateHints: boolean };
  screenSize(): Size;
  clock: Clock;
  log: LogLine;
}

export type VisionProcessor = ReturnType<typeof createVisionProcessor>;

/**
 * `number` counts from 1, unlike a place in `frames`.
 */
const shownAs = (frame: SubmitFrame, number: number, jpeg: Buffer): Shown => ({
  jpeg,
  label: frameLabel(frame, number),
  typed: frame.annotation ?? '',
});

/**
 * Both model paths make each frame safe, cut the model's copy and hand the results to `writeUp`;
 * only `processSession` also saves files and builds a document. `assembleManualSession` saves
 * files but never asks the model. The user's choices are read through `voice` during each call, so
 * a changed setting counts from the next build on without a new processor.
 */
export function createVisionProcessor({ client, pictures, voice, screenSize, clock, log }: VisionDeps) {
  // Gives the bytes that all later work uses. A failure that `pictureSentence` can explain becomes
  // an EPICTURE error naming the picture, or its number if it has no name; any other error passes
  // through unchanged.
  async function safeFrame(frame: SubmitFrame, number: number): Promise<Uint8Array> {
    if (frame.trusted_capture) return frame.png_bytes;
    return pictures.sanitizeImage(frame.png_bytes).catch((error) => {
      const sentence = pictureSentence(frame.name ? `“${frame.name}”` : `Picture ${number}`, error);
      throw sentence ? codedError('EPICTURE', sentence, error) : error;
    });
  }

  // Only works out names; the folder comes into being when the first picture is written. The name
  // is exact to the second, so call this once for each build and use both results together.
  function placesFor({ outputDir }: Session) {
    const name = sessionFolderName(new Date(clock.now()));
    return { folder: path.join(outputDir, 'frames', name), frames_dir: `dev-library/frames/${name}` };
  }

  /** For each frame, in order: its files for the SOP, and what the model sees of it. */
  function prepare(frames: SubmitFrame[], folder: string, signal: AbortSignal | undefined) {
    // The results must stay in the order of `frames`, because `processSession` looks up a step's
    // file by the frame's place.
    return sideBySide([...frames.entries()], FRAMES_AT_ONCE, async ([at, frame]): Promise<[SavedFrame, Shown]> => {
      const bytes = await unlessCancelled(signal, safeFrame(frame, at + 1));
      // Both have ended before a failure lets the caller remove the folder.
      const work = [persistOriginalFrame(folder, at + 1, bytes), modelCopyOf(bytes, frame)] as const;
      // `allSettled` never rejects, so it only waits for both. `Promise.all` on the same promises
      // then gives the two results or throws the failure.
      const [file, jpeg] = await Promise.allSettled(work).then(() => Promise.all(work));
      return [file, shownAs(frame, at + 1, jpeg)];
    });
  }

  // The prompt is settled for the whole session: one frame with metadata or a remark is enough to
  // set its flag, while a remark of blanks does not count. `describeWhole` passes no frames, so
  // both flags are false there.
  function writerFor(frames: SubmitFrame[], kind: Writer['kind'], signal: AbortSignal | undefined): Writer {
    const hasCaptureMetadata = frames.some(frameHasCaptureMetadata);
    const hasRemarks = frames.some(({ annotation }) => annotation?.trim());
    const hasSteps = kind === 'reprocess';
    const system = buildVisionSystemPrompt({ hasCaptureMetadata, hasRemarks, hasSteps, ...voice() });
    return { client, system, kind, log, signal };
  }

  /** `stepFrameIdx` gives each step's place in `frames`, or null for one that the model wrote beyond them. */
  async function processSession(session: Session & { frames: SubmitFrame[] }) {
    const { author, department, assumed, frames, signal } = session;
    const { language } = voice();
    const writer = writerFor(frames, 'screenshots', signal);
    const { folder, frames_dir } = placesFor(session);
    log(`processSession: called with ${frames.length} frame(s), screenSize=${JSON.stringify(screenSize())}`);

    // This must come before `prepare`, which takes labels and typed words from `told`.
    // `withRemarks` belongs to the same numbering and must be applied to the steps written from
    // it.
    const { told, withRemarks } = numberRemarks(frames);
    const prepared = await prepare(told, folder, signal);
    const written = await writeUp(
      writer,
      prepared.map(([, shown]) => shown),
    );
    const { title, overview, category, subcategory, tags, warnings = [] } = written.details;

    // Follows the order of the steps and holds only those with a picture.
    const original_frames: SavedFrame[] = [];
    const steps = withRemarks(written.steps).map(({ frame, proposedCrop, instruction, notes, image_caption }, at) => {
      // A step without a frame looks up place -1, which no array has, so `file` is undefined and
      // the step gets no picture.
      const [file] = prepared[frame ?? -1] ?? [];
      // The file was numbered by its frame, and the step may stand elsewhere. If a step without a
      // picture comes between two frames, the second frame's file keeps its 2 in the name but
      // belongs to step 3.
      if (file) original_frames.push({ ...file, step_number: at + 1 });
      return {
        step_number: at + 1,
        instruction,
        notes,
        image_caption,
        crop_hint: stepCrop(frames[frame ?? -1], proposedCrop, screenSize()),
        has_screenshot: file !== undefined,
        ...(file && { frame_path: file.original_path }),
      };
    });
    log(
      `processSession: ${frames.length} frame(s) → ${steps.length} step(s), ${steps.filter(isWritten).length} written`,
    );

    // The clock is read again after the model has answered, so this can be later than the time in
    // the folder's name.
    const createdAt = new Date(clock.now()).toISOString();
    const document: DraftDocument = {
      ...withKnownFacts({ title, overview, tags, warnings }, { author, department, assumed, createdAt }),
      category: category || 'General',
      subcategory: subcategory ?? '',
      steps,
      original_frames,
      frames_dir,
      authoring_language: language,
      ...(written.analysis && { provenance: { procedure_analysis: written.analysis } }),
    };
    return { document, stepFrameIdx: written.steps.map(({ frame }) => frame) };
  }

  /** New words for the pictures of an SOP, one step for each. */
  async function describePictures(frames: SubmitFrame[], signal?: AbortSignal) {
    // Nothing is saved here, since the pictures already belong to an SOP. The copy for the model
    // is made only once the frame's bytes are safe.
    const shown = await sideBySide([...frames.entries()], FRAMES_AT_ONCE, async ([at, frame]): Promise<Shown> => {
      const bytes = await unlessCancelled(signal, safeFrame(frame, at + 1));
      return shownAs(frame, at + 1, await modelCopyOf(bytes, frame));
    });
    return writeUp(writerFor(frames, 'reprocess', signal), shown);
  }

  /** The title and what else an SOP says beside its steps, where these were not written together. */
  const describeWhole = (steps: readonly ToldStep[], title: string, signal?: AbortSignal) =>
    detailsFor(writerFor([], 'screenshots', signal), steps, title);

  // Takes the items one after another in the user's order. A failure or a cancelled frame ends the
  // build and leaves the files written so far in the folder.
  async function assembleManualSession(session: Session & { items: ManualItem[] }): Promise<DraftDocument> {
    const { author, department, items, signal } = session;
    const { folder, frames_dir } = placesFor(session);
    const steps: Step[] = [];
    const original_frames: SavedFrame[] = [];
    for (const [at, item] of items.entries()) {
      // `UNWRITTEN` comes before the fields that each branch adds, so theirs win.
      const step = { step_number: at + 1, ...UNWRITTEN };
      if (item.type === 'note') {
        steps.push({ ...step, instruction: item.text, crop_hint: null, has_screenshot: false });
        continue;
      }
      // The argument is awaited first, so a cancelled or unreadable frame fails before its file is
      // written.
      const file = await persistOriginalFrame(
        folder,
        at + 1,
        await unlessCancelled(signal, safeFrame(item.frame, at + 1)),
      );
      const picture = { crop_hint: manualCrop(item.frame, screenSize()), frame_path: file.original_path };
      steps.push({ ...step, instruction: item.frame.annotation ?? '', has_screenshot: true, ...picture });
      // No new number is needed as in `processSession`: the file was saved under its step's own
      // number.
      original_frames.push(file);
    }
    log(`assembleManualSession: built ${steps.length} step(s), ${original_frames.length} frame(s)`);
    // No title is drawn from the notes here; the document starts with the blank one.
    const blank = { title: BLANK_TITLE, overview: '', warnings: [], tags: [], category: 'General', subcategory: '' };
    return { ...blank, author, department, steps, original_frames, frames_dir, authoring_language: voice().language };
  }

  return { processSession, describePictures, describeWhole, assembleManualSession };
}
