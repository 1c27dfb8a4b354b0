// What can be measured in grey pictures of one size: how much differs, and how much there is to see.

import type { SampleBox } from '../../../../shared/recording.ts';

/** One byte a pixel, row by row. */
export type Grey = Uint8Array;

export interface SampleSize {
  width: number;
  height: number;
}

const EDGE_STEP = 30;

export function countChanged(a: Grey, b: Grey, pixelDelta: number): number {
  if (a === b) return 0;
  let count = 0;
  for (let at = 0; at < a.length; at++) if (Math.abs((a[at] ?? 0) - (b[at] ?? 0)) > pixelDelta) count++;
  return count;
}

/** Of the box without its last row and column, whose neighbours lie outside it. */
export function countEdges(grey: Grey, { width }: SampleSize, { x0, y0, x1, y1 }: SampleBox): number {
  let count = 0;
  for (let y = y0; y < y1; y++) {
    for (let at = y * width + x0; at < y * width + x1; at++) {
      const here = grey[at] ?? 0;
      if (Math.abs((grey[at + 1] ?? 0) - here) + Math.abs((grey[at + width] ?? 0) - here) > EDGE_STEP) count++;
    }
  }
  return count;
}

export const innerArea = ({ x0, y0, x1, y1 }: SampleBox) => (x1 - x0) * (y1 - y0);

export const partOf = ({ width, height }: SampleSize, box: SampleBox) => innerArea(box) / (width * height);

export function boxDetail(grey: Grey, size: SampleSize, box: SampleBox): number {
  return countEdges(grey, size, box) / Math.max(1, innerArea(box));
}

/** The part of the box whose pixels equal their neighbours: near 1 in a program's window, low in a camera's noise. */
export function flatness(grey: Grey, { width }: SampleSize, { x0, y0, x1, y1 }: SampleBox): number {
  let [flat, visited] = [0, 0];
  for (let y = y0; y < y1; y += 2) {
    for (let at = y * width + x0; at < y * width + x1; at += 2, visited++) {
      if (grey[at + 1] === grey[at] && grey[at + width] === grey[at]) flat++;
    }
  }
  return flat / Math.max(1, visited);
}

export function boxAround(a: SampleBox, b: SampleBox): SampleBox {
  return { x0: Math.min(a.x0, b.x0), y0: Math.min(a.y0, b.y0), x1: Math.max(a.x1, b.x1), y1: Math.max(a.y1, b.y1) };
}

/** The common part, over the smaller box. */
export function overlap(a: SampleBox, b: SampleBox): number {
  const width = Math.max(0, Math.min(a.x1, b.x1) - Math.max(a.x0, b.x0));
  const height = Math.max(0, Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0));
  return (width * height) / Math.max(1, Math.min(innerArea(a), innerArea(b)));
}
