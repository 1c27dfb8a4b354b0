// A camera's tile floats over a window. Once it is cut off, the crop ends at that window's border, if one is near.

import { median } from '../../../../shared/numbers.ts';
import { SAMPLE_H, SAMPLE_W } from '../../../../shared/recording.ts';
import { type Crop, greyOf, keepsEnough, largest } from './crop.ts';

const STILLS = 3;
const WINDOW_EDGE_REACH = 0.08;
const WINDOW_EDGE_STRENGTH = 3;

/** `step` leads from a pixel to the next one on this axis. */
const ACROSS = { from: 'x0', to: 'x1', length: SAMPLE_W, step: 1 } as const;
const DOWN = { from: 'y0', to: 'y1', length: SAMPLE_H, step: SAMPLE_W } as const;
type Axis = typeof ACROSS | typeof DOWN;

const wholeNumbers = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, at) => first + at);

/** The line from `first` to `last` at which the picture changes most beside the blob, when it stands out. */
function borderBetween(first: number, last: number, axis: Axis, blob: Crop, greys: Buffer[]): number | undefined {
  const along = axis === ACROSS ? DOWN : ACROSS;
  const extent = blob[along.to] - blob[along.from];
  const beside = wholeNumbers(
    Math.floor(Math.max(0, blob[along.from] - 3 * extent) * along.length),
    Math.ceil(Math.min(1, blob[along.to] + extent) * along.length) - 1,
  );
  const lines = wholeNumbers(Math.max(1, first), Math.min(axis.length - 1, last)).map((line) => {
    let total = 0;
    for (const grey of greys) {
      for (const place of beside) {
        const at = line * axis.step + place * along.step;
        total += Math.abs((grey[at] ?? 0) - (grey[at - axis.step] ?? 0));
      }
    }
    return { line, strength: total / (greys.length * beside.length) };
  });
  const best = largest(lines, ({ strength }) => strength);
  const usual = Math.max(1, median(lines.map(({ strength }) => strength)));
  return best && best.strength >= WINDOW_EDGE_STRENGTH * usual ? best.line / axis.length : undefined;
}

/** `cut` is `area` without the blobs. */
export async function toWindowEdge(cut: Crop, area: Crop, blobs: readonly Crop[], stills: readonly Buffer[]) {
  const greys = await Promise.all(stills.slice(0, STILLS).map((png) => greyOf(png, SAMPLE_W, SAMPLE_H))).catch(
    () => [],
  );
  if (greys.length === 0) return cut;
  const crop = { ...cut };
  const { floor, ceil } = Math;
  for (const axis of [ACROSS, DOWN]) {
    const { from, to, length } = axis;
    const borders = (first: number, last: number) =>
      blobs.flatMap((blob) => borderBetween(first, last, axis, blob, greys) ?? []);
    if (cut[to] < area[to]) {
      crop[to] = Math.min(cut[to], ...borders(floor((cut[to] - WINDOW_EDGE_REACH) * length), floor(cut[to] * length)));
    }
    if (cut[from] > area[from]) {
      const inward = borders(ceil(cut[from] * length), ceil((cut[from] + WINDOW_EDGE_REACH) * length));
      crop[from] = Math.max(cut[from], ...inward);
    }
  }
  return keepsEnough(crop, area) ? crop : cut;
}
