// Whether a long procedure is really several. The model is asked a few times, and every answer must agree.

import { fieldsOf, listOf } from '../../../../shared/plain.ts';
import { VIDEO_MARKS } from '../../../../shared/prompt-kinds.ts';
import { parseJsonObject } from '../asking/json-reply.ts';
import { cleanLine, rangeIn, textBlock, type VideoAiRequest } from '../asking/request.ts';
import { jsonFormat, SPLIT_SCHEMA, SPLIT_SYSTEM } from './prompts.ts';
import { MAX_TITLE, type Procedure, spanText } from './triage.ts';

export const SPLIT_MIN_SECONDS = 90;
export const SPLIT_VOTES = 3;
const SPLIT_MIN_FRAMES = 4;
const SPLIT_MIN_PART_SECONDS = 30;
/**
 * Measured from one candidate answer, so two others may lie up to 40 s apart: 80 and 120 both
 * agree with 100.
 */
const SPLIT_CUT_TOLERANCE = 20;

export function buildSplitRequest(transcript: string, procedure: Procedure): VideoAiRequest {
  const marked = procedure.title ? ` (marked as: ${procedure.title})` : '';
  return {
    kind: 'split',
    prompt: 'video-split',
    system: SPLIT_SYSTEM,
    content: [textBlock(`${VIDEO_MARKS.stretch}${spanText(procedure)}${marked}.\nTranscript:\n${transcript}`)],
    maxTokens: 1024,
    outputConfig: jsonFormat(SPLIT_SCHEMA),
  };
}

/**
 * A list of n tasks needs n - 1 cuts. The missing first and last fall back to the ends of the
 * whole, so the parts join without gap or overlap: 0–200 with a cut at 100 gives 0–100 and
 * 100–200.
 */
const cutAt = (whole: Procedure, cuts: number[], named: Procedure[]): Procedure[] =>
  named.map(({ title }, at) => ({
    title: title || whole.title,
    start: cuts[at - 1] ?? whole.start,
    end: cuts[at] ?? whole.end,
  }));

/** The procedure alone when the answer is no sound split; null when it is no answer. */
export function parseSplit(reply: string, whole: Procedure, keyframes: number[]): Procedure[] | null {
  const given = listOf(parseJsonObject(reply)?.tasks);
  if (given.length === 0) return null;
  // Entries without finite times go before the sort, since NaN would make its order meaningless.
  const tasks = given
    .map((task) => ({ title: cleanLine(fieldsOf(task).title, MAX_TITLE), ...rangeIn(task) }))
    .filter(({ start, end }) => Number.isFinite(start + end) && end > start)
    .sort((a, b) => a.start - b.start);
  // The cut lies midway between one task's end and the next one's start: 90 and 110 give 100, and
  // so does an overlap of 110 and 90.
  const cuts = tasks.flatMap(({ end }, at) => {
    const next = tasks[at + 1];
    return next ? (Math.max(end, whole.start) + Math.min(next.start, whole.end)) / 2 : [];
  });
  const parts = cutAt(whole, cuts, tasks);
  // The end is exclusive, so a keyframe right on a cut counts for the later part only.
  const isSound = ({ start, end }: Procedure) =>
    end - start >= SPLIT_MIN_PART_SECONDS && keyframes.filter((t) => t >= start && t < end).length >= SPLIT_MIN_FRAMES;
  // One unsound part rejects the whole split, because dropping just that part would leave a hole
  // in the procedure.
  return parts.length > 1 && parts.every(isSound) ? parts : [whole];
}

export function agreeSplit(answers: Procedure[][], whole: Procedure): Procedure[] {
  const agreesWith = (candidate: Procedure[]) => (answer: Procedure[]) =>
    answer.length === candidate.length &&
    answer.every(({ start }, at) => Math.abs(start - (candidate[at]?.start ?? 0)) <= SPLIT_CUT_TOLERANCE);
  // Being close is not transitive, so each answer is tried as the centre. With cuts at 95, 110 and
  // 125 only 110 is within 20 s of both others.
  const agreed = answers.find((candidate) => candidate.length > 1 && answers.every(agreesWith(candidate)));
  if (!agreed) return [whole];
  // The first part is skipped because it starts where the whole does, hence at + 1. Of an even
  // number of cuts the upper middle one is taken. Titles come from the agreed answer.
  const medians = agreed.slice(1).map((part, at) => {
    const cuts = answers.flatMap((answer) => answer[at + 1]?.start ?? []).sort((a, b) => a - b);
    return cuts[Math.floor(cuts.length / 2)] ?? part.start;
  });
  return cutAt(whole, medians, agreed);
}
