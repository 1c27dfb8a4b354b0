// Cuts a long text into portions that the model can write out in full, where possible just before a heading.

import { isMarkerLine, withoutMarkers } from '../../../shared/picture-markers.ts';
import { fileNamedIn, HEADING_RE, isAuthorNote } from '../../../shared/source-text.ts';

const EARLIEST = Object.freeze({ heading: 0.6, other: 0.5 });
const SENTENCE_END = /[.!?][)"”’']*\s|[。！？]/g;

/** In a text without line breaks: after a sentence, else at a blank. */
function cutInLine(text: string, size: number): number {
  const earliest = Math.floor(size * EARLIEST.other);
  const ends = Array.from(text.slice(earliest, size).matchAll(SENTENCE_END), ({ index, 0: end }) => index + end.length);
  const blank = text.lastIndexOf(' ', size - 1) + 1;
  return ends.length > 0 ? earliest + (ends.at(-1) ?? 0) : blank > earliest ? blank : size;
}

function cutOf(text: string, size: number): number {
  const breaks: number[] = [];
  for (let at = text.lastIndexOf('\n', size); at >= size * EARLIEST.other; at = text.lastIndexOf('\n', at - 1)) {
    breaks.push(at);
  }
  const after = (at: number) => text.slice(at + 1, at + 64);
  const heading = breaks.find((at) => at > size * EARLIEST.heading && HEADING_RE.test(after(at).split('\n')[0] ?? ''));
  // A picture belongs to the text before it, and the model sees one portion at a time.
  const free = breaks.filter((at) => !isMarkerLine(after(at).trimStart().split('\n')[0] ?? ''));
  return heading ?? free.find((at) => text[at + 1] === '\n') ?? free[0] ?? breaks[0] ?? cutInLine(text, size);
}

const cutAt = (text: string, at: number): [string, string] => [text.slice(0, at), text.slice(at).replace(/^\n+/, '')];

export function splitIntoPortions(text: string, size: number): string[] {
  const portions: string[] = [];
  for (let rest = text; rest !== ''; ) {
    const [portion, after] = cutAt(rest, rest.length <= size ? rest.length : cutOf(rest, size));
    portions.push(portion);
    rest = after;
  }
  return portions;
}

export const halvesOf = (text: string): [string, string] => cutAt(text, cutOf(text, Math.ceil(text.length / 2)));

/** Deeper headings have more signs, or a longer number: "6.3.1." */
function depthOf(heading: string): number {
  const [, signs = '', number = ''] = /^(#+)\s+([\dA-Z]+(?:\.\d+)*)?/.exec(heading) ?? [];
  return signs.length * 10 + number.split('.').length;
}

/** The headings, from the highest, under which a portion goes on that begins with neither one itself nor a file. */
export function headingsBefore(earlier: readonly string[], portion: string): string[] {
  const isFile = (line: string) => fileNamedIn(line) !== undefined;
  const first = portion.split('\n').find((line) => !isAuthorNote(line)) ?? '';
  if (HEADING_RE.test(first) || isFile(first)) return [];
  const open: string[] = [];
  for (const line of earlier.join('\n').split('\n')) {
    if (isFile(line)) open.length = 0;
    if (!HEADING_RE.test(line)) continue;
    while (open.length > 0 && depthOf(open.at(-1) ?? '') >= depthOf(line)) open.pop();
    open.push(line);
  }
  return open.map((heading) => heading.replace(/^#+\s+/, '').trim());
}

/** The text without files that have only pictures: the model cannot see these, and would invent their steps. */
export function withoutScans(text: string): string {
  const files: string[][] = [[]];
  for (const line of text.split('\n')) {
    if (fileNamedIn(line) !== undefined) files.push([]);
    files.at(-1)?.push(line);
  }
  return files
    .filter((lines, at) => at === 0 || withoutMarkers(lines.slice(1).join('\n')) !== '')
    .flat()
    .join('\n');
}
