// Samples a slice with the browser's decoder, as fast as that can go.

import { MultiBufferStream, VisualSampleEntry } from 'mp4box';
import { codedError } from '../../../../shared/errors.ts';
import { decoded } from '../mp4/decoding.ts';
import type { RangeReader } from '../mp4/ranges.ts';
import { liesWithin, readTrack, type Track, type TrackSample, withData } from '../mp4/track.ts';
import type { Collector } from './collector.ts';
import { sampleOfFrame } from './grey.ts';
import type { Reporter } from './reporter.ts';

/** The code of the one failure that playing the recording would only hide. */
export const CUT_SHORT = 'CUT_SHORT';
const BOX_HEADER_BYTES = 8;
const QUEUE_LIMIT = 16;

async function configFor({ description: entry }: Track): Promise<VideoDecoderConfig> {
  const codec = entry.getCodec();
  if (!(entry instanceof VisualSampleEntry)) throw new Error(`decoder ${codec}`);
  const config: VideoDecoderConfig = { codec, codedWidth: entry.width, codedHeight: entry.height };
  const box = entry.avcC ?? entry.hvcC ?? entry.vpcC ?? entry.av1C;
  if (box) {
    const stream = new MultiBufferStream();
    box.write(stream);
    config.description = stream.buffer.slice(BOX_HEADER_BYTES, box.size);
  }
  if (!(await VideoDecoder.isConfigSupported(config)).supported) throw new Error(`decoder ${codec}`);
  return config;
}

/** Whole groups of pictures, from the key picture before the start. */
function samplesFor(track: Track, { start, end }: Collector, ranges: RangeReader): TrackSample[] {
  const all = track.samples();
  const there = all.filter((sample) => liesWithin(sample, ranges));
  // A recorder that died in its last fragment has left a good recording up to there.
  if (there.length < all.length && !track.isFragmented) throw codedError(CUT_SHORT, 'the file is cut short');
  const first = there.findLastIndex(({ isKey, t }) => isKey && t <= start);
  const after = there.findIndex(({ isKey, t }) => isKey && t > end);
  return there.slice(Math.max(0, first), after < 0 ? undefined : after);
}

export async function sampleFrames(ranges: RangeReader, collector: Collector, reporter: Reporter): Promise<void> {
  if (!('VideoDecoder' in globalThis)) throw new Error('no WebCodecs');
  const track = await readTrack(ranges, 'vide', reporter.preparing);
  if (!track) throw new Error('no video track');
  // The stills are upright, and so must be what is compared with them.
  if (track.isTurned) throw new Error('turned picture');
  const config = await configFor(track);
  const samples = samplesFor(track, collector, ranges);

  async function* chunks() {
    for await (const { isKey, t, data } of withData(samples, ranges)) {
      yield new EncodedVideoChunk({ type: isKey ? 'key' : 'delta', timestamp: Math.round(t * 1e6), data });
    }
  }

  function start(callbacks: VideoDecoderInit): VideoDecoder {
    const decoder = new VideoDecoder(callbacks);
    decoder.configure(config);
    return decoder;
  }

  await collect(decoded({ start, chunks: chunks(), queueLimit: QUEUE_LIMIT }), collector, reporter);
}

/** A picture is held until the next one says how long it was on the screen. */
async function collect(frames: AsyncIterable<VideoFrame>, collector: Collector, reporter: Reporter): Promise<void> {
  let held: VideoFrame | null = null;

  async function release(shown: VideoFrame | null, until: number): Promise<void> {
    try {
      if (!collector.wantsBefore(until)) return;
      const mark = collector.nextMark();
      collector.fillUntil(until, shown && (await sampleOfFrame(shown)));
      if (shown) reporter.preview(shown, mark, collector.latest());
    } finally {
      shown?.close();
    }
  }

  try {
    for await (const frame of frames) {
      const [before, t] = [held, frame.timestamp / 1e6];
      held = frame;
      await release(before, t);
      if (t < 0) reporter.preparing();
      else reporter.progress(t);
      if (t >= collector.end) break;
    }
    if (!held) throw new Error('no frames');
    await release(held, Infinity);
  } finally {
    held?.close();
  }
}
