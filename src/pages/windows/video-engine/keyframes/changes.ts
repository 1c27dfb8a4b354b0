// Where two grey pictures differ, leaving out what could be the mouse pointer.

import { sum } from '../../../../shared/numbers.ts';
import type { SampleBox } from '../../../../shared/recording.ts';
import { boxAround, countChanged, type Grey, type SampleSize } from './measures.ts';

/** Changed pixels are grown by this on every side, so that the letters of a word become one cluster. */
const DILATION = 3;
const CURSOR = Object.freeze({ pixels: 120, width: 18, height: 24 });
/** What a pixel of the mask can be; the third is none. */
const [NEAR, CHANGED] = [1, 2];

export interface Cluster {
  box: SampleBox;
  /** Changed pixels. */
  n: number;
}

export interface ScreenChange {
  box: SampleBox;
  frac: number;
  clusters: Cluster[];
}

interface Limits extends SampleSize {
  pixelDelta: number;
  realChange: number;
}

function dilatedMask(a: Grey, b: Grey, { width, height, pixelDelta }: Limits): Uint8Array {
  const mask = new Uint8Array(a.length);
  for (let at = 0; at < mask.length; at++) {
    if (Math.abs((a[at] ?? 0) - (b[at] ?? 0)) <= pixelDelta) continue;
    const [x, y] = [at % width, Math.floor(at / width)];
    // A changed neighbour to the left has marked all but the last column already.
    const left = x > 0 && mask[at - 1] === CHANGED ? x + DILATION : Math.max(0, x - DILATION);
    const right = Math.min(width - 1, x + DILATION);
    for (let row = Math.max(0, y - DILATION); row <= Math.min(height - 1, y + DILATION); row++) {
      for (let column = left; column <= right; column++) mask[row * width + column] ||= NEAR;
    }
    mask[at] = CHANGED;
  }
  return mask;
}

/** Wipes the connected area from the mask. With a stack of its own, since one area can cover the whole picture. */
function takeCluster(mask: Uint8Array, seed: number, { width, height }: SampleSize): Cluster {
  const box = { x0: width, y0: height, x1: 0, y1: 0 };
  const stack: number[] = [];
  let n = 0;

  function take(x: number, y: number): void {
    const at = y * width + x;
    if (!mask[at]) return;
    if (mask[at] === CHANGED) {
      n++;
      box.x0 = Math.min(box.x0, x);
      box.y0 = Math.min(box.y0, y);
      box.x1 = Math.max(box.x1, x);
      box.y1 = Math.max(box.y1, y);
    }
    mask[at] = 0;
    stack.push(at);
  }

  take(seed % width, Math.floor(seed / width));
  for (let at = stack.pop(); at !== undefined; at = stack.pop()) {
    const [x, y] = [at % width, Math.floor(at / width)];
    for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row++) {
      for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column++) take(column, row);
    }
  }
  return { box, n };
}

function isCursorLike({ box, n }: Cluster): boolean {
  return n <= CURSOR.pixels && box.x1 - box.x0 <= CURSOR.width && box.y1 - box.y0 <= CURSOR.height;
}

export function meaningfulChange(grey: Grey, reference: Grey, limits: Limits): ScreenChange | null {
  if (countChanged(grey, reference, limits.pixelDelta) / grey.length <= limits.realChange) return null;
  const mask = dilatedMask(grey, reference, limits);
  const found: Cluster[] = [];
  for (let at = 0; at < mask.length; at++) if (mask[at]) found.push(takeCluster(mask, at, limits));
  const clusters = found.filter((cluster) => !isCursorLike(cluster));
  const frac = sum(clusters.map(({ n }) => n)) / grey.length;
  return frac > limits.realChange ? { box: clusters.map(({ box }) => box).reduce(boxAround), frac, clusters } : null;
}
