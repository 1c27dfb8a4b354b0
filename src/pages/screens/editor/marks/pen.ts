// Thinning a freehand stroke to the few points that keep its shape (Ramer–Douglas–Peucker).

import { MAX_PEN_POINTS } from '../../../../shared/marks.ts';
import { clamp } from '../../../../shared/numbers.ts';

/**
 * Turns a flat list of numbers into points, drops those that lie within a tolerance of the line
 * between kept neighbours, and flattens the rest again. If too many are left, the tolerance grows
 * round by round, and as a last resort points are picked at even steps. The distance function also
 * serves the hit test of the marks.
 */
const PEN_TOLERANCE = 0.05;
/**
 * After 24 rounds the tolerance has grown from 0.05 to about 3961.
 */
const PEN_ROUNDS = 24;
const COARSER = 1.6;

export interface Point {
  x: number;
  y: number;
}

/** From x0, y0, x1, y1 …; a last number without a partner is dropped. */
export function pointsOf(flat: readonly number[]): Point[] {
  return flat.flatMap((x, index) => {
    const y = flat[index + 1];
    return index % 2 === 0 && y !== undefined ? [{ x, y }] : [];
  });
}

export function flatten(points: readonly Point[]): number[] {
  return points.flatMap(({ x, y }) => [x, y]);
}

export function segmentDistance(point: Point, a: Point, b: Point): number {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const lengthSquared = dx * dx + dy * dy;
  // A segment of no length would divide by zero; its distance is then that to the point `a`.
  const along = lengthSquared === 0 ? 0 : ((point.x - a.x) * dx + (point.y - a.y) * dy) / lengthSquared;
  // Held between the ends, so that beyond them the distance is to the nearer end and not to the
  // endless line.
  const share = clamp(along, 0, 1);
  return Math.hypot(point.x - a.x - share * dx, point.y - a.y - share * dy);
}

export function simplifyPenPoints(flat: readonly number[], most = MAX_PEN_POINTS): number[] {
  // Unusable numbers go first, so that repeats are found between the points that remain.
  const points = pointsOf(flat)
    .filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
    .filter(({ x, y }, index, all) => x !== all[index - 1]?.x || y !== all[index - 1]?.y);
  let kept = simplifyPolyline(points, PEN_TOLERANCE);
  for (let round = 1; kept.length > most && round <= PEN_ROUNDS; round++) {
    // Each round starts from the full stroke, so the errors of earlier rounds do not add up.
    kept = simplifyPolyline(points, PEN_TOLERANCE * COARSER ** round);
  }
  return flatten(kept.length > most ? resampled(kept, most) : kept);
}

function resampled(points: Point[], count: number): Point[] {
  // Needs a count of at least 2. For 50 points down to 10 the step is 49 / 9, about 5.44, which
  // picks 0, 5, 11 and so on up to 49.
  const step = (points.length - 1) / (count - 1);
  return Array.from({ length: count }, (_, index) => points[Math.round(index * step)] ?? []).flat();
}

/** With a stack of spans: a long stroke would be too deep for recursion. */
function simplifyPolyline(points: Point[], tolerance: number): Point[] {
  // Both ends are kept whatever the tolerance. With a single point they are the same one.
  const kept = new Set([0, points.length - 1]);
  const spans = [{ from: 0, to: points.length - 1 }];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const farthest = farthestBetween(points, span.from, span.to, tolerance);
    if (farthest === null) continue;
    kept.add(farthest);
    // The new point ends one span and begins the next. It lies strictly inside the old span, so
    // spans keep shrinking and the loop ends.
    spans.push({ from: span.from, to: farthest }, { from: farthest, to: span.to });
  }
  return points.filter((_, index) => kept.has(index));
}

function farthestBetween(points: Point[], from: number, to: number, beyond: number): number | null {
  const [a, b] = [points[from], points[to]];
  if (!a || !b) return null;
  let farthest: number | null = null;
  // Starting at the tolerance means that a point must be farther than that to count, and null says
  // the span is straight enough.
  let greatest = beyond;
  for (let index = from + 1; index < to; index++) {
    const distance = segmentDistance(points[index] ?? a, a, b);
    if (distance > greatest) [farthest, greatest] = [index, distance];
  }
  return farthest;
}
