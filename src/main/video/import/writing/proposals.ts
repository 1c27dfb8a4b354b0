// The model proposes to remove, merge and split steps; these readers decide. A reply that breaks a rule gives the
// reason as a text, which is told to the model when it is asked again.

import { fieldsOf, listOf } from '../../../../shared/plain.ts';
import { parseJsonObject } from '../asking/json-reply.ts';
import { cleanLine, numberIn } from '../asking/request.ts';
import { type DraftStep, type Head, MAX_INSTRUCTION, MAX_NOTE, notesOf, readHead, type WrittenSop } from './steps.ts';
import { isOneTypingAction } from './typing.ts';

/**
 * Checks the model's replies to the rereading questions against the draft steps and builds the
 * resulting steps from them. Each parser returns a value or a short reason as a string, and
 * callers tell the two apart by type. A stepTaker follows one reply from its first entry to its
 * last, so its state must not be shared between replies. For long lists, clarityWindows lays out
 * overlapping stretches, parseCleanup reads the answer for each, and joinWindows puts them
 * together in the same order.
 */
export const CLARITY_WINDOW = 30;
export const SPLIT_MAX_PARTS = 6;
/**
 * With 45 steps the windows are 1–30 and 27–45: both show 27 to 30, so the first window can see a
 * merge that runs past its core.
 */
const CLARITY_OVERLAP = 4;
const CLARITY_MAX_DROP = 0.3;
const CLARITY_MAX_PARTS = 4;
/**
 * Steps that may lie between two merged ones: [3, 6] passes, [3, 7] is refused.
 */
const CLARITY_MAX_GAP = 2;
const SPLIT_MIN_PART_STEPS = 3;

/** Step numbers count from 1; both ends belong to it. */
export interface StepRange {
  first: number;
  last: number;
}

export interface CleanupWindow extends StepRange {
  /** The last step whose fate this window decides. */
  coreEnd: number;
}

export interface CleanedStep {
  step: DraftStep;
  /** The numbers of the draft steps that it stands for, ascending. */
  from: number[];
}

export type SplitBlock = Head & StepRange;

export const sizeOf = ({ first, last }: StepRange): number => last - first + 1;
/**
 * Rounded down but at least 1: 9 of 30 steps, and 1 of 2.
 */
export const dropLimit = (count: number): number => Math.max(1, Math.floor(count * CLARITY_MAX_DROP));

const asDrafted = (drafts: DraftStep[], numbers: number[]): CleanedStep[] =>
  numbers.flatMap((n) => drafts.slice(n - 1, n).map((step) => ({ step, from: [n] })));

/** Takes the steps of one reply, maybe in several lists, in order and each at most once. */
function stepTaker(drafts: DraftStep[], range: StepRange) {
  // Kept across calls of take, so two procedures of one reply cannot claim the same step.
  let lastTaken = range.first - 1;
  // Counts draft steps, not results: a merge of three counts 3 and is no drop.
  let taken = 0;

  function claim(from: number[]): string | null {
    for (const [at, n] of from.entries()) {
      if (!Number.isInteger(n) || n < range.first || n > range.last) return 'unknown step';
      if (n <= lastTaken) return 'reordered or reused';
      // Checked within one entry only; a gap between entries means removed steps, which
      // tooManyDropped counts.
      if (at > 0 && n - lastTaken - 1 > CLARITY_MAX_GAP) return 'merge of non-neighbours';
      lastTaken = n;
      taken++;
    }
    return null;
  }

  function takeOne(entry: unknown): CleanedStep[] | string {
    const given = fieldsOf(entry);
    const from = listOf(given.from).map(numberIn);
    const instruction = cleanLine(given.instruction, MAX_INSTRUCTION);
    if (from.length === 0 || !instruction) return 'step without source or text';
    const fault = claim(from);
    if (fault) return fault;

    const undone = asDrafted(drafts, from);
    const sources = undone.map(({ step }) => step);
    const finished = sources.at(-1);
    // A merge that is not one typing action does not refuse the reply; its sources come back as
    // separate drafts.
    if (!finished || (sources.length > 1 && !isOneTypingAction(sources))) return undone;
    // The frames of the last source lead, as it shows the finished value: merging 3, 4 and 5 gives
    // the frames of 5, then those of 3 and 4.
    const frames: DraftStep['frames'] = [...finished.frames, ...sources.slice(0, -1).flatMap((step) => step.frames)];
    const notes = cleanLine(given.notes, MAX_NOTE) || notesOf(sources);
    return [{ step: { frames, instruction, notes }, from }];
  }

  return {
    take(entries: unknown[]): CleanedStep[] | string {
      const cleaned: CleanedStep[] = [];
      for (const entry of entries) {
        const steps = takeOne(entry);
        if (typeof steps === 'string') return steps;
        cleaned.push(...steps);
      }
      return cleaned;
    },
    tooManyDropped(): string | null {
      const count = sizeOf(range);
      return count - taken > dropLimit(count) ? `dropped ${count - taken} of ${count}` : null;
    },
  };
}

export function parseClarity(reply: string, drafts: DraftStep[]): WrittenSop[] | string {
  const procedures = parseJsonObject(reply)?.procedures;
  if (!Array.isArray(procedures)) return 'unreadable';
  if (procedures.length === 0 || procedures.length > CLARITY_MAX_PARTS) return 'parts';
  const taker = stepTaker(drafts, { first: 1, last: drafts.length });
  const parts: WrittenSop[] = [];
  for (const procedure of procedures) {
    const entries = listOf(fieldsOf(procedure).steps);
    const cleaned = entries.length > 0 ? taker.take(entries) : 'empty part';
    if (typeof cleaned === 'string') return cleaned;
    parts.push({ ...readHead(procedure), steps: cleaned.map(({ step }) => step) });
  }
  // The drops can be judged only now, when every part has claimed its steps.
  return taker.tooManyDropped() ?? parts;
}

export function parseCleanup(reply: string, drafts: DraftStep[], window: StepRange): CleanedStep[] | string {
  const entries = listOf(parseJsonObject(reply)?.steps);
  if (entries.length === 0) return 'unreadable';
  const taker = stepTaker(drafts, window);
  const cleaned = taker.take(entries);
  return typeof cleaned === 'string' ? cleaned : (taker.tooManyDropped() ?? cleaned);
}

export function clarityWindows(count: number, first = 1): CleanupWindow[] {
  const last = Math.min(count, first + CLARITY_WINDOW - 1);
  if (last === count) return [{ first, last, coreEnd: count }];
  // The last 4 steps of the window are left to the next one, which starts right after the core.
  const coreEnd = last - CLARITY_OVERLAP;
  return [{ first, last, coreEnd }, ...clarityWindows(count, coreEnd + 1)];
}

/** A merge that reaches back into steps that an earlier window has decided is undone. */
export function joinWindows(drafts: DraftStep[], answers: { coreEnd: number; cleaned: CleanedStep[] }[]): DraftStep[] {
  const joined: CleanedStep[] = [];
  // The lowest draft number still open. If the first window merged [26, 27], this is 28, and a
  // later merge [27, 28] adds only draft 28, with its own text.
  let undecided = 1;
  for (const { coreEnd, cleaned } of answers) {
    for (const entry of cleaned) {
      const open = entry.from.filter((n) => n >= undecided);
      // An entry that begins after the core waits for the next window, and one whose steps are all
      // decided is passed over.
      if (Math.min(...entry.from) > coreEnd || open.length === 0) continue;
      joined.push(...(open.length === entry.from.length ? [entry] : asDrafted(drafts, open)));
      undecided = Math.max(...open) + 1;
    }
    undecided = Math.max(undecided, coreEnd + 1);
  }
  return joined.map(({ step }) => step);
}

/** Joins the block at `at` and the next one, under the texts of `head`. */
function joinAt(blocks: SplitBlock[], at: number, head: (a: SplitBlock, b: SplitBlock) => Head): void {
  const [a, b] = blocks.slice(at);
  if (a && b) blocks.splice(at, 2, { ...head(a, b), first: a.first, last: b.last });
}

function joinSmallBlocks(blocks: SplitBlock[]): SplitBlock[] {
  // Searched anew after each join, because the positions shift and the joined block may still be
  // short.
  const shortOne = () => blocks.findIndex((block) => sizeOf(block) < SPLIT_MIN_PART_STEPS);
  for (let at = shortOne(); at >= 0 && blocks.length > 1; at = shortOne()) {
    // A short block joins the one before it, or the next if it is the first, and the neighbour's
    // head stays: sizes 5, 2, 6 become 7, 6.
    joinAt(blocks, Math.max(0, at - 1), (a, b) => (at === 0 ? b : a));
  }
  while (blocks.length > SPLIT_MAX_PARTS) {
    const sizes = blocks.map(sizeOf);
    const at = sizes.indexOf(Math.min(...sizes));
    // The smallest block goes to its smaller neighbour, the earlier one on a tie. Infinity stands
    // for a missing neighbour, so a block at either end joins inwards.
    const withEarlier = (sizes[at - 1] ?? Number.POSITIVE_INFINITY) <= (sizes[at + 1] ?? Number.POSITIVE_INFINITY);
    joinAt(blocks, withEarlier ? at - 1 : at, (a, b) => (sizeOf(b) > sizeOf(a) ? b : a));
  }
  return blocks;
}

export function parseSplitBlocks(reply: string, count: number): SplitBlock[] | string {
  const blocks = listOf(parseJsonObject(reply)?.procedures).map((entry) => {
    const { first, last } = fieldsOf(entry);
    return { ...readHead(entry), first: numberIn(first), last: numberIn(last) };
  });
  if (blocks.length === 0) return 'unreadable';
  // Each block must start right after the one before, the first at 1. Of 12 steps, 1–5 and 6–12
  // pass; 1–5 and 7–12 do not. Joining relies on this, as it takes over only the outer ends.
  const follows = ({ first, last }: StepRange, at: number) =>
    first === (blocks[at - 1]?.last ?? 0) + 1 && Number.isInteger(last) && last >= first;
  const covers = blocks.every(follows) && blocks.at(-1)?.last === count;
  return covers ? joinSmallBlocks(blocks) : 'blocks do not cover every step once, in order';
}
