// The pictures of any stretch of a video track, from the browser's decoder.

import { MultiBufferStream, VisualSampleEntry } from 'mp4box';
import { codedError } from '../../../../shared/errors.ts';
import { decoded } from '../mp4/decoding.ts';
import type { RangeReader } from '../mp4/ranges.ts';
import { liesWithin, type Track, type TrackSample, withData } from '../mp4/track.ts';

/** The code of a failure that playing the recording would only hide. */
export const NOT_TO_BE_PLAYED = 'NOT_TO_BE_PLAYED';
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

function samplesThere(track: Track, ranges: RangeReader): TrackSample[] {
  const all = track.samples();
  const there = all.filter((sample) => liesWithin(sample, ranges));
  // A recorder that died in its last fragment has left a good recording up to there.
  if (there.length < all.length && !track.isFragmented) throw codedError(NOT_TO_BE_PLAYED, 'the file is cut short');
  return there;
}

/**
 * Times are the track's own. The pictures begin with the key picture before `from`, and lie as they are stored, which
 * may be turned; the caller closes each.
 */
export async function openTrackFrames(track: Track, ranges: RangeReader) {
  if (!('VideoDecoder' in globalThis)) throw new Error('no WebCodecs');
  if (track.turns === null) throw new Error('mirrored picture');
  const config = await configFor(track);
  const samples = samplesThere(track, ranges);

  function start(callbacks: VideoDecoderInit): VideoDecoder {
    const decoder = new VideoDecoder(callbacks);
    decoder.configure(config);
    return decoder;
  }

  async function* chunks(from: number, to: number) {
    const first = samples.findLastIndex(({ isKey, t }) => isKey && t <= from);
    const after = samples.findIndex(({ isKey, t }) => isKey && t > to);
    const wanted = samples.slice(Math.max(0, first), after < 0 ? undefined : after);
    for await (const { isKey, t, data } of withData(wanted, ranges)) {
      yield new EncodedVideoChunk({ type: isKey ? 'key' : 'delta', timestamp: Math.round(t * 1e6), data });
    }
  }

  return (from: number, to: number) => decoded({ start, chunks: chunks(from, to), queueLimit: QUEUE_LIMIT });
}
