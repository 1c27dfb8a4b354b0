// Whether a change is only the same content, moved up or down.

import { sum } from '../../../../shared/numbers.ts';
import type { SampleBox } from '../../../../shared/recording.ts';
import type { Cluster, ScreenChange } from './changes.ts';
import { boxAround, boxDetail, type Grey, type SampleSize } from './measures.ts';

const SCROLL = Object.freeze({
  /** Of the picture's height. */
  minHeight: 0.3,
  minDetail: 0.004,
  /** Between two sums of nine pixels. */
  tolerance: 28 * 9,
  minUnshifted: 0.02,
  /** Of the box's height. */
  reach: 0.7,
  minCompared: 0.3,
  maxMismatch: 0.06,
  maxOfUnshifted: 0.3,
});
/** Rows by which a shift may be misjudged. */
const SHIFT_SLACK = 3;
const GROUP_GAP = 24;
const SIDE_MOTION_MAX_AREA = 0.08;

const pixelsOf = ({ x0, y0, x1, y1 }: SampleBox) => (x1 - x0 + 1) * (y1 - y0 + 1);

/** The inside of the box, row after row, with each pixel the sum of its 3 × 3 neighbourhood. */
function smoothed(grey: Grey, { width }: SampleSize, { x0, y0, x1, y1 }: SampleBox): Int16Array {
  const sums = new Int16Array(Math.max(0, x1 - x0 - 1) * (y1 - y0 - 1));
  const column = (at: number) => (grey[at - width] ?? 0) + (grey[at] ?? 0) + (grey[at + width] ?? 0);
  for (let y = y0 + 1, filled = 0; y < y1; y++) {
    for (let at = y * width + x0 + 1; at < y * width + x1; at++) {
      sums[filled++] = column(at - 1) + column(at) + column(at + 1);
    }
  }
  return sums;
}

/** Stops counting at `enough`: nearly every shift is wrong, and shows it soon. */
function countMismatches(now: Int16Array, before: Int16Array, shift: number, enough: number): number {
  const end = now.length - Math.max(0, shift);
  let count = 0;
  for (let at = Math.max(0, -shift); at < end && count < enough; at++) {
    if (Math.abs((now[at] ?? 0) - (before[at + shift] ?? 0)) > SCROLL.tolerance) count++;
  }
  return count;
}

/** A scrolled page loses what it had at one end. A message that pushes a form down only takes empty room from below it. */
function losesSomething(previous: Grey, size: SampleSize, box: SampleBox, shift: number): boolean {
  const rows = Math.abs(shift) - SHIFT_SLACK;
  if (rows < 1) return true;
  const lost = shift > 0 ? { ...box, y1: box.y0 + rows } : { ...box, y0: box.y1 - rows };
  return boxDetail(previous, size, lost) >= SCROLL.minDetail;
}

function isScroll(grey: Grey, previous: Grey, size: SampleSize, box: SampleBox): boolean {
  const [height, columns] = [box.y1 - box.y0 + 1, box.x1 - box.x0 - 1];
  if (height < SCROLL.minHeight * size.height || columns < 1) return false;
  if ([grey, previous].some((picture) => boxDetail(picture, size, box) < SCROLL.minDetail)) return false;
  const [now, before] = [smoothed(grey, size, box), smoothed(previous, size, box)];
  const unshifted = countMismatches(now, before, 0, Infinity) / now.length;
  if (unshifted < SCROLL.minUnshifted) return false;

  const allowed = Math.min(SCROLL.maxMismatch, SCROLL.maxOfUnshifted * unshifted);
  for (let rows = 2; rows <= SCROLL.reach * height; rows++) {
    const compared = now.length - rows * columns;
    if (compared < SCROLL.minCompared * pixelsOf(box)) break;
    const tooMany = allowed * compared;
    const shift = [rows, -rows].find((dy) => countMismatches(now, before, dy * columns, tooMany) < tooMany);
    if (shift !== undefined) return losesSomething(previous, size, box, shift);
  }
  return false;
}

function areNear(a: SampleBox, b: SampleBox): boolean {
  return Math.max(a.x0 - b.x1, b.x0 - a.x1, a.y0 - b.y1, b.y0 - a.y1) <= GROUP_GAP;
}

/** Joins clusters until no two are near each other; the largest comes first. */
function groupClusters(clusters: readonly Cluster[]): Cluster[] {
  const groups: Cluster[] = [];
  for (let group of clusters) {
    for (;;) {
      const near = groups.find(({ box }) => areNear(box, group.box));
      if (!near) break;
      groups.splice(groups.indexOf(near), 1);
      group = { box: boxAround(near.box, group.box), n: near.n + group.n };
    }
    groups.push(group);
  }
  return groups.sort((a, b) => b.n - a.n);
}

/** Also when a clock or a spinner has moved elsewhere meanwhile. */
export function hasScrolled(grey: Grey, previous: Grey, size: SampleSize, change: ScreenChange): boolean {
  if (isScroll(grey, previous, size, change.box)) return true;
  const [main, ...beside] = groupClusters(change.clusters);
  const isLittleBeside = sum(beside.map(({ box }) => pixelsOf(box))) / grey.length <= SIDE_MOTION_MAX_AREA;
  return !!main && beside.length > 0 && isLittleBeside && isScroll(grey, previous, size, main.box);
}
