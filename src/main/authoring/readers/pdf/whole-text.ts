// The text of a PDF as its author wrote it, whatever the pages make of it: without headers and footers, with footnotes
// where the text refers to them, and whole where it goes on on the next page.

import { ENDS_SENTENCE } from '../../../../shared/source-text.ts';
import { inReadingOrder, type Row, textOfRow } from './page-rows.ts';
import { sharesWidth } from './places.ts';
import { withoutRunningHeads } from './running-heads.ts';

const FOOTNOTE = /^(\d{1,2})\s?(\p{Lu}.*)$/su;
const BEGINS_WITHIN = /^\p{Ll}/u;
/** Compared with most letters. */
const HEADING_SIZE = 1.12;
/** No long text, and no sentence. */
const HEADING = /^.{0,119}[^.。]$/su;

const sizeOf = ({ cells }: Row) => Math.max(...cells.map(({ size }) => size));

/** That of most letters. */
function usualSize(rows: readonly Row[]): number {
  const letters = new Map<number, number>();
  for (const { size, text } of rows.flatMap(({ cells }) => cells)) {
    const rounded = Math.round(size * 2) / 2;
    letters.set(rounded, (letters.get(rounded) ?? 0) + text.length);
  }
  return [...letters].sort(([, one], [, other]) => other - one)[0]?.[0] ?? 0;
}

/** Answers whether the text refers to it, and takes it in brackets there. */
function takesFootnote(rows: readonly Row[], footnote: string): boolean {
  const [, number = '', note = ''] = FOOTNOTE.exec(footnote) ?? [];
  const cell = rows.flatMap(({ cells }) => cells).findLast(({ raised }) => raised.has(number));
  if (!cell) return false;
  const at = cell.raised.get(number) ?? 0;
  cell.text = `${cell.text.slice(0, at)} (${note})${cell.text.slice(at + 1 + number.length)}`;
  return true;
}

function withoutFootnotes(rows: readonly Row[], usual: number): Row[] {
  const kept = [...rows];
  // From the last, so that the places of the others stay true.
  for (const [at, row] of [...rows.entries()].reverse())
    if (sizeOf(row) < usual && takesFootnote(rows.slice(0, at), textOfRow(row))) kept.splice(at, 1);
  return kept;
}

/** Answers whether the next page's first row is the end of this one, and takes it, cell by cell. */
function takesRest(before: Row | undefined, rest: Row | undefined): boolean {
  if (!before || !rest || !BEGINS_WITHIN.test(textOfRow(rest)) || ENDS_SENTENCE.test(textOfRow(before))) return false;
  const cells = rest.cells.map((part) => before.cells.find((cell) => sharesWidth(cell, part)));
  if (cells.includes(undefined)) return false;
  for (const [at, cell] of cells.entries()) if (cell) cell.text += ` ${rest.cells[at]?.text}`;
  return true;
}

/** By page. */
export function wholeText(drawn: readonly Row[][]): Row[][] {
  const usual = usualSize(drawn.flat());
  const pages = withoutRunningHeads(drawn).map((rows) => withoutFootnotes(inReadingOrder(rows), usual));
  for (const [at, rows] of pages.entries()) if (takesRest(pages[at - 1]?.at(-1), rows[0])) rows.shift();
  const isHeading = (row: Row) =>
    row.cells.length === 1 && sizeOf(row) > usual * HEADING_SIZE && HEADING.test(textOfRow(row));
  return pages.map((rows) => rows.map((row) => ({ ...row, isHeading: isHeading(row) })));
}
