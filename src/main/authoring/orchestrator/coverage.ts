// Holds the steps that the model wrote against their portion of the source, by the words that they share:
// which lines it passed over, where their steps belong, and what it wrote twice.

import type { Step } from '../../../shared/manifest.ts';
import { isMarkerLine, markersIn } from '../../../shared/picture-markers.ts';
import { HEADING_RE, NUMBERED_RE } from '../../../shared/source-text.ts';

type Written = Pick<Step, 'instruction' | 'notes'>;
type Words = ReadonlySet<string>;

export interface MissedPart {
  text: string;
  firstLine: string;
  /** How many of its lines no step covers. */
  lineCount: number;
}

interface LineCheck {
  i: number;
  line: string;
  /** A numbered line, or one whose picture no step has: it is a step for certain. */
  isStep: boolean;
  short: boolean;
  uncovered: boolean;
}

const RULES = Object.freeze({ fewestWords: 3, shortLine: 160, shortLinesForRun: 3, covered: 0.5, repeated: 0.9 });
const DATED_RE = /\b(?:\d{1,2}\/(?:\d{1,2}|xx)\/\d{2,4}|\d{4}-\d{2}-\d{2})\b/i;
const WORD = /[\p{L}\p{N}][\p{L}\p{N}._\\:-]{2,}/gu;
const STOP_WORDS = new Set(
  `the and for with from this that then you your will are not can have has into onto any all its was were been when
  what which where there here now also only just than them they their our out use using click select`.split(/\s+/),
);

const contentWords = (text = ''): Words => new Set(text.toLowerCase().match(WORD)).difference(STOP_WORDS);

const stepText = ({ instruction = '', notes = '' }: Written) => `${instruction} ${notes}`;
const wordsOfSteps = (steps: readonly Written[]) => steps.map((step) => contentWords(stepText(step)));
const markersOfSteps = (steps: readonly Written[]) => new Set(steps.flatMap((step) => markersIn(stepText(step))));
const shareOf = (words: Words, within: Words) => words.intersection(within).size / words.size;

const isCheckable = (line: string) =>
  !isMarkerLine(line) && !HEADING_RE.test(line.trim()) && contentWords(line).size >= RULES.fewestWords;

/**
 * Numbered lines that differ in a word or two ("Open valve V-101") would all pass for covered by one step.
 * Such a line was passed over when no step has any of the words that it alone has.
 */
function linesWithoutTrace(lines: string[], steps: readonly Written[]): Set<number> {
  const bareWords = (text: string) => [...contentWords(text.replace(/[.:-]+(?=\s|$)/g, ''))];
  const written = new Set(steps.flatMap((step) => bareWords(stepText(step))));
  const uses = lines.flatMap((line, i) => bareWords(line.replace(NUMBERED_RE, '')).map((word) => ({ word, i })));
  const ownWords = [...Map.groupBy(uses, ({ word }) => word).values()].filter(({ length }) => length === 1).flat();
  const byLine = [...Map.groupBy(ownWords, ({ i }) => i)];
  return new Set(byLine.filter(([, own]) => !own.some(({ word }) => written.has(word))).map(([i]) => i));
}

function checkLines(lines: string[], steps: readonly Written[]): LineCheck[] {
  const written = markersOfSteps(steps);
  const untraced = linesWithoutTrace(lines, steps);
  // A model may spread one line over two steps.
  const neighbours = wordsOfSteps(steps).map((words, at, all) => words.union(all[at + 1] ?? words));
  return lines.flatMap((line, i) => {
    if (!isCheckable(line)) return [];
    const next = lines.find((other, at) => at > i && other.trim() !== '')?.trim() ?? '';
    const missingMarker = isMarkerLine(next) && !written.has(next);
    const words = contentWords(line);
    const numbered = NUMBERED_RE.test(line);
    const shared = neighbours.some((pair) => shareOf(words, pair) >= RULES.covered);
    const covered = DATED_RE.test(line) || (shared && !(numbered && untraced.has(i)));
    const isStep = missingMarker || numbered;
    return { i, line, isStep, short: line.trim().length <= RULES.shortLine, uncovered: missingMarker || !covered };
  });
}

/** One or two covered lines between uncovered ones are bridged. */
function runsOf(checks: LineCheck[]): LineCheck[][] {
  const runs: LineCheck[][] = [];
  let run: LineCheck[] = [];
  for (const [at, check] of checks.entries()) {
    const bridges = run.length > 0 && checks.slice(at + 1, at + 3).some(({ uncovered }) => uncovered);
    if (!check.uncovered && !bridges) run = [];
    else if (run.push(check) === 1) runs.push(run);
  }
  return runs;
}

function missedPartOf(whole: LineCheck[], lines: string[]): MissedPart[] {
  const isEdge = ({ uncovered, short, isStep }: LineCheck) => uncovered && (short || isStep);
  const [first, last] = [whole.find(isEdge), whole.findLast(isEdge)];
  if (!first || !last) return [];
  const run = whole.filter(({ i }) => i >= first.i && i <= last.i);
  const uncovered = run.filter((check) => check.uncovered);
  const manyShort = uncovered.filter(({ short }) => short).length >= RULES.shortLinesForRun;
  if (!manyShort && !run.some(({ isStep }) => isStep)) return [];
  const end = lines.findIndex((line, at) => at > last.i && line.trim() !== '' && !isMarkerLine(line));
  const text = lines.slice(first.i, end === -1 ? undefined : end).join('\n');
  return [{ text, firstLine: first.line, lineCount: uncovered.length }];
}

export function findMissedParts(portion: string, steps: readonly Written[]): MissedPart[] {
  const lines = portion.split('\n');
  return runsOf(checkLines(lines, steps)).flatMap((run) => missedPartOf(run, lines));
}

/**
 * The steps with those of a missed part among them, after the last step of an earlier line. A missed part may span
 * lines that had their steps already; the recovered ones go around these.
 */
export function withRecovered<S extends Written>(
  portion: string,
  steps: readonly S[],
  recovered: readonly S[],
  firstLine: string,
): S[] {
  const lines = portion.split('\n').filter(isCheckable);
  const wordsOfLines = lines.map((line) => contentWords(line));
  /** The line from which a step was written, the later of equals; -1 when none fits. */
  function lineOf(step: S): number {
    const stepWords = contentWords(stepText(step));
    const scores = wordsOfLines.map((words) => shareOf(words, stepWords));
    const best = Math.max(...scores);
    return best >= RULES.covered ? scores.lastIndexOf(best) : -1;
  }
  const sources = steps.map(lineOf);
  const isBefore =
    (line: number) =>
    (source: number | undefined = -1) =>
      source !== -1 && source < line;

  let place = sources.findLastIndex(isBefore(lines.indexOf(firstLine))) + 1;
  const all = steps.slice(0, place);
  for (const step of recovered) {
    const [from, isEarlier] = [place, isBefore(lineOf(step))];
    while (isEarlier(sources[place])) place++;
    all.push(...steps.slice(from, place), step);
  }
  return [...all, ...steps.slice(place)];
}

/** Of the steps that a second asking gave, those that bring a new picture or new words. */
export function withoutRepeats<S extends Written>(recovered: readonly S[], steps: readonly Written[]): S[] {
  const [written, known] = [markersOfSteps(steps), wordsOfSteps(steps)];
  return recovered.filter((step) => {
    if (markersIn(stepText(step)).some((marker) => !written.has(marker))) return true;
    const words = contentWords(step.instruction);
    return words.size === 0 || !known.some((other) => shareOf(words, other) >= RULES.repeated);
  });
}

/** A step that quotes its source word for word stays only as often as the source says it. */
export function withoutDoubles<S extends Written>(steps: readonly S[], source: string): S[] {
  const seen = new Map<string, number>();
  return steps.filter((step) => {
    const times = (seen.get(stepText(step)) ?? 0) + 1;
    seen.set(stepText(step), times);
    const inSource = step.instruction ? source.split(step.instruction).length - 1 : 0;
    return inSource === 0 || times <= inSource;
  });
}
