// Holds the steps that the model wrote against their portion of the source, by the words that they share:
// which lines it passed over, where their steps belong, and what it wrote twice.

import type { Step } from '../../../shared/manifest.ts';
import { markersIn } from '../../../shared/picture-markers.ts';
import { readSourceLines, type SourceLine, sentencesOf, wordsOfLine } from '../../../shared/source-lines.ts';
import { NUMBERED_RE } from '../../../shared/source-text.ts';
import { createScale, placesOf, withNextWords, wordsOf } from '../../shell/ai/said-words.ts';

type Written = Pick<Step, 'instruction' | 'notes'>;

export interface MissedPart {
  text: string;
  firstLine: string;
  /** How many of its lines no step covers. */
  lineCount: number;
}

interface LineCheck extends SourceLine {
  i: number;
  /** A numbered line, or one whose picture no step has: it is a step for certain. */
  isStep: boolean;
  short: boolean;
  uncovered: boolean;
}

const RULES = Object.freeze({
  fewestWords: 3,
  shortLine: 160,
  shortLinesForRun: 3,
  ownLine: 0.5,
  repeated: 0.9,
  tellingWords: 5,
});
/** Headings, captions, facts and the like are no steps. */
const CHECKED = ['step', 'item', 'text', 'code'];
const DATED_RE = /\b(?:\d{1,2}\/(?:\d{1,2}|xx)\/\d{2,4}|\d{4}-\d{2}-\d{2})\b/i;

const stepText = ({ instruction = '', notes = '' }: Written) => `${instruction} ${notes}`;
const wordsOfSteps = (steps: readonly Written[]) => steps.map((step) => wordsOf(stepText(step)));
const markersOfSteps = (steps: readonly Written[]) => new Set(steps.flatMap((step) => markersIn(stepText(step))));

const isCheckable = ({ kind, text }: SourceLine) =>
  CHECKED.includes(kind) && wordsOf(text.replace(NUMBERED_RE, '')).size >= RULES.fewestWords;

const scaleFor = (lines: readonly SourceLine[]) => createScale(lines.flatMap(({ text }) => sentencesOf(text)));

function checkLines(lines: SourceLine[], steps: readonly Written[]): LineCheck[] {
  const written = markersOfSteps(steps);
  const scale = scaleFor(lines);
  const neighbours = placesOf(withNextWords(wordsOfSteps(steps)));
  return lines.flatMap((line, i) => {
    if (!isCheckable(line)) return [];
    const next = lines[i + 1];
    const missingMarker = next?.kind === 'picture' && !written.has(next.text);
    const sentences = sentencesOf(wordsOfLine(line));
    const covered = DATED_RE.test(line.text) || sentences.every((sentence) => scale.isSaid(sentence, neighbours));
    const isStep = missingMarker || line.kind === 'step';
    return { ...line, i, isStep, short: line.text.length <= RULES.shortLine, uncovered: missingMarker || !covered };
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

function missedPartOf(whole: LineCheck[], lines: readonly SourceLine[]): MissedPart[] {
  const isEdge = ({ uncovered, short, isStep }: LineCheck) => uncovered && (short || isStep);
  const [first, last] = [whole.find(isEdge), whole.findLast(isEdge)];
  if (!first || !last) return [];
  const run = whole.filter(({ i }) => i >= first.i && i <= last.i);
  const uncovered = run.filter((check) => check.uncovered);
  const manyShort = uncovered.filter(({ short }) => short).length >= RULES.shortLinesForRun;
  if (!manyShort && !run.some(({ isStep }) => isStep)) return [];
  const end = lines.findIndex(({ kind }, at) => at > last.i && kind !== 'picture');
  const part = lines.slice(first.i, end === -1 ? undefined : end).map(({ text }) => text);
  return [{ text: part.join('\n'), firstLine: first.text, lineCount: uncovered.length }];
}

export function findMissedParts(portion: string, steps: readonly Written[]): MissedPart[] {
  const lines = readSourceLines(portion);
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
  const lines = readSourceLines(portion).filter(isCheckable);
  const scale = scaleFor(lines);
  const wordsOfLines = lines.map(({ text }) => wordsOf(text));
  /** The line from which a step was written, the later of equals; -1 when none fits. */
  function lineOf(step: S): number {
    const stepWords = wordsOf(stepText(step));
    const scores = wordsOfLines.map((words) => scale.shareOf(words, stepWords));
    const best = Math.max(...scores);
    return best >= RULES.ownLine ? scores.lastIndexOf(best) : -1;
  }
  const sources = steps.map(lineOf);
  const isBefore =
    (line: number) =>
    (source: number | undefined = -1) =>
      source !== -1 && source < line;

  let place = sources.findLastIndex(isBefore(lines.findIndex(({ text }) => text === firstLine))) + 1;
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
    const words = wordsOf(step.instruction ?? '');
    return words.size === 0 || !known.some((other) => words.intersection(other).size >= RULES.repeated * words.size);
  });
}

/** Two equal steps in a row are one when the source says their sentence just once. In doubt both stay. */
export function withoutDoubles<S extends Written>(steps: readonly S[], source: string): S[] {
  const wordsIn = (text = '') => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const asRow = (words: readonly string[]) => words.map((word) => ` ${word} `).join('');
  const said = asRow(wordsIn(source));
  return steps.filter((step, at) => {
    const before = steps[at - 1];
    if (!before || stepText(before) !== stepText(step)) return true;
    const sentence = wordsIn(step.instruction);
    return sentence.length < RULES.tellingWords || said.split(asRow(sentence)).length !== 2;
  });
}
