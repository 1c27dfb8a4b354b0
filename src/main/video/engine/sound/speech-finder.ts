// Finds the speech in a stream of sound: what is loud enough, and stands out from the noise around it.

import { roundTo } from '../../../../shared/numbers.ts';
import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';

/** 30 ms. */
const FRAME = 480;

export const AUDIO_WINDOW_DEFAULTS = Object.freeze({
  thresholdDb: -45,
  floorMarginDb: 8,
  floorHalfFrames: 33,
  floorPercentile: 0.1,
  /** Quiet frames that a region survives. */
  hangFrames: 17,
  padFrames: 8,
  minRegionSeconds: 0.25,
});

type Options = Partial<Record<keyof typeof AUDIO_WINDOW_DEFAULTS, number>> & {
  /** Positions of samples, the second excluded. */
  onRegion(from: number, to: number): void;
};

export function createAudioWindower(options: Options) {
  const o = { ...AUDIO_WINDOW_DEFAULTS, ...options };
  const counts = { samples: 0, measured: 0, decided: 0, speechFrames: 0, regions: 0, speechSamples: 0 };
  /** Of the latest frames, as far back as a noise floor still needs them. */
  const levels: number[] = [];
  let energy = 0;
  let open: { first: number; last: number } | null = null;
  let isFinished = false;

  function closeRegion(first: number, to: number): void {
    const from = Math.max(0, first - o.padFrames) * FRAME;
    open = null;
    if (to - from < o.minRegionSeconds * SAMPLE_RATE) return;
    counts.regions++;
    counts.speechSamples += to - from;
    o.onRegion(from, to);
  }

  function isSpeech(frame: number): boolean {
    const at = frame - (counts.measured - levels.length);
    const level = levels[at] ?? -Infinity;
    if (level <= o.thresholdDb) return false;
    if (!(o.floorMarginDb > 0)) return true;
    const around = Float64Array.from(levels.slice(Math.max(0, at - o.floorHalfFrames))).sort();
    return level - (around[Math.floor((around.length - 1) * o.floorPercentile)] ?? level) >= o.floorMarginDb;
  }

  function decideNext(): void {
    const frame = counts.decided++;
    if (isSpeech(frame)) {
      counts.speechFrames++;
      open = { first: open?.first ?? frame, last: frame };
    } else if (open && frame - open.last > o.hangFrames) {
      closeRegion(open.first, (open.last + 1 + o.padFrames) * FRAME);
    }
  }

  function endFrame(): void {
    levels.push(10 * Math.log10(energy / FRAME / 32768 ** 2 + 1e-12));
    if (levels.length > 2 * o.floorHalfFrames + 1) levels.shift();
    energy = 0;
    if (++counts.measured > o.floorHalfFrames) decideNext();
  }

  function push(block: Int16Array): void {
    if (isFinished) throw new Error('audio windower: push after finish');
    for (let at = 0; at < block.length; ) {
      const piece = block.subarray(at, at + FRAME - (counts.samples % FRAME));
      energy += energyOf(piece);
      at += piece.length;
      counts.samples += piece.length;
      if (counts.samples % FRAME === 0) endFrame();
    }
  }

  function finish() {
    isFinished = true;
    while (counts.decided < counts.measured) decideNext();
    if (open) closeRegion(open.first, counts.samples);
    return {
      speech_seconds: roundTo(counts.speechSamples / SAMPLE_RATE, 1),
      regions: counts.regions,
      speech_frame_fraction: roundTo(counts.speechFrames / Math.max(1, counts.decided), 3),
      samples: counts.samples,
    };
  }

  return { push, finish };
}

function energyOf(samples: Int16Array): number {
  let total = 0;
  for (let at = 0; at < samples.length; at++) total += (samples[at] ?? 0) ** 2;
  return total;
}
