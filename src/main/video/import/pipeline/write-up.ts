// Writes the chosen procedures, two at a time, once it is known that the import can afford them.

import { sum } from '../../../../shared/numbers.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { sideBySide } from '../../../kit/side-by-side.ts';
import { attachSpeech } from '../../signals/transcript.ts';
import { CeilingError } from '../asking/failures.ts';
import { annotate, where } from '../asking/locate.ts';
import { MAX_CALLS_PER_IMPORT, MAX_INPUT_TOKENS_PER_IMPORT } from '../asking/pacer.ts';
import type { ModelCall } from '../asking/request.ts';
import { fitInside, imageTokens, textTokens } from '../asking/tokens.ts';
import type { PlannedProcedure } from '../finding/plan.ts';
import { BATCH_FRAMES } from '../writing/batch.ts';
import { generateSops, plannedCalls } from '../writing/generate.ts';
import { CLARITY_SYSTEM, GEN_SYSTEM } from '../writing/prompts.ts';
import { foldQuietParts, rangeOfSop } from '../writing/quiet-parts.ts';
import type { WritingFrame } from '../writing/steps.ts';
import { cropFaces } from './faces.ts';
import type { FinishedSop, KeptImport } from './kept.ts';
import { MODEL_IMAGE_EDGE, modelImageOf } from './pictures.ts';

/**
 * Narrows the chosen procedures to the frames that may be sent, refuses the work when its
 * estimated calls or input tokens would pass the limits of one import, and then has the rest
 * written as SOPs. The two exported functions run in that order: the list that settleWriting
 * returns is what writeUpRecording takes. Both work on one KeptImport, which carries the
 * recording, the model with its spending so far and the link for progress. Results are stored on
 * it at the very end, so a failure before that leaves its waiting and unwritten lists as they
 * were.
 */
const GENERATION_CONCURRENCY = 2;
/** Tokens of text, beside the system prompts. */
const TEXT = Object.freeze({ perBatch: 700, perLabel: 60, perStep: 70 });

/** After a review only the screens that it showed may be sent; their strips are cut already. */
async function sendable(kept: KeptImport, chosen: PlannedProcedure[]): Promise<PlannedProcedure[]> {
  const { review } = kept;
  if (!review) return cropFaces(kept, chosen);
  const shown = chosen.map((procedure) => ({
    ...procedure,
    frames: procedure.frames.filter((t) => review.frames.has(t)),
  }));
  // Counts distinct times, as two procedures may share a screen: [1, 2] and [2, 3] make 3, not 4.
  const count = new Set(shown.flatMap(({ frames }) => frames)).size;
  kept.log(`[video] writing from ${count} of the ${review.frames.size} reviewed frame(s)`);
  // A procedure that has lost all its screens is dropped, so the list can come back empty.
  return shown.filter(({ frames }) => frames.length > 0);
}

/**
 * The estimate is added to what the import has already spent, so a later try has less room. It
 * throws before any writing request goes out.
 */
function refuseAboveCeiling({ model, recording }: KeptImport, procedures: PlannedProcedure[]): void {
  const perFrame = imageTokens(fitInside(recording, MODEL_IMAGE_EDGE)) + TEXT.perLabel + TEXT.perStep;
  const perBatch = textTokens(GEN_SYSTEM) + TEXT.perBatch;
  const tokensFor = (count: number) =>
    count * perFrame + Math.ceil(count / BATCH_FRAMES) * perBatch + textTokens(CLARITY_SYSTEM);
  const counts = procedures.map(({ frames }) => frames.length);
  const spent = model.spent();
  // 45 frames plan 6 calls: 3 batches, 2 cleanup windows and 1 split question.
  const calls = spent.calls + sum(counts.map(plannedCalls));
  const tokens = spent.inputTokens + sum(counts.map(tokensFor));
  if (calls <= MAX_CALLS_PER_IMPORT && tokens <= MAX_INPUT_TOKENS_PER_IMPORT) return;

  const needs = `This recording needs about ${calls} AI requests and ${Math.round(tokens / 1000)}k input tokens to write up`;
  const may = `one import can use at most ${MAX_CALLS_PER_IMPORT} and ${MAX_INPUT_TOKENS_PER_IMPORT / 1000}k`;
  throw annotate(new CeilingError(`${needs}; ${may}. Trim it or import it in parts.`), 'judging');
}

/**
 * Frames are numbered from 1 within their procedure, and parseBatch matches the model's entries
 * against these numbers. Redaction works on the speech once it is attached to its screen; without
 * a review the speech stays as it is.
 */
function framesOf({ segments, review }: KeptImport, { frames, end }: PlannedProcedure): WritingFrame[] {
  const numbered = frames.map((t, at) => ({ n: at + 1, t }));
  return attachSpeech(numbered, segments, end).map((frame) => ({
    ...frame,
    speech: review?.redact(frame.speech) ?? frame.speech,
  }));
}

async function writeProcedure(kept: KeptImport, procedure: PlannedProcedure): Promise<FinishedSop[]> {
  const { model, link } = kept;
  const { start, title } = procedure;
  const total = procedure.frames.length;
  let calls = 0;
  // Counts replies, not attempts: a call that throws does not reach the progress report. The start
  // tells apart the procedures that are written at the same time.
  const call: ModelCall = async (request) => {
    const reply = await model.call(request);
    link.onProgress({ stage: 'generate', start, calls: ++calls });
    return reply;
  };

  link.onProgress({ stage: 'generate', start, frames: total });
  const written = await generateSops({
    task: title,
    frames: framesOf(kept, procedure),
    split: !procedure.gap,
    call,
    onReject: model.onReject,
    jpegOf: ({ t }) => modelImageOf(kept, t),
    onBatch: (done) => link.onProgress({ stage: 'generate', start, done, total }),
  }).catch(where('writing', procedure));

  // Folding comes before the count, so the reported steps are those that remain. A procedure can
  // give several parts, and each takes its start from its own steps.
  const parts = foldQuietParts(written, kept.recording.actions);
  link.onProgress({ stage: 'steps', start, add: sum(parts.map(({ steps }) => steps.length)) });
  return parts.map((part) => ({ ...part, start: rangeOfSop(part).start }));
}

/** Settles once what is written, however many tries that takes. */
export async function settleWriting(kept: KeptImport, chosen: PlannedProcedure[]): Promise<PlannedProcedure[]> {
  // Filtering comes first, so that the estimate covers just the frames that will be sent.
  const procedures = await sendable(kept, chosen);
  refuseAboveCeiling(kept, procedures);
  return procedures;
}

/** All or nothing. What the model has answered for a try that failed is not asked for again. */
export async function writeUpRecording(kept: KeptImport, procedures: PlannedProcedure[]): Promise<void> {
  if (procedures.length === 0) return;
  const plans = procedures.map(({ start, end, title, frames: { length } }) => ({
    start,
    end,
    title,
    frames: length,
    calls: plannedCalls(length),
  }));
  kept.link.onProgress({ stage: 'plan', procedures: plans });

  const written = await sideBySide(procedures, GENERATION_CONCURRENCY, (procedure) => writeProcedure(kept, procedure));
  // A cancellation during the long wait is caught here, before anything is stored.
  stopIfCancelled(kept.link.signal);
  kept.waiting = written.flat().sort((a, b) => a.start - b.start);
  kept.unwritten = [];
}
