// The marks drawn over a step's picture: their kinds, palette, limits and sizes, and the test before saving.
// They are stored as data, never burnt in; every view and export draws them by these same rules.

import { contrastRatio, parseHex, WHITE } from './color.ts';
import { finiteOrNull, isRecord, listOf, type PlainRecord, textOr } from './plain.ts';

/** A mark stores the key, never the value. */
export const MARK_COLORS = Object.freeze({
  mint: '#5ECBA1',
  red: '#E5484D',
  amber: '#F5A524',
  blue: '#3B82F6',
  charcoal: '#1A1A18',
});
export type MarkColor = keyof typeof MARK_COLORS;

export const DEFAULT_COLOR: MarkColor = 'mint';
export const DEFAULT_HIGHLIGHT_COLOR: MarkColor = 'amber';
export const HIGHLIGHT_OPACITY = 0.3;
/** Behind the white text of a label that has no palette colour. */
export const LEGACY_LABEL_FILL = 'rgba(0,0,0,0.78)';

export const SIZE_MIN = 3;
export const SIZE_DEFAULT = 9;
export const SIZE_MAX = 15;
export const COORD_MIN = -10;
export const COORD_MAX = 110;
export const MAX_MARKS = 200;
export const MAX_PEN_POINTS = 1000;
export const MAX_TEXT = 5000;

const MAX_ID_LENGTH = 64;
const STROKE_SCALE = Object.freeze({ low: SIZE_MIN / SIZE_DEFAULT, top: 6 });
const TEXT_SCALE = Object.freeze({ low: 0.6, top: 2.5 });

// Coordinates are percent of the whole picture, whatever part of it a crop shows.
interface MarkLook {
  id?: string;
  /** A key of `MARK_COLORS`; a newer release may have written others. */
  color?: string;
  size?: number;
}
/** An arrow points at (x2, y2). */
export type LineMark = MarkLook & { type: 'arrow' | 'line'; x1: number; y1: number; x2: number; y2: number };
export type BoxMark = MarkLook & { type: 'rect' | 'ellipse' | 'highlight'; x: number; y: number; w: number; h: number };
/** `points` is x0, y0, x1, y1 … */
export type PenMark = MarkLook & { type: 'pen'; points: number[] };
/** (x, y) is the label's bottom-left corner. */
export type TextMark = MarkLook & { type: 'text'; x: number; y: number; text: string };

/** A stored list may also hold kinds and values that are not known here: draw tolerantly, and keep them. */
export type Mark = LineMark | BoxMark | PenMark | TextMark;
export type MarkType = Mark['type'];

const KNOWN_TYPES: Readonly<Record<MarkType, true>> = {
  arrow: true,
  text: true,
  line: true,
  rect: true,
  ellipse: true,
  highlight: true,
  pen: true,
};

/** Tests the kind only; the geometry of a stored mark may still be anything. */
export const isMark = (value: unknown): value is Mark =>
  isRecord(value) && Object.hasOwn(KNOWN_TYPES, textOr(value.type));

export const isMarkColor = (name: unknown): name is MarkColor =>
  typeof name === 'string' && Object.hasOwn(MARK_COLORS, name);

const isBetween = (value: unknown, min: number, max: number): value is number =>
  typeof value === 'number' && value >= min && value <= max;

export const isMarkSize = (size: unknown): size is number => isBetween(size, SIZE_MIN, SIZE_MAX);

export function colorHex(name: unknown, fallback: MarkColor = DEFAULT_COLOR): string {
  return MARK_COLORS[isMarkColor(name) ? name : fallback];
}

/** By how much a drawer scales its base stroke, arrow head and font: 1 at the default size. */
export function sizeFactor(mark: { type?: unknown; size?: unknown }): number {
  const size = Math.min(SIZE_MAX, Math.max(SIZE_MIN, finiteOrNull(mark.size) ?? SIZE_DEFAULT));
  const { low, top } = mark.type === 'text' ? TEXT_SCALE : STROKE_SCALE;
  return size < SIZE_DEFAULT
    ? low + ((size - SIZE_MIN) / (SIZE_DEFAULT - SIZE_MIN)) * (1 - low)
    : 1 + ((size - SIZE_DEFAULT) / (SIZE_MAX - SIZE_DEFAULT)) * (top - 1);
}

/**
 * Pixels of a mark of the default size. A view that enlarges a framed picture passes the framing's width,
 * so that marks keep their weight on screen.
 */
export function markBaseSizes(viewWidth: number, cropWidth = 1, drawnWidth = viewWidth) {
  const width = viewWidth > 0 ? viewWidth : 1;
  const crop = Number.isFinite(cropWidth) && cropWidth > 0 ? cropWidth : 1;
  const scale = (crop * (drawnWidth > 0 ? drawnWidth : width)) / width;
  return {
    stroke: Math.max(1.5, width / 300) * scale,
    head: Math.max(8, width / 50) * scale,
    font: Math.max(10, Math.round((width * 9) / 16 / 28)) * scale,
  };
}

/** Dark or white, whichever has the better WCAG contrast on the colour. */
export function contrastText(hex: string): '#1A1A18' | '#FFFFFF' {
  const color = parseHex(hex);
  return color && contrastRatio(color, [0, 0, 0]) >= contrastRatio(color, WHITE) ? '#1A1A18' : '#FFFFFF';
}

/**
 * Null when the list may be saved, else what is wrong with it. Whatever equals one of the `stored` marks passes:
 * a newer release may have made it, and it must not keep the SOP from being saved.
 */
export function checkMarks(list: unknown, where = 'annotations', stored: unknown = []): string | null {
  if (list === undefined || list === null) return null;
  if (!Array.isArray(list)) return `${where} must be a list`;
  const before = listOf(stored);
  if (list.length > Math.max(MAX_MARKS, before.length)) {
    return `${where}: too many marks (at most ${MAX_MARKS} per step)`;
  }
  let known: Set<string> | undefined;
  for (const [index, mark] of list.entries()) {
    const fault = isRecord(mark) ? (lookFault(mark) ?? shapeFault(mark)) : 'is malformed';
    if (fault === null) continue;
    known ??= new Set(before.map(inKeyOrder));
    if (!known.has(inKeyOrder(mark))) return `${where}[${index}]${isRecord(mark) ? ':' : ''} ${fault}`;
  }
  return null;
}

const inKeyOrder = (mark: unknown): string =>
  JSON.stringify(mark, (_key, value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value,
  );

function lookFault({ id, color, size }: PlainRecord): string | null {
  if (id !== undefined && !(typeof id === 'string' && isBetween(id.length, 1, MAX_ID_LENGTH))) {
    return 'id must be a short string';
  }
  if (color !== undefined && !isMarkColor(color)) return `color must be one of ${Object.keys(MARK_COLORS).join(', ')}`;
  if (size !== undefined && !isMarkSize(size)) return `size must be between ${SIZE_MIN} and ${SIZE_MAX}`;
  return null;
}

const isCoordinate = (value: unknown) => isBetween(value, COORD_MIN, COORD_MAX);
const isExtent = (value: unknown) => isBetween(value, 0, COORD_MAX - COORD_MIN);

/** Arrows and labels are older than these rules, so their geometry is taken as it comes. */
function shapeFault(mark: PlainRecord): string | null {
  // A newer release's kind has rules that are not known here.
  if (!isMark(mark)) return null;
  switch (mark.type) {
    case 'arrow':
      return null;
    case 'text':
      return mark.text === undefined || typeof mark.text === 'string' ? null : 'text must be text';
    case 'line':
      return [mark.x1, mark.y1, mark.x2, mark.y2].every(isCoordinate)
        ? null
        : 'a line needs x1, y1, x2, y2 within the image';
    case 'rect':
    case 'ellipse':
    case 'highlight':
      if (![mark.x, mark.y].every(isCoordinate)) return 'x and y must be within the image';
      return [mark.w, mark.h].every(isExtent) ? null : 'w and h must be sizes within the image';
    case 'pen':
      return penFault(listOf(mark.points));
    default:
      return mark satisfies never;
  }
}

function penFault(values: unknown[]): string | null {
  if (values.length < 4 || values.length % 2 !== 0) return 'a pen mark needs at least two x, y points';
  if (values.length > 2 * MAX_PEN_POINTS) return `a pen mark has too many points (at most ${MAX_PEN_POINTS})`;
  return values.every(isCoordinate) ? null : 'pen points must be within the image';
}
