// Cuts a long text into portions that the model can write out in full, where possible just before a heading.

import type { SourceLine } from '../../../shared/source-lines.ts';

export interface Portion {
  lines: SourceLine[];
  /** The headings, from the highest, under which it goes on. */
  under: SourceLine[];
}

/** From this share of a portion on, it may end where that is best: before a heading, or else after a whole sentence. */
const EARLIEST_END = 0.6;
/** They belong to the lines before them, and the model sees one portion at a time. */
const NEVER_FIRST = ['item', 'picture', 'caption', 'code'];

export const lengthOf = (lines: readonly SourceLine[]): number => lines.reduce((sum, { text }) => sum + text.length, 0);

/** "Then do this:" or a heading says what comes next: nothing that ends there is whole. */
const isOpen = ({ kind, text }: SourceLine): boolean => ['heading', 'file'].includes(kind) || /[:：]$/.test(text);
/** As "RAID 5" may be for the next line. */
const isLabel = ({ kind, text }: SourceLine): boolean => kind === 'text' && !/[.!?…。！？][)\]"”’»]*$/.test(text);

function cutOf(lines: readonly SourceLine[], from: number, size: number): number {
  let length = 0;
  let [heading, whole, free] = [0, 0, 0];
  for (const [at, { kind, text }] of lines.entries().drop(from)) {
    const before = at > from ? lines[at - 1] : undefined;
    if (before && !NEVER_FIRST.includes(kind) && !isOpen(before)) {
      free = at;
      const isLate = length >= size * EARLIEST_END;
      if (isLate && !isLabel(before)) whole = at;
      if (isLate && kind === 'heading') heading = at;
    }
    length += text.length;
    if (length > size && before) return heading || whole || free || at;
  }
  return lines.length;
}

/** Deeper headings have more signs, or a longer number: "6.3.1." */
function depthOf({ text }: SourceLine): number {
  const [, signs = '', number = ''] = /^(#+)\s+([\dA-Z]+(?:\.\d+)*)?/.exec(text) ?? [];
  return signs.length * 10 + number.split('.').length;
}

/** `under` are the headings that are open before the first line. */
export function splitIntoPortions(
  lines: readonly SourceLine[],
  size: number,
  under: readonly SourceLine[] = [],
): Portion[] {
  const portions: Portion[] = [];
  const open = [...under];
  for (let from = 0; from < lines.length; ) {
    const end = cutOf(lines, from, size);
    const portion = lines.slice(from, end);
    const first = portion.find(({ kind }) => kind !== 'remark')?.kind ?? '';
    portions.push({ lines: portion, under: ['heading', 'file'].includes(first) ? [] : [...open] });
    for (const line of portion) {
      if (line.kind === 'file') open.length = 0;
      if (line.kind !== 'heading') continue;
      while (open.length > 0 && depthOf(open.at(-1) ?? line) >= depthOf(line)) open.pop();
      open.push(line);
    }
    from = end;
  }
  return portions;
}

/** The text without files that have only pictures: the model cannot see these, and would invent their steps. */
export function withoutScans(lines: readonly SourceLine[]): SourceLine[] {
  const files: SourceLine[][] = [[]];
  for (const line of lines) {
    if (line.kind === 'file') files.push([]);
    files.at(-1)?.push(line);
  }
  const hasText = (file: SourceLine[]) => file.some(({ kind }) => kind !== 'file' && kind !== 'picture');
  return files.filter((file, at) => at === 0 || hasText(file)).flat();
}
