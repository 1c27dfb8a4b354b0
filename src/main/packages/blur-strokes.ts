// Bounds the blur strokes of one step before they are stored.

import type { BlurStroke } from '../../shared/manifest.ts';
import { fieldsOf, finiteOrNull, listOf } from '../../shared/plain.ts';

const MAX_BLUR_STROKES = 5000;
const MAX_BLUR_POINTS_TOTAL = 200_000;

/** Only the well-formed strokes and points, and only their known fields; null for anything but a list. */
export function sanitizeBlurStrokes(raw: unknown): BlurStroke[] | null {
  if (!Array.isArray(raw)) return null;
  const strokes: BlurStroke[] = [];
  let budget = MAX_BLUR_POINTS_TOTAL;
  for (const given of raw) {
    if (strokes.length === MAX_BLUR_STROKES) break;
    const stroke = fieldsOf<BlurStroke>(given);
    const lineWidth = finiteOrNull(stroke.lineWidth);
    if (lineWidth === null || lineWidth < 0) continue;
    const points = listOf(stroke.points).values().flatMap(pointOrNone).take(budget).toArray();
    budget -= points.length;
    if (points.length > 0) strokes.push({ points, lineWidth });
  }
  return strokes;
}

function pointOrNone(value: unknown): BlurStroke['points'] {
  const x = finiteOrNull(fieldsOf(value).x);
  const y = finiteOrNull(fieldsOf(value).y);
  return x === null || y === null ? [] : [{ x, y }];
}
