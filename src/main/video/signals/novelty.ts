// Which keyframes are screen actions: they show a state that the last three minutes have not shown, and no camera.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { type FrameThumb, type Keyframe, THUMB_H, THUMB_W, UI_FLAT_MIN } from '../../../shared/recording.ts';

/** So much must differ from every earlier screen. */
const NOVEL_FROM = 8;
const HISTORY = Object.freeze({ seconds: 180, gapSeconds: 3, stride: 2 });
const BLOCK = Object.freeze({ width: 8, height: 6 });
const ALL_NEW = 255;
/** A few milliseconds of work. */
const KEYFRAMES_PER_TURN = 4;

export interface ScreenAction {
  t: number;
  novelty: number;
  camera: boolean;
  action: boolean;
}

function blockDiff(a: Uint8Array, b: Uint8Array, corner: number): number {
  let total = 0;
  for (let row = corner; row < corner + BLOCK.height * THUMB_W; row += THUMB_W) {
    for (let at = row; at < row + BLOCK.width; at++) total += Math.abs((a[at] ?? 0) - (b[at] ?? 0));
  }
  return total / (BLOCK.width * BLOCK.height);
}

/** The mean difference in the block that differs most. The search ends early once that reaches `enough`. */
export function maxBlockDiff(a: Uint8Array, b: Uint8Array, enough = Infinity): number {
  let largest = 0;
  for (let y = 0; y < THUMB_H && largest < enough; y += BLOCK.height) {
    for (let x = 0; x < THUMB_W; x += BLOCK.width) largest = Math.max(largest, blockDiff(a, b, y * THUMB_W + x));
  }
  return largest;
}

function firstAtOrAfter(thumbs: readonly FrameThumb[], t: number): number {
  let [low, high] = [0, thumbs.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((thumbs[middle]?.t ?? t) < t) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The search ends with the first screen that is too much like it. */
function noveltyAt(t: number, thumbs: readonly FrameThumb[]): number {
  const own = thumbs[firstAtOrAfter(thumbs, t)] ?? thumbs.at(-1);
  const end = firstAtOrAfter(thumbs, t - HISTORY.gapSeconds);
  let least = ALL_NEW;
  for (let at = firstAtOrAfter(thumbs, t - HISTORY.seconds); at < end && least >= NOVEL_FROM; at += HISTORY.stride) {
    const earlier = thumbs[at];
    if (own && earlier) least = Math.min(least, maxBlockDiff(own.px, earlier.px, least));
  }
  return least;
}

/**
 * One record for each keyframe; the thumbs are in time order. An hour's recording is half a second of work, so it is
 * done in small turns.
 */
export async function screenActions(
  keyframes: readonly Pick<Keyframe, 't' | 'flat'>[],
  thumbs: readonly FrameThumb[],
): Promise<ScreenAction[]> {
  const scores: ScreenAction[] = [];
  for (const [at, { t, flat }] of keyframes.entries()) {
    if (at > 0 && at % KEYFRAMES_PER_TURN === 0) await nextTurn();
    const novelty = noveltyAt(t, thumbs);
    const camera = flat !== null && flat < UI_FLAT_MIN;
    scores.push({ t, novelty, camera, action: novelty >= NOVEL_FROM && !camera });
  }
  return scores;
}
