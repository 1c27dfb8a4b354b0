// The privacy review, for a user who wants to see every screen before anything is sent.

import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { PAD_SECONDS, timesIn } from '../finding/plan.ts';
import { cropFaces } from './faces.ts';
import { type KeptImport, keyframeTimes } from './kept.ts';

/** False when no screen is left that could be sent. */
export async function checkBeforeSending(kept: KeptImport): Promise<boolean> {
  const { link, recording } = kept;
  const candidates = kept.regions.map((region) => ({
    ...region,
    frames: timesIn(keyframeTimes(kept), region, PAD_SECONDS),
  }));
  const frames = new Set((await cropFaces(kept, candidates)).flatMap((stretch) => stretch.frames));
  kept.log(`[video] privacy review: ${frames.size} candidate frame(s) and the transcript, before anything is sent`);
  if (frames.size === 0) return false;

  const outcome = await kept.reviewer.review({
    importId: kept.id,
    frames: [...frames],
    duration: recording.duration,
    size: { w: recording.width, h: recording.height },
    segments: kept.segments,
    outPath: kept.stills.outPath,
    signal: link.signal,
    onScan: (report) => link.onProgress({ stage: 'privacy', ...report }),
    awaitUser: link.gate.awaitPrivacy,
  });
  stopIfCancelled(link.signal);
  kept.review = { ...outcome, frames };
  kept.segments = outcome.segments;
  return true;
}
