// Turns a mark, stored in percent of its picture, into shapes in pixels of the picture as it is shown.
// Stored marks can hold anything: one that makes no sense draws nothing, and the others still do.

import {
  type BoxMark,
  colorHex,
  contrastText,
  DEFAULT_HIGHLIGHT_COLOR,
  HIGHLIGHT_OPACITY,
  isMark,
  isMarkColor,
  LEGACY_LABEL_FILL,
  type LineMark,
  type markBaseSizes,
  type PenMark,
  sizeFactor,
  type TextMark,
} from './marks.ts';
import { finiteOrNull, listOf, textOr } from './plain.ts';

type Point = [x: number, y: number];
type Outline = { stroke: string; strokeWidth: number };
type Rect = { x: number; y: number; width: number; height: number };

/** The picture's size on the page, and the sizes of a normal mark on it. */
export interface MarkBox {
  /**
   * Both are the pixels that 100 percent stands for, so they set the scale of every coordinate
   * below.
   */
  w: number;
  h: number;
  base: ReturnType<typeof markBaseSizes>;
}

/** Apart from `kind` and `points`, the fields are the attributes of the SVG element. */
export type Shape =
  | ({ kind: 'line'; x1: number; y1: number; x2: number; y2: number } & Outline)
  | { kind: 'polygon'; points: Point[]; fill: string }
  | ({ kind: 'polyline'; points: Point[] } & Outline)
  | ({ kind: 'rect' } & Rect & (Outline | { fill: string; fillOpacity: number }))
  | ({ kind: 'ellipse'; cx: number; cy: number; rx: number; ry: number } & Outline);

/** (x, y) is the bottom left corner. */
export interface Label {
  kind: 'label';
  x: number;
  y: number;
  text: string;
  fontSize: number;
  fill: string;
  color: string;
}

const HEAD_ANGLE = Math.PI / 6;

/**
 * Number.isFinite doesn't convert, so a stored '10' fails here just as NaN or a missing field
 * does.
 */
const allFinite = (...values: unknown[]) => values.every(Number.isFinite);
/**
 * It only scales, with no offset, which is why a width and height can go through it as well as a
 * position.
 */
const toPixels = (box: MarkBox, x: number, y: number): Point => [(x / 100) * box.w, (y / 100) * box.h];
const outline = (mark: LineMark | BoxMark | PenMark, box: MarkBox): Outline => ({
  stroke: colorHex(mark.color),
  strokeWidth: box.base.stroke * sizeFactor(mark),
});

/**
 * Gives an empty list for a mark that can't be drawn, so a caller can join the results of a whole
 * list without testing each one. An arrow gives two shapes, the others at most one.
 */
export function markPrimitives(mark: unknown, box: MarkBox): (Shape | Label)[] {
  if (!isMark(mark)) return [];
  switch (mark.type) {
    case 'text':
      return label(mark, box);
    case 'arrow':
    case 'line':
      return line(mark, box);
    case 'pen':
      return pen(mark, box);
    case 'rect':
    case 'ellipse':
    case 'highlight':
      return area(mark, box);
    default:
      // Not reached at run time, since isMark lets only known kinds through. It makes the type
      // check fail when a kind is added to Mark without a case here.
      return mark satisfies never;
  }
}

function label(mark: TextMark, box: MarkBox): Label[] {
  if (!allFinite(mark.x, mark.y)) return [];
  const [x, y] = toPixels(box, mark.x, mark.y);
  // The colour is tested first because colorHex alone would turn a missing or unknown one into
  // mint.
  const fill = isMarkColor(mark.color) ? colorHex(mark.color) : LEGACY_LABEL_FILL;
  const fontSize = box.base.font * sizeFactor(mark);
  // A text that isn't a string becomes empty, but the label is still returned.
  return [{ kind: 'label', x, y, text: textOr(mark.text), fontSize, fill, color: contrastText(fill) }];
}

function line(mark: LineMark, box: MarkBox): Shape[] {
  if (!allFinite(mark.x1, mark.y1, mark.x2, mark.y2)) return [];
  const [x1, y1] = toPixels(box, mark.x1, mark.y1);
  const [x2, y2] = toPixels(box, mark.x2, mark.y2);
  const shaft: Shape = { kind: 'line', x1, y1, x2, y2, ...outline(mark, box) };
  // A plain line ends here; what follows is for arrows only.
  if (mark.type === 'line') return [shaft];

  // Taken from pixels, not percent: on a picture that isn't square, the angle between percent
  // values would be off and the head would sit askew on its shaft. With both ends on one point the
  // angle is 0, so the head points right.
  const angle = Math.atan2(y2 - y1, x2 - x1);
  const length = box.base.head * sizeFactor(mark);
  // Steps back from the tip against the arrow's direction, turned by the given angle. For an arrow
  // pointing right to (300, 33.7) with length 12, the corners are near (289.6, 39.7) and (289.6,
  // 27.7).
  const corner = (turn: number): Point => [x2 - length * Math.cos(angle + turn), y2 - length * Math.sin(angle + turn)];
  return [shaft, { kind: 'polygon', points: [[x2, y2], corner(-HEAD_ANGLE), corner(HEAD_ANGLE)], fill: shaft.stroke }];
}

function area(mark: BoxMark, box: MarkBox): Shape[] {
  if (!allFinite(mark.x, mark.y, mark.w, mark.h)) return [];
  // A negative w or h means the box extends left or up from its stored point, so the smaller edge
  // becomes the corner: x 50 with w -20 starts at 30.
  const [x, y] = toPixels(box, Math.min(mark.x, mark.x + mark.w), Math.min(mark.y, mark.y + mark.h));
  const [width, height] = toPixels(box, Math.abs(mark.w), Math.abs(mark.h));
  if (mark.type === 'ellipse') {
    const [rx, ry] = [width / 2, height / 2];
    return [{ kind: 'ellipse', cx: x + rx, cy: y + ry, rx, ry, ...outline(mark, box) }];
  }
  const paint =
    mark.type === 'highlight'
      ? { fill: colorHex(mark.color, DEFAULT_HIGHLIGHT_COLOR), fillOpacity: HIGHLIGHT_OPACITY }
      : outline(mark, box);
  return [{ kind: 'rect', x, y, width, height, ...paint }];
}

function pen(mark: PenMark, box: MarkBox): Shape[] {
  const values = listOf(mark.points);
  const points: Point[] = [];
  // Steps by pairs, so that dropping a bad pair never shifts x and y against each other. Its
  // neighbours are then joined directly. A last x without a y is dropped too.
  for (let at = 0; at < values.length; at += 2) {
    const [x, y] = [finiteOrNull(values[at]), finiteOrNull(values[at + 1])];
    if (x !== null && y !== null) points.push(toPixels(box, x, y));
  }
  return points.length < 2 ? [] : [{ kind: 'polyline', points, ...outline(mark, box) }];
}
