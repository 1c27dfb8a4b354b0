// Where the editor's guides lie on the picture.

import type { Framing } from '../../../../shared/framing.ts';
import type { Mark } from '../../../../shared/marks.ts';
import { framingMap, type ViewRect, type ViewSize } from '../../../sheet/lightbox/view.ts';
import { type Handle, isBox, isLine, pathOf } from '../marks/edit.ts';
import type { Point } from '../marks/pen.ts';

/** In fractions of the picture; null when the step shows exactly all of it. */
export function framingOutline(framing: Framing, size: ViewSize): ViewRect | null {
  const { ox: x, oy: y, kx: w, ky: h } = framingMap(framing, size);
  return [x, y, w - 1, h - 1].every((off) => Math.abs(off) <= 1e-6) ? null : { x, y, w, h };
}

/** In percent of the picture. Labels and strokes have none. */
export function handlesOf(mark: Mark): (Point & { handle: Handle })[] {
  if (isLine(mark)) {
    return [
      { handle: 'start', x: mark.x1, y: mark.y1 },
      { handle: 'end', x: mark.x2, y: mark.y2 },
    ];
  }
  if (!isBox(mark)) return [];
  const { x, y, w, h } = mark;
  return [
    { handle: 'nw', x, y },
    { handle: 'ne', x: x + w, y },
    { handle: 'sw', x, y: y + h },
    { handle: 'se', x: x + w, y: y + h },
  ];
}

/** The frame around a selected box or stroke, in fractions of the picture. */
export function boundsOf(mark: Mark): ViewRect | null {
  const points = isBox(mark) ? handlesOf(mark) : mark.type === 'pen' ? pathOf(mark) : [];
  if (points.length === 0) return null;
  const [xs, ys] = [points.map(({ x }) => x / 100), points.map(({ y }) => y / 100)];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y };
}
