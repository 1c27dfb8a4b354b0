// Tells the engine how far a decode page is, and shows it what is being read. Nothing waits for either, and only one
// of each is on its way: all pages share six connections.

import { clamp } from '../../../../shared/numbers.ts';
import { PREVIEW } from '../../../../shared/video-engine.ts';
import type { EngineLink } from '../engine-link.ts';
import type { Candidate } from '../keyframes/selector.ts';
import { createSurface } from './player.ts';

const GAP_MS = Object.freeze({ progress: 200, preview: 500 });
const FRESH_CANDIDATE_SECONDS = 3;

export type Reporter = ReturnType<typeof createReporter>;

/**
 * Calls that come too early are dropped, not queued. The gap runs from the end of a send: with 200
 * ms, one that takes 80 ms blocks calls for 280.
 */
function atMostEvery<Args extends unknown[]>(ms: number, send: (...args: Args) => Promise<void>) {
  let freeAt = 0;
  return (...args: Args): void => {
    const now = performance.now();
    if (now < freeAt) return;
    // Closed while a send is under way, however long it takes.
    freeAt = Infinity;
    const free = () => {
      freeAt = now + ms;
    };
    // A failed send frees the way like a good one, and its error goes no further.
    send(...args).then(free, free);
  };
}

export function createReporter(engine: EngineLink) {
  let surface: ReturnType<typeof createSurface> | undefined;

  async function preview(
    picture: VideoFrame | HTMLVideoElement,
    t: number,
    latest: Candidate | undefined,
    turns: number,
  ) {
    const isElement = picture instanceof HTMLVideoElement;
    const stored = isElement ? picture.videoHeight / picture.videoWidth : picture.displayHeight / picture.displayWidth;
    // A quarter turn swaps the sides: 1080 / 1920 becomes 1920 / 1080.
    const shape = turns % 2 === 0 ? stored : 1 / stored;
    const [w, h] = [
      PREVIEW.width,
      clamp(2 * Math.round((PREVIEW.width / 2) * shape), PREVIEW.minHeight, PREVIEW.maxHeight),
    ];
    surface ??= createSurface(w, h);
    // Must stay ahead of the first await: the caller closes its frame as soon as this call
    // returns.
    surface.draw(picture, turns);
    const query: Record<string, string | number> = { t: t.toFixed(2), w, h };
    // At t = 12 a candidate from 9 is still sent along, one from 8.5 is not.
    if (latest && t - latest.t <= FRESH_CANDIDATE_SECONDS) {
      const { x0, y0, x1, y1 } = latest.box;
      Object.assign(query, { b: [x0, y0, x1, y1].join(), f: latest.flat.toFixed(3) });
    }
    await engine.post('preview', query, surface.rgba());
  }

  return {
    preparing: atMostEvery(GAP_MS.progress, () => engine.post('preparing')),
    progress: atMostEvery(GAP_MS.progress, (t: number) => engine.post('progress', { t: t.toFixed(2) })),
    preview: atMostEvery(GAP_MS.preview, preview),
  };
}
