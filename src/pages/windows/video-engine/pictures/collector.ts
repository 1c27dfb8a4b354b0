// Takes one sample for every half second of a slice, and makes the slice's result of them.

import { THUMB_H, THUMB_W } from '../../../../shared/recording.ts';
import type { SliceOrder, SliceResult } from '../../../../shared/video-engine.ts';
import type { Grey } from '../keyframes/measures.ts';
import { createKeyframeSelector } from '../keyframes/selector.ts';
import { SAMPLE_SIZE, sampleGrey } from './grey.ts';

export const MARK_SECONDS = 0.5;
/** The selector has settled before the slice begins. */
const LEAD_IN_SECONDS = 3;
/** What a recording ends with stands for another second: nobody sees it go, so it has settled. */
const AFTER_THE_END_SECONDS = 1;
/** Its last picture is known by a time that lies within it. */
const LAST_MOMENT_SECONDS = 0.01;
/** Times that were whole microseconds once. */
const EPSILON = 1e-6;

export interface CollectedSlice {
  record: SliceResult;
  thumbs: Uint8Array<ArrayBuffer>[];
}

export type Collector = ReturnType<typeof createCollector>;

export function createCollector({ from, to, isLast }: SliceOrder) {
  const selector = createKeyframeSelector();
  const start = Math.max(0, from - LEAD_IN_SECONDS);
  const thumbTimes: number[] = [];
  const thumbs: Uint8Array<ArrayBuffer>[] = [];
  const sampledTo = isLast ? to + AFTER_THE_END_SECONDS : to;
  let mark = Math.ceil(start / MARK_SECONDS) * MARK_SECONDS;

  const wantsBefore = (t: number) => mark < t - EPSILON && mark < sampledTo;

  /** `grey` was on the screen until `t`. Without one, those marks get no sample. */
  function fillUntil(t: number, grey: Grey | null): void {
    const thumb = grey && sampleGrey(grey, SAMPLE_SIZE, { width: THUMB_W, height: THUMB_H });
    for (; wantsBefore(t); mark += MARK_SECONDS) {
      const at = mark < to ? mark : to - LAST_MOMENT_SECONDS;
      if (grey) selector.push(grey, at);
      if (!thumb || at < from) continue;
      thumbTimes.push(at);
      thumbs.push(thumb);
    }
  }

  function result(more: SliceResult['stats']): CollectedSlice {
    const { keyframes, stats } = selector.finish();
    const own = keyframes.filter(({ t }) => t >= from);
    const heldUntil = keyframes.findLast(({ t }) => t < from)?.done ?? from;
    return { record: { keyframes: own, heldUntil, stats: { ...stats, ...more }, thumbTimes }, thumbs };
  }

  return { start, end: to, nextMark: () => mark, wantsBefore, fillUntil, result, latest: selector.latestCandidate };
}
