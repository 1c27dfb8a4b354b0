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

/** `send` gets one block after another, without a gap: where nothing was placed is silence. */
export function createBlocks(sampleRate: number, send: (block: Int16Array<ArrayBuffer>) => unknown) {
  const length = BLOCK_SECONDS * sampleRate;
  const buffer = new AudioBuffer({ length, sampleRate });
  // All positions are counted in samples from the start of the recording.
  let blockStart = 0;
  let filledTo = 0;
  let position = 0;
  let window = { from: 0, to: 0 };

  async function sendBlock(frames: number): Promise<void> {
    await send(await resampled(buffer, frames));
    buffer.getChannelData(0).fill(0);
    blockStart += frames;
  }

  /** In seconds: where the next sound belongs, and between which times it may be heard. */
  function place(startsAt: number, from: number, to: number): void {
    position = Math.round(startsAt * sampleRate);
    window = { from: Math.max(0, Math.round(from * sampleRate)), to: Math.round(to * sampleRate) };
  }

  async function add(mono: Float32Array): Promise<void> {
    const start = position;
    position += mono.length;
    for (let at = Math.max(start, window.from); at < Math.min(position, window.to); at = filledTo) {
      while (at - blockStart >= length) await sendBlock(length);
      filledTo = Math.min(position, window.to, blockStart + length);
      buffer.getChannelData(0).set(mono.subarray(at - start, filledTo - start), at - blockStart);
    }
  }

  return { place, add, finish: () => filledTo > blockStart && sendBlock(filledTo - blockStart) };
}
