// Gathers decoded sound into blocks of half a minute, in the form in which the engine stores it.

import { clamp } from '../../../../shared/numbers.ts';
import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';

const BLOCK_SECONDS = 30;

export function monoOf(sound: AudioData): Float32Array {
  const [mono, plane] = [new Float32Array(sound.numberOfFrames), new Float32Array(sound.numberOfFrames)];
  const channels = sound.numberOfChannels;
  for (let planeIndex = 0; planeIndex < channels; planeIndex++) {
    sound.copyTo(plane, { planeIndex, format: 'f32-planar' });
    for (let at = 0; at < mono.length; at++) mono[at] = (mono[at] ?? 0) + (plane[at] ?? 0) / channels;
  }
  return mono;
}

async function resampled(buffer: AudioBuffer, frames: number): Promise<Int16Array<ArrayBuffer>> {
  const context = new OfflineAudioContext(1, Math.ceil((frames * SAMPLE_RATE) / buffer.sampleRate), SAMPLE_RATE);
  const source = new AudioBufferSourceNode(context, { buffer });
  source.connect(context.destination);
  source.start();
  const rendered = (await context.startRendering()).getChannelData(0);
  const samples = new Int16Array(rendered.length);
  for (let at = 0; at < samples.length; at++) {
    const value = clamp(rendered[at] ?? 0, -1, 1);
    samples[at] = value * (value < 0 ? 32768 : 32767);
  }
  return samples;
}

export type Blocks = ReturnType<typeof createBlocks>;

/** The sound begins at `startsAt` seconds: what lies before 0 is dropped, and a late start is silence. */
export function createBlocks(sampleRate: number, startsAt: number, send: (block: Int16Array<ArrayBuffer>) => unknown) {
  const length = BLOCK_SECONDS * sampleRate;
  const buffer = new AudioBuffer({ length, sampleRate });
  /** Where in the block the next sound goes; before or behind it at first. */
  let position = Math.round(startsAt * sampleRate);

  async function sendBlock(frames: number): Promise<void> {
    await send(await resampled(buffer, frames));
    position -= frames;
  }

  async function add(mono: Float32Array): Promise<void> {
    for (let rest = mono; rest.length > 0; ) {
      while (position >= length) await sendBlock(length);
      const piece = rest.subarray(0, position < 0 ? -position : length - position);
      if (position >= 0) buffer.getChannelData(0).set(piece, position);
      position += piece.length;
      rest = rest.subarray(piece.length);
    }
  }

  return { add, finish: () => position > 0 && sendBlock(position) };
}
