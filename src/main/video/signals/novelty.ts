// Which keyframes are screen actions: they show a state that the last three minutes have not shown, and no camera.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { roundTo } from '../../../shared/numbers.ts';
import { type FrameThumb, type Keyframe, THUMB_H, THUMB_W, UI_FLAT_MIN } from '../../../shared/recording.ts';

export const NOVELTY_DEFAULTS = Object.freeze({ threshold: 8, historySeconds: 180, gapSeconds: 3, stride: 2 });
type NoveltyOptions = Partial<Record<keyof typeof NOVELTY_DEFAULTS, number>>;

const BLOCK = Object.freeze({ width: 8, height: 6 });
const ALL_NEW = 255;
/** A few milliseconds of work. */
const KEYFRAMES_PER_TURN = 4;

export interface NoveltyScore {
  t: number;
  novelty: number;
  novel: boolean;
}

export interface ScreenAction extends NoveltyScore {
  flat: number | null;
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

/** The thumbs are in time order. */
export function scoreKeyframes(
  keyframes: readonly Pick<Keyframe, 't'>[],
  thumbs: readonly FrameThumb[],
  options: NoveltyOptions = {},
): NoveltyScore[] {
  const { threshold, historySeconds, gapSeconds, stride } = { ...NOVELTY_DEFAULTS, ...options };
  return keyframes.map(({ t }) => {
    const own = thumbs[firstAtOrAfter(thumbs, t)] ?? thumbs.at(-1);
    const end = firstAtOrAfter(thumbs, t - gapSeconds);
    let least = ALL_NEW;
    for (let at = firstAtOrAfter(thumbs, t - historySeconds); at < end && least >= threshold; at += stride) {
      const earlier = thumbs[at];
      if (own && earlier) least = Math.min(least, maxBlockDiff(own.px, earlier.px, least));
    }
    return { t, novelty: roundTo(least, 1), novel: least >= threshold };
  });
}

/** One record for each keyframe. An hour's recording is half a second of work, so it is done in small turns. */
export async function screenActions(
  keyframes: readonly Pick<Keyframe, 't' | 'flat'>[],
  thumbs: readonly FrameThumb[],
  { flatMin = UI_FLAT_MIN, ...options }: NoveltyOptions & { flatMin?: number } = {},
): Promise<ScreenAction[]> {
  const flatAt = new Map(keyframes.map(({ t, flat }) => [t, flat]));
  const scores: NoveltyScore[] = [];
  for (let at = 0; at < keyframes.length; at += KEYFRAMES_PER_TURN) {
    if (at > 0) await nextTurn();
    scores.push(...scoreKeyframes(keyframes.slice(at, at + KEYFRAMES_PER_TURN), thumbs, options));
  }
  return scores.map((score) => {
    const flat = flatAt.get(score.t) ?? null;
    const camera = flat !== null && flat < flatMin;
    return { ...score, flat, camera, action: score.novel && !camera };
  });
}
