// A camera's picture keeps moving a little while the screen around it stands still. That is how its tile is found.

import { setImmediate as giveWay } from 'node:timers/promises';
import { type FrameThumb, THUMB_H, THUMB_W } from '../../../../shared/recording.ts';
import { areaOf, type Crop, fractionsOf, heightOf, keepsEnough, largest, overlaps, widthOf } from './crop.ts';

const CELLS = THUMB_W * THUMB_H;
const QUIET_STEP_DIFF = 6;
const QUIET_FRAME_SHARE = 0.03;
const LIVE_DIFF = 2;
const LIVE_RATE = 0.1;
const LIVE_BLOB_MIN = 4;
const EDGE_NEAR = 0.2;
const CUT_MARGIN = 0.03;
/** An hour has 7,200 steps, and the main process has others to answer. */
const STEPS_PER_TURN = 200;

/** `n` is the number of its cells. */
export interface LiveBlob extends Crop {
  n: number;
}

/** Counts the cells that moved, unless the screen itself changed. Answers whether the step was quiet. */
function countQuietStep(before: Uint8Array, after: Uint8Array, moves: Uint32Array): boolean {
  const diff = (cell: number) => Math.abs((after[cell] ?? 0) - (before[cell] ?? 0));
  let changed = 0;
  for (let cell = 0; cell < CELLS; cell++) if (diff(cell) >= QUIET_STEP_DIFF) changed++;
  if (changed >= QUIET_FRAME_SHARE * CELLS) return false;
  for (let cell = 0; cell < CELLS; cell++) if (diff(cell) >= LIVE_DIFF) moves[cell] = (moves[cell] ?? 0) + 1;
  return true;
}

/** In how many of the quiet steps each cell moved, from 0 to 1. */
export async function quietLive(thumbs: readonly FrameThumb[], from: number, to: number) {
  const within = thumbs.filter(({ t, px }) => t >= from && t <= to && px.length === CELLS).sort((a, b) => a.t - b.t);
  const moves = new Uint32Array(CELLS);
  let quiet = 0;
  for (const [at, { px }] of within.entries()) {
    const before = within[at - 1];
    if (before && countQuietStep(before.px, px, moves)) quiet++;
    if (at % STEPS_PER_TURN === STEPS_PER_TURN - 1) await giveWay();
  }
  return { rate: Array.from(moves, (count) => count / Math.max(1, quiet)), quiet };
}

const columnOf = (cell: number) => cell % THUMB_W;
const rowOf = (cell: number) => Math.floor(cell / THUMB_W);

function neighboursOf(cell: number): number[] {
  const sideways = [-1, 0, 1].filter((step) => rowOf(cell + step) === rowOf(cell));
  return [-THUMB_W, 0, THUMB_W].flatMap((down) => sideways.map((across) => cell + down + across));
}

export function liveBlobs(rate: readonly number[]): LiveBlob[] {
  const unvisited = new Set(rate.flatMap((value, cell) => (value >= LIVE_RATE ? [cell] : [])));
  const blobs: LiveBlob[] = [];
  for (const first of unvisited) {
    unvisited.delete(first);
    const group = [first];
    for (const cell of group) group.push(...neighboursOf(cell).filter((next) => unvisited.delete(next)));
    if (group.length < LIVE_BLOB_MIN) continue;
    const [columns, rows] = [group.map(columnOf), group.map(rowOf)];
    const { min, max } = Math;
    const cells = { x0: min(...columns), y0: min(...rows), x1: max(...columns) + 1, y1: max(...rows) + 1 };
    blobs.push({ ...fractionsOf(cells, THUMB_W, THUMB_H), n: group.length });
  }
  return blobs;
}

/** Cuts each blob off at the near edge that costs least. Null when too little would be left. */
export function cutLive(area: Crop, blobs: readonly LiveBlob[]): Crop | null {
  const [nearX, nearY] = [EDGE_NEAR * widthOf(area), EDGE_NEAR * heightOf(area)];
  let kept = area;
  for (const blob of blobs) {
    if (!overlaps(kept, blob)) continue;
    const cuts = [
      kept.x1 - blob.x1 <= nearX && { ...kept, x1: Math.max(kept.x0, blob.x0 - CUT_MARGIN) },
      blob.x0 - kept.x0 <= nearX && { ...kept, x0: Math.min(kept.x1, blob.x1 + CUT_MARGIN) },
      kept.y1 - blob.y1 <= nearY && { ...kept, y1: Math.max(kept.y0, blob.y0 - CUT_MARGIN) },
      blob.y0 - kept.y0 <= nearY && { ...kept, y0: Math.min(kept.y1, blob.y1 + CUT_MARGIN) },
    ].filter((cut) => cut !== false);
    kept = largest(cuts, areaOf) ?? kept;
  }
  return keepsEnough(kept, area) ? kept : null;
}
