// What can be made of a text without understanding it: a title, steps and warnings, by the form of its lines.

import { isMarkerLine } from '../../../shared/picture-markers.ts';
import { fileNamedIn, HEADING_RE, isAuthorNote, NUMBERED_RE } from '../../../shared/source-text.ts';

export interface Outline {
  /** The first heading, else the first file's name without its ending, else empty. */
  title: string;
  /** `warnings` are those that stand before the step; the last step also has those after it. */
  steps: { instruction: string; marker: string; warnings: string[] }[];
  warnings: string[];
}

const PICTURE_ALONE = 'Do what this picture shows.';
const BULLET = /^[-–*+•◦▪]\s+/;
/** "2.1.", "b)", "(3)" and "iv." number the items within a step. */
const INNER_NUMBER = /^\(?(?:\d{1,3}(?=\))|\d{1,3}(?:\.\d{1,3})+|[a-z]|[ivx]{2,5})[.)]\s+/i;
/** A table's row is one line. */
const BETWEEN_CELLS = ' | ';
const WARNING = /^(?:warning|caution)\b[\s:!.–—-]*/i;
const NUMBER_IN_LINE = /(?<=^|\s)(?<!\bstep )(\d{1,3})[.)](?=\s+\S)/gi;

const sentences = new Intl.Segmenter('en', { granularity: 'sentence' });
const sentencesOf = (line: string) => Array.from(sentences.segment(line), ({ segment }) => segment.trim());

/** A page of a PDF is one line. It is cut before each number that counts on from, or up to, its neighbour. */
function cutAtRunningNumbers(lines: string[]): string[] {
  let last = Number.NaN;
  return lines.flatMap((line, at) => {
    const opensNextStep = Number.parseInt(lines.find((other, i) => i > at && NUMBERED_RE.test(other)) ?? '', 10);
    const found = Array.from(line.matchAll(NUMBER_IN_LINE), ({ index, 1: digits }) => ({ index, n: Number(digits) }));
    const cuts = found.filter(({ index, n }, i) => {
      // A few other numbers may end sentences between two that run.
      const goesOn = found.slice(i + 1, i + 5).some((later) => later.n === n + 1);
      const runs = index === 0 || (n !== opensNextStep && (n === last + 1 || goesOn));
      if (runs) last = n;
      return runs;
    });
    const starts = [0, ...cuts.map(({ index }) => index)];
    return starts.map((start, i) => line.slice(start, starts[i + 1]).trim()).filter(Boolean);
  });
}

function instructionsOf(line: string): string[] {
  const item = NUMBERED_RE.exec(line) ?? BULLET.exec(line) ?? INNER_NUMBER.exec(line);
  const text = line.slice(item?.[0].length ?? 0).trim();
  return (item || text.includes(BETWEEN_CELLS) ? [text] : sentencesOf(text)).filter(Boolean);
}

export function outlineOf(text: string): Outline {
  const lines = text.split(/[\r\n]+/).map((line) => line.trim());
  const isCaption = (line: string) => HEADING_RE.test(line) || fileNamedIn(line) !== undefined || isAuthorNote(line);
  const heading = lines
    .find((line) => HEADING_RE.test(line))
    ?.replace(/^#+\s+/, '')
    .replace(NUMBERED_RE, '')
    .trim();
  const file = lines
    .map(fileNamedIn)
    .find(Boolean)
    ?.replace(/\.\w+$/, '');
  const outline: Outline = { title: heading ?? file ?? '', steps: [], warnings: [] };
  const { steps, warnings } = outline;
  const waiting: string[] = [];
  const addStep = (instruction: string, marker = '') =>
    steps.push({ instruction, marker, warnings: waiting.splice(0) });

  for (const line of cutAtRunningNumbers(lines.filter((one) => !isCaption(one)))) {
    const before = steps.at(-1);
    const unmarked = line.replace(BULLET, '');
    if (WARNING.test(unmarked)) {
      warnings.push(unmarked.replace(WARNING, ''));
      waiting.push(unmarked);
    } else if (!isMarkerLine(line)) for (const instruction of instructionsOf(line)) addStep(instruction);
    else if (before?.marker === '') before.marker = line;
    else addStep(PICTURE_ALONE, line);
  }
  steps.at(-1)?.warnings.push(...waiting);
  return { ...outline, warnings: warnings.filter(Boolean) };
}
