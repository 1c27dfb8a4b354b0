// Packs regions of speech side by side into windows that the recogniser takes in one go, and maps its times back.

import { clamp, roundTo } from '../../../../shared/numbers.ts';
import type { TimeRange } from '../../../../shared/recording.ts';
import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';

const MAX_SAMPLES = 28 * SAMPLE_RATE;
const GAP_SAMPLES = 0.3 * SAMPLE_RATE;
/** Less room than this is not worth filling. */
const MIN_ROOM = SAMPLE_RATE;

/** Positions of samples, the second excluded. */
export type SpeechRegion = [from: number, to: number];

/** `len` samples from position `src` of the recording, at position `dst` of the window. */
interface Piece {
  src: number;
  dst: number;
  len: number;
}

export interface SpeechWindow {
  id: number;
  pieces: [Piece, ...Piece[]];
  /** Its length in samples. */
  n: number;
}

function partsInside(regions: readonly SpeechRegion[], ranges: readonly TimeRange[]): SpeechRegion[] {
  const parts = regions.flatMap(([from, to]) =>
    ranges.map(({ start, end }): SpeechRegion => {
      return [Math.max(from, Math.floor(start * SAMPLE_RATE)), Math.min(to, Math.ceil(end * SAMPLE_RATE))];
    }),
  );
  return parts.filter(([from, to]) => from < to).sort(([a], [b]) => a - b);
}

/** Only a region that is longer than a whole window is ever split. */
export function packRegions(regions: readonly SpeechRegion[], ranges: readonly TimeRange[]): SpeechWindow[] {
  const windows: SpeechWindow[] = [];
  for (const [from, to] of partsInside(regions, ranges)) {
    for (let src = from; src < to; src += MAX_SAMPLES) {
      const last = windows.at(-1);
      const len = Math.min(to - src, MAX_SAMPLES);
      if (last && MAX_SAMPLES - last.n - GAP_SAMPLES >= Math.max(len, MIN_ROOM)) {
        last.pieces.push({ src, dst: last.n + GAP_SAMPLES, len });
        last.n += GAP_SAMPLES + len;
      } else {
        windows.push({ id: windows.length, pieces: [{ src, dst: 0, len }], n: len });
      }
    }
  }
  return windows;
}

type ReadRange = (src: number, len: number) => Promise<Int16Array>;

export async function windowSamples({ pieces, n }: SpeechWindow, readRange: ReadRange) {
  const samples = new Float32Array(n);
  for (const { src, dst, len } of pieces) {
    const stored = await readRange(src, len);
    for (let at = 0; at < len; at++) samples[dst + at] = (stored[at] ?? 0) / 32768;
  }
  return samples;
}

/** A time inside a gap is the end of the piece before it. */
export function mapTime({ pieces }: SpeechWindow, t: number): number {
  const at = Math.max(0, t || 0) * SAMPLE_RATE;
  const { src, dst, len } = pieces.findLast((piece) => piece.dst <= at) ?? pieces[0];
  return roundTo((src + clamp(at - dst, 0, len)) / SAMPLE_RATE, 2);
}

export function windowSpan({ pieces }: SpeechWindow): { from: number; to: number } {
  const { src, len } = pieces.at(-1) ?? pieces[0];
  return { from: pieces[0].src / SAMPLE_RATE, to: (src + len) / SAMPLE_RATE };
}
