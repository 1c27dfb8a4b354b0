// Whether a settled screen was only on the way to the next one: a field that is still being filled in.

import { sum } from '../../../../shared/numbers.ts';
import type { SampleBox } from '../../../../shared/recording.ts';
import type { Cluster, ScreenChange } from './changes.ts';
import { innerArea, overlap, partOf, type SampleSize } from './measures.ts';

/** `growth` is that of the changed box, `again` the part of a change that lies where the one before did. */
const FOLD = Object.freeze({ overlap: 0.5, growth: 2, again: 0.8 });
/** `height` is of the picture's, `part` of what changed with it, and `growth` that of the detail where it goes on. */
const LINE = Object.freeze({ height: 0.1, part: 0.4, growth: 5, slack: 3, letterGap: 8 });
/** Between two neighbouring samples: parts that were restless come to rest one after another. */
const ONE_MOMENT_SECONDS = 0.5;

interface State extends Pick<ScreenChange, 'box' | 'clusters'> {
  t: number;
  /** Edges in the box, over those that were there before. */
  detailLeft: number;
}

interface Limits extends SampleSize {
  inProgressSeconds: number;
  inProgressArea: number;
}

/**
 * Somebody types on, into the empty room after a text or in the field that they have just entered, or at the end of each
 * line that shows the text, such as a cell and the bar above its sheet. However slowly that goes, it was only half typed
 * before.
 */
function isTypedOn(state: State, next: State, { height }: Limits): boolean {
  const least = LINE.part * sum(state.clusters.map(({ n }) => n));
  const goesOn = ({ box }: Cluster, more: SampleBox) =>
    box.y1 - box.y0 <= LINE.height * height &&
    more.y0 >= box.y0 - LINE.slack &&
    more.y1 <= box.y1 + LINE.slack &&
    more.x0 >= box.x0 &&
    more.x0 <= box.x1 + LINE.letterGap;
  const isAtEnd = ({ box }: Cluster) =>
    state.clusters.some((line) => goesOn(line, box) && box.x0 >= line.box.x0 + LINE.slack);
  if (next.clusters.length > 1 && next.clusters.every(isAtEnd)) return true;
  return next.detailLeft >= LINE.growth && state.clusters.some((line) => line.n >= least && goesOn(line, next.box));
}

/** The same field is still being filled in. Where the next one comes in too, the first is done, and a step of its own. */
function isOneEdit(state: State, next: State): boolean {
  if (innerArea(next.box) > FOLD.growth * innerArea(state.box)) return false;
  if (overlap(state.box, next.box) <= FOLD.overlap) return false;
  const again = next.clusters.filter(({ box }) => state.clusters.some((old) => overlap(box, old.box) > 0));
  return sum(again.map(({ n }) => n)) >= FOLD.again * sum(next.clusters.map(({ n }) => n));
}

export function isInProgress(state: State, next: State | undefined, limits: Limits): boolean {
  if (!next) return false;
  if (next.t - state.t <= ONE_MOMENT_SECONDS || isTypedOn(state, next, limits)) return true;
  const areSmall = Math.max(partOf(limits, state.box), partOf(limits, next.box)) < limits.inProgressArea;
  return areSmall && next.t - state.t <= limits.inProgressSeconds && isOneEdit(state, next);
}
