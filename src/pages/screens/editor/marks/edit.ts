// Making and changing marks. Points are percent of the picture, and whatever comes out passes `checkMarks`.
// An operation that changes nothing gives back its very input: that is how the history knows.

import {
  type BoxMark,
  COORD_MAX,
  COORD_MIN,
  isMark,
  isMarkColor,
  isMarkSize,
  type LineMark,
  MAX_MARKS,
  MAX_TEXT,
  type Mark,
  type PenMark,
  sizeFactor,
  type TextMark,
} from '../../../../shared/marks.ts';
import { clamp } from '../../../../shared/numbers.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import { flatten, type Point, pointsOf, segmentDistance, simplifyPenPoints } from './pen.ts';
import { BOX_MARKS, type DRAG_MARKS, LINE_MARKS, SIZED_MARKS } from './tools.ts';

/**
 * Pointer positions become marks in the `make` functions, which give null for a gesture too small
 * or empty to keep, and `addMark` puts a mark on the list with an id. Later changes take one mark
 * and return a new one or the same object; `replaceMarkAt` carries that identity over to the list,
 * where the history compares it. `hitTestMarks` goes the other way, from a point to an index.
 * Coordinates pass through one pair of limits, by `clampCoord`.
 */
const SHORTEST_DRAG = 1;

/**
 * Loosely typed wishes; `lookFor` keeps those that are valid for the kind of mark.
 */
interface Look {
  color?: string;
  size?: number;
}

export const HANDLES = ['start', 'end', 'nw', 'ne', 'sw', 'se'] as const;
export type Handle = (typeof HANDLES)[number];

export const isLine = (mark: Mark): mark is LineMark => isOneOf(LINE_MARKS, mark.type);
export const isBox = (mark: Mark): mark is BoxMark => isOneOf(BOX_MARKS, mark.type);

export const clampCoord = (value: number) => clamp(value, COORD_MIN, COORD_MAX);
/**
 * Two decimals, so 33.3367 becomes 33.34.
 */
export const roundCoords = (values: number[]) => values.map((value) => Math.round(value * 100) / 100);
const clamped = ({ x, y }: Point): Point => ({ x: clampCoord(x), y: clampCoord(y) });

function lookFor(type: Mark['type'], { color, size }: Look): Look {
  // Spreading false adds nothing, so a refused colour or size leaves no key behind, not even an
  // undefined one. A highlight made with size 5 and pink has neither.
  return { ...(isMarkColor(color) && { color }), ...(SIZED_MARKS.includes(type) && isMarkSize(size) && { size }) };
}

/**
 * The ends keep their order, unlike the corners of a box, so a line still runs from where the drag
 * began.
 */
function lineBetween(start: Point, end: Point) {
  const [a, b] = [clamped(start), clamped(end)];
  return { x1: a.x, y1: a.y, x2: b.x, y2: b.y };
}

/** Both corners are clamped first: the pointer can be far outside the picture, and such a box could never be saved. */
function boxBetween(start: Point, end: Point) {
  const [a, b] = [clamped(start), clamped(end)];
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), w: Math.abs(b.x - a.x), h: Math.abs(b.y - a.y) };
}

export function nextMarkId(marks: readonly Mark[]): string {
  // At most nine digits are read, and another form of id counts as 0. The extra 0 in the maximum
  // makes `m1` the first id of an empty list.
  const numbers = marks.map(({ id = '' }) => Number(/^m(\d{1,9})$/.exec(id)?.[1] ?? 0));
  return `m${Math.max(0, ...numbers) + 1}`;
}

export function addMark(marks: Mark[], mark: Mark | null): { marks: Mark[]; ok: boolean; reason?: string } {
  if (marks.length >= MAX_MARKS) return { marks, ok: false, reason: `A step can carry at most ${MAX_MARKS} marks.` };
  if (!isMark(mark)) return { marks, ok: false, reason: 'Unknown mark.' };
  // An id that the mark already has is kept, without a check for the same id in the list.
  return { marks: [...marks, { ...mark, id: mark.id || nextMarkId(marks) }], ok: true };
}

export function makeDragMark(
  type: (typeof DRAG_MARKS)[number],
  start: Point,
  end: Point,
  look: Look = {},
): Mark | null {
  // Measured before clamping and in percent on both axes: a drag of 0.9 gives nothing, one of
  // exactly 1 gives a mark.
  if (Math.hypot(end.x - start.x, end.y - start.y) < SHORTEST_DRAG) return null;
  if (isOneOf(LINE_MARKS, type)) return { type, ...lineBetween(start, end), ...lookFor(type, look) };
  return { type, ...boxBetween(start, end), ...lookFor(type, look) };
}

export function makeTextMark(anchor: Point, typed: string, look: Look = {}): TextMark | null {
  // Trimmed before it is cut, so that leading blanks do not use up the allowed length.
  const text = typed.trim().slice(0, MAX_TEXT);
  return text ? { type: 'text', ...clamped(anchor), text, ...lookFor('text', look) } : null;
}

export function makePenMark(drawn: number[], look: Look = {}): PenMark | null {
  // Clamping comes first, so that points beyond the border fall together there and can be thinned
  // away. Rounding comes last, so that distances are measured on the finer values.
  const points = roundCoords(simplifyPenPoints(drawn.map(clampCoord)));
  // Four numbers are two points; a stroke on one spot is thinned to a single point.
  return points.length < 4 ? null : { type: 'pen', points, ...lookFor('pen', look) };
}

export function normalizeMarkBox(mark: Mark): Mark {
  if (!isBox(mark)) return mark;
  const { x, y, w, h } = mark;
  // A value that clamping leaves alone is within the limits. Such a box comes back as the same
  // object; x 40 with w −30 becomes x 10 with w 30.
  const isNormal = w >= 0 && h >= 0 && [x, y, x + w, y + h].every((value) => value === clampCoord(value));
  return isNormal ? mark : { ...mark, ...boxBetween({ x, y }, { x: x + w, y: y + h }) };
}

/** Lines, labels and strokes, point by point. A kind that a newer release made stays as it is. */
function withPoints(mark: Mark, to: (point: Point) => Point): Mark {
  if (isLine(mark)) return { ...mark, ...lineBetween(to({ x: mark.x1, y: mark.y1 }), to({ x: mark.x2, y: mark.y2 })) };
  if (mark.type === 'text') return { ...mark, ...clamped(to(mark)) };
  if (mark.type !== 'pen' || !Array.isArray(mark.points)) return mark;
  // Each point is clamped by itself, so a stroke pushed over the border is flattened against it
  // and does not keep its shape.
  return { ...mark, points: roundCoords(flatten(pointsOf(mark.points).map((point) => clamped(to(point))))) };
}

export function moveMark(mark: Mark, dx: number, dy: number): Mark {
  const shifted = ({ x, y }: Point) => ({ x: x + dx, y: y + dy });
  if (dx === 0 && dy === 0) return mark;
  // A box has its corner clamped and keeps its width and height.
  return isBox(mark) ? { ...mark, ...clamped(shifted(mark)) } : withPoints(mark, shifted);
}

/** A quarter turn clockwise, together with its picture. */
export function turnMarkQuarter(mark: Mark): Mark {
  // The turn takes y + h for the bottom edge, which holds only once the height is not negative.
  const box = normalizeMarkBox(mark);
  // The bottom edge becomes the left one: x 10, y 20, w 30, h 10 turns into x 70, y 10, w 10, h
  // 30.
  if (isBox(box)) return { ...box, ...clamped({ x: 100 - (box.y + box.h), y: box.x }), w: box.h, h: box.w };
  return withPoints(mark, ({ x, y }) => ({ x: 100 - y, y: x }));
}

export function turnMarks(marks: Mark[]): Mark[] {
  return marks.length === 0 ? marks : marks.map(turnMarkQuarter);
}

/** A corner that is dragged past the opposite one turns the box over. */
export function dragMarkHandle(mark: Mark, handle: Handle, point: Point): Mark {
  const { x, y } = clamped(point);
  if (handle === 'start') return isLine(mark) ? { ...mark, x1: x, y1: y } : mark;
  if (handle === 'end') return isLine(mark) ? { ...mark, x2: x, y2: y } : mark;
  if (!isBox(mark)) return mark;
  // The corner that stays put. For `nw` on a box at 10,20 that is 30 wide and 10 high, it is
  // 40,30; for `se` it is the box's own x and y.
  const opposite = {
    x: mark.x + (handle.endsWith('w') ? mark.w : 0),
    y: mark.y + (handle.startsWith('n') ? mark.h : 0),
  };
  return { ...mark, ...boxBetween(opposite, point) };
}

export function recolorMark(mark: Mark, color: string): Mark {
  return isMark(mark) && isMarkColor(color) && color !== mark.color ? { ...mark, color } : mark;
}

export function setMarkSize(mark: Mark, size: number): Mark {
  return SIZED_MARKS.includes(mark.type) && isMarkSize(size) && size !== mark.size ? { ...mark, size } : mark;
}

export function replaceMarkAt(marks: Mark[], index: number, change: (mark: Mark) => Mark): Mark[] {
  const mark = marks[index];
  const changed = mark && change(mark);
  // An index without a mark, or a change that returned its input, gives back the same array.
  return !changed || changed === mark ? marks : marks.with(index, changed);
}

export function removeMarkAt(marks: Mark[], index: number): Mark[] {
  // The check matters for −1, the answer of `hitTestMarks` for a miss: `toSpliced` would count it
  // from the end and remove the last mark.
  return marks[index] ? marks.toSpliced(index, 1) : marks;
}

/** The topmost mark at the point, or −1. Labels are page elements and are picked as such. */
export function hitTestMarks(marks: readonly Mark[], point: Point, { aspect = 16 / 9, tol = 1.5 } = {}): number {
  // Distances count in percent of the picture's width, along both axes.
  const square = ({ x, y }: Point) => ({ x, y: y / aspect });
  // Later marks lie on top, so the search runs from the end.
  return marks.findLastIndex((mark) => {
    if (isBox(mark)) {
      const [dx, dy] = [point.x - mark.x, point.y - mark.y];
      // The inside of a box counts as well as its edge. Heights are in percent of the height, so
      // the tolerance is scaled: 1.5 across is about 2.67 down at 16/9.
      return dx >= -tol && dx <= mark.w + tol && dy >= -tol * aspect && dy <= mark.h + tol * aspect;
    }
    const path = pathOf(mark).map(square);
    // A bigger size widens the reach, while a small one never narrows it below `tol`.
    const reach = tol * Math.max(1, sizeFactor(mark));
    // With the first point cut off, `path[index]` is the start of the leg that leads to `end`. An
    // empty path has no legs and is never hit.
    return path.slice(1).some((end, index) => segmentDistance(square(point), path[index] ?? end, end) <= reach);
  });
}

export function pathOf(mark: Mark): Point[] {
  if (isLine(mark)) return pointsOf([mark.x1, mark.y1, mark.x2, mark.y2]);
  return mark.type === 'pen' && Array.isArray(mark.points) ? pointsOf(mark.points) : [];
}
