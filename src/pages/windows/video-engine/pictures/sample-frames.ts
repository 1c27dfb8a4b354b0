// Samples a slice with the browser's decoder, as fast as that can go.

import { codedError, errorMessage } from '../../../../shared/errors.ts';
import type { RangeReader } from '../mp4/ranges.ts';
import { readTrack, type Track } from '../mp4/track.ts';
import type { Collector } from './collector.ts';
import { sampleOfFrame } from './grey.ts';
import type { Reporter } from './reporter.ts';
import { NOT_TO_BE_PLAYED, openTrackFrames } from './track-frames.ts';

interface Shown {
  frame: VideoFrame;
  /** Seconds of the recording. A picture from before its clip shows until the clip's next one. */
  t: number;
  /** It is decoded only for the sake of the ones after it. */
  isRunUp: boolean;
}

async function* shownFrames(track: Track, ranges: RangeReader, { start, end }: Collector): AsyncGenerator<Shown> {
  const framesIn = await openTrackFrames(track, ranges);
  for (const { from, to, at } of track.clips) {
    const shift = at - from;
    if (to + shift <= start || at > end) continue;
    for await (const frame of framesIn(Math.max(from, start - shift), Math.min(to, end - shift))) {
      const t = frame.timestamp / 1e6;
      if (t >= to) {
        frame.close();
        break;
      }
      yield { frame, t: Math.max(t, from) + shift, isRunUp: t < from };
    }
  }
}

/** A picture is held until the next one says how long it was on the screen. */
async function collect(
  frames: AsyncIterable<Shown>,
  turns: number,
  collector: Collector,
  reporter: Reporter,
): Promise<void> {
  let held: VideoFrame | null = null;

  async function release(shown: VideoFrame | null, until: number): Promise<void> {
    try {
      if (!collector.wantsBefore(until)) return;
      const mark = collector.nextMark();
      collector.fillUntil(until, shown && (await sampleOfFrame(shown, turns)));
      if (shown) reporter.preview(shown, mark, collector.latest(), turns);
    } finally {
      shown?.close();
    }
  }

  try {
    for await (const { frame, t, isRunUp } of frames) {
      const before = held;
      held = frame;
      await release(before, t);
      if (isRunUp) reporter.preparing();
      else reporter.progress(t);
      if (t >= collector.end) break;
    }
    if (!held) throw new Error('no frames');
    await release(held, Infinity);
  } finally {
    held?.close();
  }
}

export async function sampleFrames(ranges: RangeReader, collector: Collector, reporter: Reporter): Promise<void> {
  const track = await readTrack(ranges, 'vide', { onBox: reporter.preparing });
  if (!track) throw new Error('no video track');
  const work = collect(shownFrames(track, ranges, collector), track.turns ?? 0, collector, reporter);
  // A media element would show what was cut out.
  if (track.clips.length > 1)
    await work.catch((error) => Promise.reject(codedError(NOT_TO_BE_PLAYED, errorMessage(error))));
  else await work;
}
