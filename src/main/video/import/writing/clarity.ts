// The steps were written a batch at a time; now they are read once more, as text. A short list is read whole, a long
// one in overlapping windows. Without a usable answer the steps stand as drafted, with a notice for the reviewer.

import { VIDEO_MARKS, type VideoPromptKind } from '../../../../shared/prompt-kinds.ts';
import type { ReviewNotice } from '../../../../shared/video-import.ts';
import { askUntilUsable, nullIfUnusable, reworded, textBlock, type VideoAsker } from '../asking/request.ts';
import { CLARITY_SYSTEM, CLEANUP_SYSTEM, SPLIT_STEPS_SYSTEM } from './prompts.ts';
import {
  CLARITY_WINDOW,
  clarityWindows,
  dropLimit,
  joinWindows,
  parseClarity,
  parseCleanup,
  parseSplitBlocks,
  SPLIT_MAX_PARTS,
  type StepRange,
  sizeOf,
} from './proposals.ts';
import {
  type DraftStep,
  frameClock,
  REVIEW_CLEANUP,
  REVIEW_SPLIT,
  taskLine,
  untitled,
  type WrittenSop,
} from './steps.ts';

/**
 * Rereads the drafted steps as text to remove noise, merge split typing and, where allowed, divide
 * them into several SOPs. Up to 30 steps go out in one question that does all of this; a longer
 * list is first cleaned window by window, and then a separate question splits the cleaned steps.
 * Each question passes through ask, whose parser gives either a value or the reason for refusing
 * the reply, and that reason goes into the next try. When a question finds no usable answer, its
 * caller falls back to the steps it had and attaches a notice.
 */
const MAX_NARRATION = 160;

export interface Rereading extends VideoAsker {
  task: string;
  /** Whether the steps may become several SOPs. */
  split: boolean;
}

export interface ClarityResult {
  /**
   * Holds at least one part on every path, including the fallbacks.
   */
  parts: WrittenSop[];
  review?: ReviewNotice;
}

interface Question<T> {
  name: string;
  prompt: VideoPromptKind;
  system: string;
  maxTokens?: number;
  lines: string[];
  /**
   * A returned string means a refusal and is its reason, so a usable answer must be an object.
   */
  parse(reply: string): T | string;
  /** Restated when the model is asked again. */
  rules: string;
}

/** Null when three replies could not be used. */
function ask<T extends object>({ task, call, onReject }: Rereading, question: Question<T>): Promise<T | null> {
  const { name, prompt, system, maxTokens = 8192, lines, rules } = question;
  const content = [textBlock([taskLine(task), ...lines].join('\n'))];
  // Written by parse and read by withNote: a reply has to be refused before the request is
  // reworded, so the note names the latest fault.
  let fault = '';

  function parse(reply: string): T | null {
    const value = question.parse(reply);
    if (typeof value !== 'string') return value;
    fault = value;
    onReject(name, fault);
    return null;
  }

  // After a reply that drops 12 of 30 steps, the model reads "could not be used: dropped 12 of 30"
  // and then the rules.
  const withNote = (text: string) => `${text}\n\nYour previous answer could not be used: ${fault}. ${rules}`;
  return askUntilUsable(call, { kind: 'clarity', prompt, system, content, maxTokens }, parse, {
    what: name,
    revise: (request) => reworded(request, withNote),
  }).catch(nullIfUnusable);
}

/**
 * Steps keep their numbers in the whole list, so a window from 27 begins with "27."; the parsers
 * expect these numbers back. Time and narration come from the first frame of a step, so a step
 * must have one.
 */
function stepLines(steps: DraftStep[], { first, last }: StepRange): string[] {
  return steps.slice(first - 1, last).map(({ frames: [{ t, speech }], instruction, notes }, at) => {
    const note = notes && `${VIDEO_MARKS.stepNote}${notes})`;
    const narration = speech && `${VIDEO_MARKS.stepNarration}"${speech.slice(0, MAX_NARRATION)}"`;
    return `${first + at}. [${frameClock(t)}] ${instruction}${note}${narration}`;
  });
}

/**
 * Uses the same dropLimit as the check on the reply, so the limit told is the limit applied: 9 for
 * 30 steps.
 */
const cleanupRules = (count: number) =>
  `Answer again, keeping to the rules: remove only steps that are not part of the procedure, merge only neighbouring steps that are one typing action, keep every other step as written and in order, and remove at most ${dropLimit(count)}.`;

async function clarityShort(steps: DraftStep[], rereading: Rereading): Promise<ClarityResult> {
  const parts = await ask(rereading, {
    name: 'clarity',
    prompt: 'video-clarity',
    system: CLARITY_SYSTEM,
    lines: ['Draft steps:', ...stepLines(steps, { first: 1, last: steps.length })],
    parse: (reply) => parseClarity(reply, steps),
    rules: cleanupRules(steps.length),
  });
  if (!parts) return { parts: [untitled(steps)], review: REVIEW_CLEANUP };
  // If splitting is not allowed, the parts are joined again in order. Their titles are given up,
  // since each described only its own part.
  return { parts: rereading.split || parts.length === 1 ? parts : [untitled(parts.flatMap((part) => part.steps))] };
}

/**
 * With 70 steps the windows are 1–30 (START), 27–56 (middle) and 53–70 (END).
 */
function placeOf({ first, last }: StepRange, count: number): string {
  if (first === 1) return 'START';
  return last === count ? 'END' : 'middle';
}

async function cleanInWindows(steps: DraftStep[], rereading: Rereading): Promise<DraftStep[] | null> {
  const answers = [];
  for (const window of clarityWindows(steps.length)) {
    const { first, last, coreEnd } = window;
    const heading = `Steps ${first}–${last} of ${steps.length} (the ${placeOf(window, steps.length)} of the procedure):`;
    const cleaned = await ask(rereading, {
      name: `cleanup window ${first}-${last}`,
      prompt: 'video-cleanup',
      system: CLEANUP_SYSTEM,
      lines: [heading, ...stepLines(steps, window)],
      parse: (reply) => parseCleanup(reply, steps, window),
      rules: cleanupRules(sizeOf(window)),
    });
    // One window without an answer gives up the whole cleanup, and the windows after it are not
    // asked.
    if (!cleaned) return null;
    answers.push({ coreEnd, cleaned });
  }
  return joinWindows(steps, answers);
}

/**
 * Only the instructions are sent, renumbered from 1 after the cleanup. Both ends of a block are
 * included: 5 to 9 becomes slice(4, 9).
 */
async function splitIntoTasks(steps: DraftStep[], rereading: Rereading): Promise<WrittenSop[] | null> {
  const blocks = await ask(rereading, {
    name: 'split judgment',
    prompt: 'video-tasks',
    system: SPLIT_STEPS_SYSTEM,
    maxTokens: 4096,
    lines: ['Steps:', ...steps.map(({ instruction }, at) => `${at + 1}. ${instruction}`)],
    parse: (reply) => parseSplitBlocks(reply, steps.length),
    rules: `Answer again with at most ${SPLIT_MAX_PARTS} procedures, in order: the first starts at step 1, the last ends at step ${steps.length}, and each starts at the step after the one before it ends.`,
  });
  return blocks?.map(({ first, last, ...head }) => ({ ...head, steps: steps.slice(first - 1, last) })) ?? null;
}

async function clarityLong(drafts: DraftStep[], rereading: Rereading): Promise<ClarityResult> {
  const cleaned = await cleanInWindows(drafts, rereading);
  const steps = cleaned ?? drafts;
  const review = cleaned ? undefined : REVIEW_CLEANUP;
  const parts = rereading.split ? await splitIntoTasks(steps, rereading) : [untitled(steps)];
  // A failed cleanup does not prevent the split, which then works on the drafts. If both fail, the
  // cleanup notice is the one kept.
  return parts ? { parts, review } : { parts: [untitled(steps)], review: review ?? REVIEW_SPLIT };
}

export async function clarityPass(steps: DraftStep[], rereading: Rereading): Promise<ClarityResult> {
  // One step leaves nothing to merge or split, so no request is made.
  if (steps.length < 2) return { parts: [untitled(steps)] };
  return (steps.length > CLARITY_WINDOW ? clarityLong : clarityShort)(steps, rereading);
}

/** Should every screen become a step. */
export const clarityCalls = (count: number): number => (count > CLARITY_WINDOW ? clarityWindows(count).length + 1 : 1);
