// The pictures of a recording with cuts in it. A media element heeds only where such a recording begins, and shows what
// was cut out; so these are decoded here.

import { clamp } from '../../../../shared/numbers.ts';
import type { RangeReader } from '../mp4/ranges.ts';
import { readTrack } from '../mp4/track.ts';
import { openTrackFrames } from './track-frames.ts';

interface CutStills {
  /** How the pictures have to be turned, in quarters to the right. */
  turns: number;
  /** The picture at a time of the recording, for the caller to close. */
  at(t: number): Promise<VideoFrame>;
}

/** Null when a media element can be trusted. */
export async function openCutStills(ranges: RangeReader): Promise<CutStills | null> {
  // What has no index that we can read has no cuts that a media element could read.
  const track = await readTrack(ranges, 'vide', { headOnly: true }).catch(() => null);
  const [first, ...others] = track?.clips ?? [];
  if (!track || !first || others.length === 0) return null;
  const framesIn = await openTrackFrames(track, ranges);

  const pictureAt = async (t: number): Promise<VideoFrame> => {
    const { from, to, at } = others.findLast((clip) => clip.at <= t) ?? first;
    const wanted = clamp(from + t - at, from, to);
    let shown: VideoFrame | null = null;
    for await (const frame of framesIn(wanted, wanted)) {
      const isLater = frame.timestamp / 1e6 > wanted || frame.timestamp / 1e6 >= to;
      if (shown && isLater) {
        frame.close();
        break;
      }
      shown?.close();
      shown = frame;
    }
    if (!shown) throw new Error('no frames');
    return shown;
  };
  return { turns: track.turns ?? 0, at: pictureAt };
}
