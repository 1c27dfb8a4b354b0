// Paragraphs and the rows of tables, by the places of the pieces of text. A PDF knows neither.

import { beginsBeside, itemOf, type ListReader } from '../../../../shared/list-items.ts';
import { isCaption } from '../../../../shared/source-lines.ts';
import { ENDS_SENTENCE } from '../../../../shared/source-text.ts';
import type { Piece } from './page-text.ts';
import { type Box, sharesWidth } from './places.ts';

/** `top` and `bottom` are the baselines of its first and its last line. */
interface Cell extends Box {
  text: string;
  /** Where its last line ends. */
  end: number;
  size: number;
  font: string;
  /** Where in its text the small raised figures stand, which may refer to footnotes. */
  raised: Map<string, number>;
}

/** A paragraph is a row of one cell. */
export interface Row extends Box {
  cells: Cell[];
  isHeading?: boolean;
}

/** In sizes of the letters. */
const ONE_LINE = 0.6;
const BETWEEN_CELLS = 1.2;
const BETWEEN_WORDS = 0.6;
const BEHIND_MARK = 3;
const CLOSE_LINES = 1.45;
const WIDE_LINES = 2.3;
const SAME_SIZE = 0.8;
const RAISED = 0.75;
const NARROWEST_COLUMN = 14;

const RUNS_LEFT = /[\u0590-\u08ff]/;

/** How far what follows may be, in sizes of the letters: "3." and "Date:" belong to it in any case. */
function reachOf(text: string): number {
  const item = itemOf(text.trim());
  if (/[:：]\s*$/.test(text) || (item?.mark === text.trim() && item.isSure)) return Number.POSITIVE_INFINITY;
  return item?.mark === text.trim() ? BEHIND_MARK : BETWEEN_CELLS;
}

const textsOf = (cells: readonly Cell[]) => cells.map(({ text }) => text.replace(/\s+/g, ' ').trim());
export const textOfRow = ({ cells }: Row): string => textsOf(cells).join(' | ');

const gapBetween = (cell: Cell, piece: Piece) => Math.max(piece.left - cell.right, cell.left - piece.right);

/** Where lines end that begin at the same place. */
function edgesOf(pieces: readonly Piece[]): (left: number) => number {
  const edges = new Map<number, number>();
  for (const { left, right } of pieces) edges.set(Math.round(left), Math.max(edges.get(Math.round(left)) ?? 0, right));
  return (left) => edges.get(Math.round(left)) ?? 0;
}

/** Whether the piece is the next line of the row's last cell. */
function goesOn(
  { cells }: Pick<Row, 'cells'>,
  piece: Piece,
  edgeFrom: (left: number) => number,
  lists: ListReader,
): boolean {
  const cell = cells.at(-1);
  const drop = (piece.baseline - (cell?.bottom ?? 0)) / piece.size;
  if (!cell || drop < ONE_LINE || piece.left > cell.right || piece.right < cell.left) return false;
  if (lists.begins(piece.text) || isCaption(piece.text)) return false;
  if (Math.abs(cell.size - piece.size) > SAME_SIZE || (isCaption(cell.text) && cell.font !== piece.font)) return false;
  // The next line tells where lines begin; the first may be indented, or have a mark before it.
  const width = Math.max(edgeFrom(piece.left), edgeFrom(cell.left)) - piece.left;
  const used = cell.end - piece.left;
  // Where the next word would have had room, its writer has begun a new line, unless it is amid a sentence.
  const nextWord = ((piece.right - piece.left) * piece.text.trim().search(/\s|$/)) / piece.text.length;
  const least = /^\s*\p{Ll}/u.test(piece.text) ? 0.5 : 0.9;
  const isAmid = used > width * least && !ENDS_SENTENCE.test(cell.text);
  const isFull = width > NARROWEST_COLUMN * piece.size && (isAmid || used + nextWord + piece.size > width);
  return drop < CLOSE_LINES
    ? isFull || (cells.length > 1 && cell.font === piece.font)
    : drop < WIDE_LINES && isFull && !ENDS_SENTENCE.test(cell.text);
}

function addTo(cell: Cell, { text, left, right, baseline, size }: Piece): void {
  if (size < cell.size * RAISED) cell.raised.set(text.trim(), cell.text.length);
  // A bullet or a sign may have letters of its own.
  if (text.length >= cell.text.length) cell.size = size;
  cell.text += ` ${text}`;
  cell.left = Math.min(cell.left, left);
  cell.right = Math.max(cell.right, right);
  cell.end = right;
  // A raised figure is smaller, and tells nothing of the line.
  if (size >= cell.size) cell.bottom = baseline;
}

const boxOfCells = (cells: readonly Cell[]): Box => ({
  left: Math.min(...cells.map(({ left }) => left)),
  right: Math.max(...cells.map(({ right }) => right)),
  top: Math.min(...cells.map(({ top }) => top)),
  bottom: Math.max(...cells.map(({ bottom }) => bottom)),
});

const isBetween = (one: Row | undefined, above: Row, below: Row | undefined) =>
  one !== undefined && below !== undefined && one.top > above.top && one.top <= below.top;

const cellOf = ({ baseline, right, ...piece }: Piece): Cell => ({
  ...piece,
  right,
  end: right,
  top: baseline,
  bottom: baseline,
  raised: new Map(),
});

/** A raised figure is still on the line, and what stands close below large letters is not. */
function isAt(baseline: number, { baseline: own, size }: Piece, letters: number): boolean {
  const drop = own - baseline;
  return Math.abs(drop) < ONE_LINE * (drop < 0 ? Math.max(size, letters) : Math.min(size, letters));
}

/** A word in another font may be drawn long after its line, and goes back into it. */
function inLines(pieces: readonly Piece[]): Piece[] {
  const sorted: Piece[] = [];
  const lines = new Map<number, Piece[]>();
  for (const piece of pieces) {
    const line = lines.get(Math.round(piece.baseline)) ?? [];
    const reach = reachOf(piece.text) > BETWEEN_CELLS ? BEHIND_MARK : BETWEEN_WORDS;
    const isNear = (gap: number, most: number) => gap > -BETWEEN_WORDS && gap < piece.size * most;
    const next = line.find(({ left }) => isNear(left - piece.right, reach));
    const before = line.find(({ right }) => isNear(piece.left - right, BETWEEN_WORDS));
    // Arabic and Hebrew run to the left.
    const place = RUNS_LEFT.test(piece.text)
      ? -1
      : next
        ? sorted.lastIndexOf(next)
        : before
          ? sorted.lastIndexOf(before) + 1
          : -1;
    sorted.splice(place === -1 ? sorted.length : place, 0, piece);
    line.push(piece);
    lines.set(Math.round(piece.baseline), line);
  }
  return sorted;
}

/** In the order in which the page draws them: a table mostly cell by cell. Lists go on from page to page. */
export function rowsOf(pieces: readonly Piece[], lists: ListReader): Row[] {
  const rows: Row[] = [];
  const edgeFrom = edgesOf(pieces);
  for (const piece of inLines(pieces)) {
    const row: Pick<Row, 'cells'> = rows.at(-1) ?? { cells: [] };
    const [first, last] = [row.cells[0], row.cells.at(-1)];
    const isOnLine = last && isAt(last.bottom, piece, last.size);
    const isBeside = first && last && isAt(first.top, piece, first.size) && piece.left >= last.right;
    const isApart = last && gapBetween(last, piece) >= reachOf(last.text) * piece.size;
    const isNear = isOnLine && !isApart && !beginsBeside(textsOf(row.cells), piece.text);
    if (last && (isNear || (!isOnLine && !isBeside && goesOn(row, piece, edgeFrom, lists)))) addTo(last, piece);
    else {
      lists.count(piece.text);
      if (isOnLine || isBeside) row.cells.push(cellOf(piece));
      else rows.push({ ...boxOfCells([]), cells: [cellOf(piece)] });
    }
  }
  return rows.map(({ cells }) => ({ ...boxOfCells(cells), cells }));
}

/** What is drawn late, such as a box, goes to its height. A second column stays behind the first. */
export function inReadingOrder(drawn: readonly Row[]): Row[] {
  const rows: Row[] = [];
  let lowest = Number.NEGATIVE_INFINITY;
  for (const row of drawn) {
    const isLate = row.top < lowest;
    let next = isLate ? rows.findIndex((other) => other.top > row.top && sharesWidth(other, row)) : -1;
    // A short line above that one, such as a heading, may not reach over the row.
    while (next > 0 && isBetween(rows[next - 1], row, rows[next])) next--;
    rows.splice(next === -1 ? rows.length : next, 0, row);
    lowest = Math.max(lowest, row.top);
  }
  return rows;
}

/** Each row with its column of the page, which ends where the next row stands higher. */
function columnsOf(rows: readonly Row[]): number[] {
  let column = 0;
  return rows.map((row, at) => {
    const before = rows[at - 1];
    if (before && row.top < before.top) column++;
    return column;
  });
}

const distance = (row: Row, picture: Box) => Math.max(0, row.top - picture.bottom, picture.top - row.bottom);

/** Before which of the rows the picture stands, at its height in its column. */
export function placeAmong(rows: readonly Row[], picture: Box): number {
  const columns = columnsOf(rows);
  const nearestOf = (some: readonly Row[]) =>
    some.toSorted((one, other) => distance(one, picture) - distance(other, picture))[0];
  const nearest = nearestOf(rows.filter((row) => sharesWidth(row, picture))) ?? nearestOf(rows);
  const column = nearest ? columns[rows.indexOf(nearest)] : 0;
  const next = rows.findIndex((row, at) => columns[at] === column && row.top >= picture.bottom);
  return next === -1 ? columns.lastIndexOf(column ?? 0) + 1 : next;
}

/** The row and the pictures that follow it. Steps side by side are rows of their own, and so are texts with a picture each. */
export function withPictures<Picture extends Box>(row: Row, pictures: readonly Picture[]): (Row | Picture)[] {
  const isOwn = (cell: Cell) => pictures.filter((picture) => sharesWidth(cell, picture)).length === 1;
  const areApart = pictures.length > 1 && row.cells.every(isOwn);
  const parts: Cell[][] = [];
  for (const cell of row.cells) {
    const last = parts.at(-1);
    if (last && !areApart && !beginsBeside(textsOf(last), cell.text)) last.push(cell);
    else parts.push([cell]);
  }
  const rows = parts.map((cells) => ({ ...row, ...boxOfCells(cells), cells }));
  const rowOf = (picture: Picture) => rows.find((part) => sharesWidth(part, picture)) ?? rows.at(-1);
  return rows.flatMap((part) => [part, ...pictures.filter((picture) => rowOf(picture) === part)]);
}
