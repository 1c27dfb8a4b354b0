// Which of the procedures the user's own words ask for.

import { VIDEO_MARKS } from '../../../../shared/prompt-kinds.ts';
import { minuteClock } from '../../../../shared/video-import.ts';
import { parseJsonObject } from '../asking/json-reply.ts';
import { cleanLine, numberIn, textBlock, type VideoAiRequest } from '../asking/request.ts';
import { HINT_SCHEMA, HINT_SYSTEM, jsonFormat } from './prompts.ts';
import type { Procedure } from './triage.ts';

/**
 * The limit applies to each procedure's speech on its own, not to the request as a whole.
 */
const MAX_SAID = 600;

export const offeredTitle = ({ title }: Procedure): string => title || 'Untitled procedure';

/**
 * Procedures are numbered by their place in the list, so parseHint's answer is valid only for the
 * same list in the same order.
 */
export function buildHintRequest(hint: string, procedures: (Procedure & { said: string })[]): VideoAiRequest {
  const lines = procedures.flatMap((procedure, at) => [
    `${at + 1}. ${offeredTitle(procedure)} (${minuteClock(procedure.start)}–${minuteClock(procedure.end)})`,
    ...(procedure.said ? [`${VIDEO_MARKS.said}${cleanLine(procedure.said, MAX_SAID)}`] : []),
  ]);
  return {
    kind: 'hint',
    prompt: 'video-hint',
    system: HINT_SYSTEM,
    content: [textBlock([`${VIDEO_MARKS.request}"${hint}"`, '', 'The procedures found:', ...lines].join('\n'))],
    maxTokens: 512,
    outputConfig: jsonFormat(HINT_SCHEMA),
  };
}

/** Those of the indices that a list of this length has, each once and ascending. */
export const knownIndices = (indices: number[], count: number): number[] =>
  Array.from({ length: count }, (_, at) => at).filter((at) => indices.includes(at));

/** The model counts from 1, the answer from 0. */
export function parseHint(reply: string, count: number): number[] | null {
  const match = parseJsonObject(reply)?.match;
  // Null means that there was no usable answer. An empty match list is an answer, that nothing
  // fits, and gives an empty array.
  if (!Array.isArray(match)) return null;
  // Nothing is checked here: knownIndices walks the list's own positions, so 0, 1.5 or a number
  // past the end matches none of them, and a repeat counts once.
  const indices = match.map((number) => numberIn(number) - 1);
  return knownIndices(indices, count);
}
