// Writes the SOPs of one procedure: steps from its screens, a second reading, then a title for each part.

import { parseJsonObject } from '../asking/json-reply.ts';
import { askUntilUsable, nullIfUnusable, textBlock, type VideoAiRequest, type VideoAsker } from '../asking/request.ts';
import { BATCH_FRAMES, buildBatchRequest, foldBatch, parseBatch, type ShownFrame } from './batch.ts';
import { clarityCalls, clarityPass, type Rereading } from './clarity.ts';
import { FINISH_SYSTEM } from './prompts.ts';
import { type DraftStep, type Head, REVIEW_CLEANUP, readHead, type WritingFrame, type WrittenSop } from './steps.ts';
import { foldOneActionSplits } from './typing.ts';

/**
 * Turns the frames of one procedure into finished SOPs. The frames go to the model in batches of
 * 20, one after another, because each request quotes the last steps written before it; the
 * collected steps are then reread, which may divide them, and each part gets a title. An unusable
 * batch reply fails the whole procedure, while the later stages fall back to what is already
 * written and mark the SOP with a notice.
 */
export interface Writing extends Rereading {
  frames: WritingFrame[];
  /** The picture as the model gets it. It is held only while its batch is being written. */
  jpegOf(frame: WritingFrame): Promise<string>;
  onBatch(done: number): void;
}

/** Titles and asking again are not counted. */
export const plannedCalls = (frames: number): number => Math.ceil(frames / BATCH_FRAMES) + clarityCalls(frames);

/**
 * The pictures go into copies of the frames, while parseBatch gets the originals. The entries
 * therefore point to the very objects in writing.frames, which the set in writeSteps relies on,
 * and the steps do not keep the pictures in memory.
 */
async function askForBatch(batch: WritingFrame[], prior: DraftStep[], { task, call, jpegOf }: Writing) {
  const shown: ShownFrame[] = [];
  for (const frame of batch) shown.push({ ...frame, jpeg: await jpegOf(frame) });
  const request = buildBatchRequest(task, shown, prior);
  return askUntilUsable(call, request, (reply) => parseBatch(reply, batch), { what: 'step-writing reply' });
}

async function writeSteps(writing: Writing) {
  const steps: DraftStep[] = [];
  const answered = new Set<WritingFrame>();
  for (let from = 0; from < writing.frames.length; from += BATCH_FRAMES) {
    const batch = writing.frames.slice(from, from + BATCH_FRAMES);
    const entries = await askForBatch(batch, steps, writing);
    foldBatch(steps, entries);
    // A skipped entry counts as an answer too; only a frame that no entry names leaves the result
    // incomplete.
    for (const { frame } of entries) answered.add(frame);
    // 45 frames report 20, 40 and 45.
    writing.onBatch(from + batch.length);
  }
  // Typing is folded over the full list, so that the steps on both sides of a batch seam are seen
  // together.
  return { steps: foldOneActionSplits(steps), isWhole: answered.size === writing.frames.length };
}

function finishSop(steps: DraftStep[], { call, onReject }: VideoAsker): Promise<Head | null> {
  const lines = steps.map(({ instruction, notes }, at) => `${at + 1}. ${instruction}${notes && ` (${notes})`}`);
  const content = [textBlock(['Steps:', ...lines].join('\n'))];
  const request: VideoAiRequest = {
    kind: 'title',
    prompt: 'video-head',
    system: FINISH_SYSTEM,
    content,
    maxTokens: 1024,
  };

  // Only the title is required; a reply without purpose or overview is accepted.
  function parse(reply: string): Head | null {
    const head = readHead(parseJsonObject(reply));
    if (!head.title) onReject('title', 'no title in the reply');
    return head.title ? head : null;
  }
  return askUntilUsable(call, request, parse, { what: 'title reply' }).catch(nullIfUnusable);
}

/** None when the model found nothing done on any screen. */
export async function generateSops(writing: Writing): Promise<WrittenSop[]> {
  const { steps, isWhole } = await writeSteps(writing);
  if (steps.length === 0) return [];
  const reread = await clarityPass(steps, writing);
  // The notice of the rereading goes first; unanswered frames add theirs when there is none.
  let { review = isWhole ? undefined : REVIEW_CLEANUP } = reread;
  const sops: WrittenSop[] = [];
  for (const part of reread.parts) {
    // A part that already has title, purpose and overview saves a request.
    const head = part.title && part.purpose && part.overview ? part : await finishSop(part.steps, writing);
    if (!head) review ??= REVIEW_CLEANUP;
    // Without a head the part keeps its own title, or else takes the name of the task.
    const texts = head ?? { title: part.title || writing.task, purpose: '', overview: '' };
    sops.push({
      ...texts,
      tags: head?.tags.length ? head.tags : part.tags,
      steps: part.steps,
      ...(review && { review }),
    });
  }
  return sops;
}
