// Reads pieces of the recording into one buffer, so that memory does not follow the file.

import type { EngineLink } from '../engine-link.ts';

export interface RangeReader {
  size: number;
  /** The bytes are good until the next read. */
  read(offset: number, length: number): Promise<Uint8Array<ArrayBuffer>>;
}

export async function openRanges(engine: EngineLink): Promise<RangeReader> {
  const { size } = await engine.ask('audio-info');
  let buffer = new ArrayBuffer(0);

  async function read(offset: number, length: number) {
    const answer = await fetch(engine.mediaUrl, { headers: { range: `bytes=${offset}-${offset + length - 1}` } });
    if (answer.status !== 206 || !answer.body) throw new Error(`media ${answer.status}`);
    if (buffer.byteLength < length) buffer = new ArrayBuffer(2 ** Math.ceil(Math.log2(length)));
    const reader = answer.body.getReader({ mode: 'byob' });
    for (let filled = 0; filled < length; ) {
      const { value } = await reader.read(new Uint8Array(buffer, filled, length - filled));
      if (!value?.length) throw new Error('media ended early');
      buffer = value.buffer;
      filled += value.length;
    }
    return new Uint8Array(buffer, 0, length);
  }

  return { size, read };
}
