// A part in which the screen hardly changes is no SOP of its own.

import { timesIn } from '../finding/plan.ts';
import type { WrittenSop } from './steps.ts';

const SPLIT_MIN_PART_STATES = 4;

/** From its first screen to its last. */
export function rangeOfSop({ steps }: WrittenSop) {
  const times = steps.flatMap(({ frames }) => frames.map(({ t }) => t));
  return { start: Math.min(...times), end: Math.max(...times) };
}

/** A quiet part joins the one before it; the first joins the next. `actions`: when the screen came to a new state. */
export function foldQuietParts(parts: WrittenSop[], actions: number[]): WrittenSop[] {
  const isQuiet = (part: WrittenSop) => timesIn(actions, rangeOfSop(part), 1).length < SPLIT_MIN_PART_STATES;
  const kept: WrittenSop[] = [];
  for (const part of parts) {
    const last = kept.at(-1);
    const isFirstQuiet = last !== undefined && kept.length === 1 && isQuiet(last);
    if (!last || !(isFirstQuiet || isQuiet(part))) {
      kept.push(part);
      continue;
    }
    const [receiver, folded] = isFirstQuiet ? [part, last] : [last, part];
    kept.splice(-1, 1, {
      ...receiver,
      review: receiver.review ?? folded.review,
      steps: [...last.steps, ...part.steps],
    });
  }
  return kept;
}
