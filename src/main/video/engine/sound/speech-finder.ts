// Finds the speech in a stream of sound: what is loud enough, and stands out from the noise around it.

import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';

/** 30 ms. */
const FRAME = 480;

/**
 * In frames of 30 ms, a region survives 510 ms of quiet and is padded by 240 ms, and the noise
 * floor looks 990 ms to either side.
 */
const LIMITS = Object.freeze({
  thresholdDb: -45,
  floorMarginDb: 8,
  floorHalfFrames: 33,
  floorPercentile: 0.1,
  /** Quiet frames that a region survives. */
  hangFrames: 17,
  padFrames: 8,
  minRegionSeconds: 0.25,
});

/** Gives positions of samples, the second excluded. */
export function createAudioWindower(onRegion: (from: number, to: number) => void) {
  const counts = { samples: 0, measured: 0, decided: 0 };
  /** Of the latest frames, as far back as a noise floor still needs them. */
  const levels: number[] = [];
  let energy = 0;
  let open: { first: number; last: number } | null = null;

  function closeRegion(first: number, to: number): void {
    const from = Math.max(0, first - LIMITS.padFrames) * FRAME;
    open = null;
    if (to - from >= LIMITS.minRegionSeconds * SAMPLE_RATE) onRegion(from, to);
  }

  // `levels` holds the latest 67 frames at most, so a frame's number must be turned into an index:
  // with 100 measured, frame 66 is at 33, between 33 earlier and 33 later ones. The floor is then
  // the seventh quietest of the 67.
  function isSpeech(frame: number): boolean {
    const at = frame - (counts.measured - levels.length);
    const level = levels[at] ?? -Infinity;
    if (level <= LIMITS.thresholdDb) return false;
    const around = Float64Array.from(levels.slice(Math.max(0, at - LIMITS.floorHalfFrames))).sort();
    return level - (around[Math.floor((around.length - 1) * LIMITS.floorPercentile)] ?? level) >= LIMITS.floorMarginDb;
  }

  function decideNext(): void {
    const frame = counts.decided++;
    // With the last loud frame at 59, frame 76 keeps the region open and frame 77 closes it, with
    // its end at frame 68. As 18 quiet frames are more than two pads of 8, neighbouring regions
    // can't overlap.
    if (isSpeech(frame)) open = { first: open?.first ?? frame, last: frame };
    else if (open && frame - open.last > LIMITS.hangFrames)
      closeRegion(open.first, (open.last + 1 + LIMITS.padFrames) * FRAME);
  }

  function endFrame(): void {
    // The small addend keeps digital silence at -120 dB, where the logarithm of zero would be
    // -Infinity.
    levels.push(10 * Math.log10(energy / FRAME / 32768 ** 2 + 1e-12));
    if (levels.length > 2 * LIMITS.floorHalfFrames + 1) levels.shift();
    energy = 0;
    if (++counts.measured > LIMITS.floorHalfFrames) decideNext();
  }

  function push(block: Int16Array): void {
    for (let at = 0; at < block.length; ) {
      // Pieces stop at frame borders, so the size of a block doesn't matter: after 777 samples,
      // 297 belong to an unfinished frame and the next piece has at most 183.
      const piece = block.subarray(at, at + FRAME - (counts.samples % FRAME));
      energy += energyOf(piece);
      at += piece.length;
      counts.samples += piece.length;
      if (counts.samples % FRAME === 0) endFrame();
    }
  }

  // The last 33 frames are still undecided, as they waited for later ones. A region still open
  // ends with the sound itself, including an incomplete last frame.
  function finish(): void {
    while (counts.decided < counts.measured) decideNext();
    if (open) closeRegion(open.first, counts.samples);
  }

  return { push, finish };
}

function energyOf(samples: Int16Array): number {
  let total = 0;
  for (let at = 0; at < samples.length; at++) total += (samples[at] ?? 0) ** 2;
  return total;
}
