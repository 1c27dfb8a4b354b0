// The request that turns some screens into steps, and folding its reply into the steps written so far.

import { NOTHING_SAID, VIDEO_MARKS } from '../../../../shared/prompt-kinds.ts';
import type { ContentBlock } from '../../../shell/ai/ai-messages.ts';
import { type ReadStep, readModelSop } from '../../../shell/ai/model-sop.ts';
import { parseJsonReply } from '../asking/json-reply.ts';
import { cleanLine, textBlock, type VideoAiRequest } from '../asking/request.ts';
import { GEN_SYSTEM } from './prompts.ts';
import { type DraftStep, frameClock, MAX_INSTRUCTION, MAX_NOTE, taskLine, type WritingFrame } from './steps.ts';

export const BATCH_FRAMES = 20;
const PRIOR_STEPS = 4;
const REPEAT_SIMILARITY = 0.75;

export interface ShownFrame extends WritingFrame {
  /** As base64. */
  jpeg: string;
}

function instructionFor(task: string, batch: WritingFrame[], prior: DraftStep[]): string {
  const first = batch[0]?.n;
  const lastSteps = prior.slice(-PRIOR_STEPS).map(({ instruction }) => `- ${instruction}\n`);
  return [
    lastSteps.length > 0 ? `${VIDEO_MARKS.lastSteps}\n${lastSteps.join('')}\n` : '',
    `${taskLine(task)} Write one entry for each of frames ${first}–${batch.at(-1)?.n}.`,
    first === 1
      ? ''
      : ` The frame before frame ${first} is not shown: the steps written so far say what was already done; for frame ${first}, write the action whose result it shows.`,
  ].join('');
}

const blocksOf = ({ n, t, speech, jpeg }: ShownFrame): ContentBlock[] => [
  textBlock(
    `${VIDEO_MARKS.frame}${n} at ${frameClock(t)}${VIDEO_MARKS.narration}${speech ? `"${speech}"` : '(nothing said)'}`,
  ),
  { type: 'image', source: { type: 'base64', media_type: 'image/jpeg', data: jpeg } },
];

export const buildBatchRequest = (task: string, batch: ShownFrame[], prior: DraftStep[]): VideoAiRequest => ({
  kind: 'gen',
  prompt: 'video-frames',
  system: GEN_SYSTEM,
  content: [textBlock(instructionFor(task, batch, prior)), ...batch.flatMap(blocksOf)],
  maxTokens: 8192,
});

export interface BatchEntry extends ReadStep {
  frame: WritingFrame;
}

/**
 * Where the model's numbers are not those of the frames, it has counted the batch from 1, or its entries come in the
 * order of the frames. One that names no frame of the batch belongs to the frame before it. Null when none names any, though
 * there are some.
 */
export function parseBatch(reply: string, batch: WritingFrame[]): BatchEntry[] | null {
  const { steps } = readModelSop(parseJsonReply(reply));
  if (!steps || steps.length === 0) return steps && [];
  const places = (first: number) => steps.map(({ number }) => batch[(number ?? Number.NaN) - first]);
  const [named, counted] = [places(batch[0]?.n ?? 1), places(1)];
  const inOrder = steps.length === batch.length ? batch : named;
  const frames = [named, counted].find((found) => found.every(Boolean)) ?? inOrder;
  let frame = frames.find(Boolean);
  if (!frame) return null;
  const entries: BatchEntry[] = [];
  for (const [at, step] of steps.entries()) {
    frame = frames[at] ?? frame;
    entries.push({ ...step, frame });
  }
  return entries.sort((a, b) => a.frame.n - b.frame.n);
}

function wordsOf(text: string): Set<string> {
  const words = text.toLowerCase().split(/\s+/);
  return new Set(words.flatMap((word) => /[\p{L}\p{N}](?:.*[\p{L}\p{N}])?/u.exec(word)?.[0] ?? []));
}

export function similarity(a: string, b: string): number {
  const [these, those] = [wordsOf(a), wordsOf(b)];
  return these.intersection(those).size / Math.max(1, these.union(those).size);
}

/** The model does not see the screen before a batch, and may begin by telling its step again. */
export function foldBatch(steps: DraftStep[], entries: BatchEntry[]): void {
  const beforeSeam = steps.at(-1);
  for (const { frame, isSkipped, ...entry } of entries) {
    const instruction = cleanLine(entry.instruction, MAX_INSTRUCTION);
    if (isSkipped || !instruction) continue;
    const last = steps.at(-1);
    const mayRepeat =
      last !== undefined && instruction !== NOTHING_SAID && (last === beforeSeam || last.frames.includes(frame));
    if (!mayRepeat || similarity(instruction, last.instruction) < REPEAT_SIMILARITY) {
      steps.push({ frames: [frame], instruction, notes: cleanLine(entry.notes, MAX_NOTE) });
    } else if (!last.frames.includes(frame)) last.frames.push(frame);
  }
}
