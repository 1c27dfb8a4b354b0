// The audio page: decodes the recording's first sound track and sends it to the engine, block by block.

import { AudioSampleEntry } from 'mp4box';
import { fieldsOf, listOf } from '../../../../shared/plain.ts';
import { linkToEngine } from '../engine-link.ts';
import { decoded } from '../mp4/decoding.ts';
import { openRanges, type RangeReader } from '../mp4/ranges.ts';
import { type Clip, liesWithin, readTrack, type Track, type TrackSample, withData } from '../mp4/track.ts';
import { type Blocks, createBlocks, monoOf } from './blocks.ts';

const QUEUE_LIMIT = 64;
/** Of sound that was trimmed away, the decoder needs a little to get going. */
const RUN_UP_SECONDS = 1;
const TAG = Object.freeze({ decoderConfig: 4, decoderSpecific: 5 });

const engine = linkToEngine();

/** A MOV keeps it one box further in. */
function decoderSpecificOf(entry: AudioSampleEntry): Uint8Array | undefined {
  const { esds, wave } = fieldsOf(entry);
  const inside = (descriptor: unknown, tag: number) =>
    listOf(fieldsOf(descriptor).descs).find((inner) => fieldsOf(inner).tag === tag);
  const { esd } = fieldsOf(esds ?? fieldsOf(wave).esds);
  const { data } = fieldsOf(inside(inside(esd, TAG.decoderConfig), TAG.decoderSpecific));
  return data instanceof Uint8Array ? data : undefined;
}

async function configFor({ description: entry }: Track): Promise<AudioDecoderConfig> {
  if (!(entry instanceof AudioSampleEntry)) throw new Error(`decoder ${entry.type}`);
  const config = {
    codec: entry.getCodec().toLowerCase(),
    // The field is too narrow for the highest rates, and then says 0. The decoder finds the true one.
    sampleRate: entry.getSampleRate() || 48_000,
    numberOfChannels: entry.getChannelCount(),
    description: decoderSpecificOf(entry),
  };
  if (!(await AudioDecoder.isConfigSupported(config)).supported) throw new Error(`decoder ${config.codec}`);
  return config;
}

async function sendSound(track: Track, ranges: RangeReader): Promise<void> {
  const config = await configFor(track);
  const all = track.samples().filter((sample) => liesWithin(sample, ranges));

  async function* chunks(samples: TrackSample[]) {
    for await (const { t, data } of withData(samples, ranges)) {
      yield new EncodedAudioChunk({ type: 'key', timestamp: Math.round((t - (samples[0]?.t ?? 0)) * 1e6), data });
    }
  }

  function start(callbacks: AudioDecoderInit): AudioDecoder {
    const decoder = new AudioDecoder(callbacks);
    decoder.configure(config);
    return decoder;
  }

  let blocks: Blocks | undefined;

  async function sendClip({ from, to, at }: Clip): Promise<void> {
    const samples = all.filter(({ t }) => t >= from - RUN_UP_SECONDS && t < to);
    let isPlaced = false;
    for await (const sound of decoded({ start, chunks: chunks(samples), queueLimit: QUEUE_LIMIT })) {
      // The rate of the decoded sound, for the index may state half of it.
      blocks ??= createBlocks(sound.sampleRate, (block) => engine.post('audio-block', {}, block));
      if (!isPlaced) blocks.place((samples[0]?.t ?? 0) - from + at, at, to - from + at);
      isPlaced = true;
      const mono = monoOf(sound);
      sound.close();
      await blocks.add(mono);
    }
  }

  try {
    for (const clip of track.clips) await sendClip(clip);
  } finally {
    await blocks?.finish();
  }
}

async function readSound(): Promise<void> {
  const ranges = await openRanges(engine);
  const track = await readTrack(ranges, 'soun');
  if (track) await sendSound(track, ranges);
  await engine.tell('audio-done', { ok: true, noAudio: !track });
}

readSound().catch((error) => engine.tellFailure('audio-done', error));
