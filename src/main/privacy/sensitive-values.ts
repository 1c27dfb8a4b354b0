// Finds the values that a user named on read screens and in a transcript, and takes them out of what was said.

import { createHash } from 'node:crypto';
import { findValue, readText, type SearchedText, type TextEnds, writtenText } from '../../shared/find-value.ts';
import { joinTextRanges, keyOf, replaceRanges } from '../../shared/find-words.ts';
import { type TextLine, type TextWord, wordsOf } from '../../shared/reading.ts';
import { type Rect, unionOf } from '../../shared/rects.ts';
import { textRuns } from './text-runs.ts';

const REDACTED = '[redacted]';
const MIN_VALUE_LENGTH = 2;

/** With `words`, only whole words match. */
export type CustomValue = string | { text: string; words?: boolean };

export interface Segment {
  start: number;
  end: number;
  text: string;
}

export interface ValueSpan {
  seg: number;
  start: number;
  end: number;
}

export interface SensitiveItem {
  /** The same for the same value, in every run. */
  id: string;
  text: string;
  redact: boolean;
  frames: { t: number; boxes: Rect[] }[];
  spans: ValueSpan[];
  firstT: number | null;
  count: number;
  said: number;
}

/** Around the words that the range touches. */
function boxFor(words: readonly TextWord[], start: number, end: number, margin = 4): Rect | null {
  const hit = words.filter(({ at, text }) => at !== undefined && at < end && at + text.length > start);
  if (hit.length === 0) return null;
  const [x, y, w, h] = unionOf(hit.map(({ box, cover }) => cover ?? box));
  return [Math.max(0, x - margin), Math.max(0, y - margin), w + 2 * margin, h + 2 * margin];
}

/** Lines that are read on as one text, and where each begins in it. */
interface Run {
  read: SearchedText;
  lines: { line: TextLine; begins: number }[];
}

export interface Screen {
  lines: readonly TextLine[];
  w?: number;
}

/** In heights of a line: a gap as wide as this parts two columns; so near to the picture's edge, the text runs into it. */
const COLUMN_GAP = 0.6;
const EDGE_GAP = 0.5;

/** Where the line's text is at an end, and something may be cut off. */
function endsOf(line: TextLine, begins: number, width = Number.POSITIVE_INFINITY): [number, 'column' | 'picture'][] {
  const words = wordsOf(line);
  const height = line.box[3];
  return words.flatMap(({ text, at, box: [x, , w] }, index) => {
    const next = words[index + 1];
    if (at === undefined || (next && next.box[0] - x - w < COLUMN_GAP * height)) return [];
    const isAtEdge = !next && x + w > width - EDGE_GAP * height;
    return [[begins + at + text.length, isAtEdge ? 'picture' : 'column'] as const];
  });
}

function runOf(lines: TextLine[], width?: number): Run {
  let next = 0;
  const placed = lines.map((line) => {
    const begins = next;
    next += line.text.length + 1;
    return { line, begins };
  });
  const ends: TextEnds = new Map(placed.flatMap(({ line, begins }) => endsOf(line, begins, width)));
  return { read: readText(lines.map(({ text }) => text).join(' '), ends), lines: placed };
}

/** Every screen is searched for many values, and for each of them again when all is put together. */
const searched = new WeakMap<readonly TextLine[], { runs: Run[]; found: Map<string, Rect[]> }>();

/** One box for each place at which the value stands on a screen, or for each line over which it is broken. */
export function boxesOfValue({ lines, w }: Screen, text: string, words: boolean): Rect[] {
  const screen = searched.get(lines) ?? { runs: textRuns(lines).map((run) => runOf(run, w)), found: new Map() };
  searched.set(lines, screen);
  const key = `${words} ${text}`;
  const boxes = screen.found.get(key) ?? boxesIn(screen.runs, text, words);
  screen.found.set(key, boxes);
  return boxes;
}

function boxesIn(runs: Run[], text: string, words: boolean): Rect[] {
  const boxes = runs.flatMap((run) =>
    findValue(run.read, text, words).flatMap(([start, end]) =>
      run.lines.map(({ line, begins }) => boxFor(wordsOf(line), start - begins, end - begins)),
    ),
  );
  // A line may be in several runs.
  return [...new Map(boxes.flatMap((box) => (box ? [[String(box), box]] : []))).values()];
}

/** A value that is said across two segments gives a span in each. */
function spansOf(segments: readonly Segment[], text: string, words: boolean): ValueSpan[] {
  const matches = findValue(writtenText(segments.map((segment) => segment.text).join(' ')), text, words);
  let next = 0;
  return segments.flatMap((segment, seg) => {
    const begins = next;
    next += segment.text.length + 1;
    return matches.flatMap(([from, to]) => {
      const first = Math.max(0, from - begins);
      const piece = segment.text.slice(first, Math.max(0, to - begins));
      const start = first + piece.length - piece.trimStart().length;
      return piece.trim() ? [{ seg, start, end: start + piece.trim().length }] : [];
    });
  });
}

export interface SearchedMaterial {
  screens?: readonly (Screen & { t: number })[];
  segments?: readonly Segment[];
  custom?: readonly CustomValue[];
}

/** The values that were found at all, in the order in which they first come. */
export function collectItems({ screens = [], segments = [], custom = [] }: SearchedMaterial): SensitiveItem[] {
  const items = new Map<string, SensitiveItem>();
  const inOrder = screens.toSorted((a, b) => a.t - b.t);
  for (const value of custom) {
    const { text: written, words = false } = typeof value === 'string' ? { text: value } : value;
    const text = written.trim();
    const key = keyOf(text) + (words ? '|words' : '');
    if (text.length < MIN_VALUE_LENGTH || items.has(key)) continue;
    const frames = inOrder
      .map((screen) => ({ t: screen.t, boxes: boxesOfValue(screen, text, words) }))
      .filter(({ boxes }) => boxes.length > 0);
    const spans = spansOf(segments, text, words);
    const firstT = frames[0]?.t ?? segments[spans[0]?.seg ?? -1]?.start ?? null;
    const id = createHash('sha256').update(`custom:${key}`).digest('hex').slice(0, 12);
    items.set(key, { id, text, redact: true, frames, spans, firstT, count: frames.length, said: spans.length });
  }
  const found = [...items.values()].filter(({ count, said }) => count + said > 0);
  return found.sort((a, b) => (a.firstT ?? 0) - (b.firstT ?? 0));
}

export function redactSegments<S extends Segment>(
  segments: readonly S[],
  items: readonly Pick<SensitiveItem, 'redact' | 'spans'>[],
): S[] {
  const hidden = Map.groupBy(
    items.flatMap(({ redact, spans }) => (redact ? spans : [])),
    ({ seg }) => seg,
  );
  return segments.map((segment, seg) => {
    const spans = hidden.get(seg);
    if (!spans) return segment;
    const ranges = joinTextRanges(spans.map(({ start, end }) => [start, end]));
    return { ...segment, text: replaceRanges(segment.text, ranges, REDACTED) };
  });
}

/** Also inside longer words, unless the value says otherwise; never inside a marker that is there already. */
export function redactText(text: string, values: readonly CustomValue[]): string {
  const wanted = values
    .map((value) => (typeof value === 'string' ? { text: value } : value))
    .filter((value) => value.text.length >= MIN_VALUE_LENGTH);
  function redact(piece: string): string {
    const found = wanted.flatMap(({ text: value, words = false }) => findValue(writtenText(piece), value, words));
    return replaceRanges(piece, joinTextRanges(found), REDACTED);
  }
  return text.split(REDACTED).map(redact).join(REDACTED);
}
