// Walks the outermost boxes of an MP4 or MOV file and hands the library only those that make the index. Fed the whole
// file, it would keep all of it.

import { createFile, type ISOFile, MP4BoxBuffer } from 'mp4box';
import type { RangeReader } from './ranges.ts';

/** The first says whether it is a MOV, whose sound is described in another way. */
const INDEX_BOXES = ['ftyp', 'moov', 'moof'];
const HEADER_BYTES = 16;
/** A fragment's index and the header of its data come in one read. */
const READ_AHEAD = 256 * 1024;
const MAX_INDEX_BYTES = 512 * 2 ** 20;

function readingAhead({ size, read }: RangeReader) {
  let held = { offset: 0, bytes: new Uint8Array() };
  return async (offset: number, length: number) => {
    if (offset + length > held.offset + held.bytes.length) {
      held = { offset, bytes: await read(offset, Math.min(size - offset, Math.max(length, READ_AHEAD))) };
    }
    return held.bytes.slice(offset - held.offset, offset - held.offset + length);
  };
}

function readHeader(bytes: Uint8Array, left: number): { type: string; length: number } {
  const view = new DataView(bytes.buffer);
  const stated = view.getUint32(0);
  const length = stated === 1 ? Number(view.getBigUint64(8)) : stated || left;
  return { type: String.fromCharCode(...bytes.subarray(4, 8)), length };
}

export interface IndexReading {
  /** A sign of life. */
  onBox?(): void;
  /** Leaves out the samples of a fragmented file, which is otherwise walked to its end. */
  headOnly?: boolean;
}

export async function readIndexBoxes(ranges: RangeReader, { onBox, headOnly }: IndexReading): Promise<ISOFile> {
  const [file, read] = [createFile(), readingAhead(ranges)];
  let fed = 0;
  for (let offset = 0; offset + HEADER_BYTES <= ranges.size; ) {
    const { type, length } = readHeader(await read(offset, HEADER_BYTES), ranges.size - offset);
    if (length < 8 || offset + length > ranges.size) break;
    if (INDEX_BOXES.includes(type)) {
      if (length > MAX_INDEX_BYTES) throw new Error('demux index too large');
      file.checkBuffer(MP4BoxBuffer.fromArrayBuffer((await read(offset, length)).buffer, fed));
      file.parse();
      fed += length;
      // The boxes are fed end to end, but a fragment counts its samples from where it really lies.
      const fragment = type === 'moof' && file.moofs.at(-1);
      if (fragment) fragment.start = offset;
      if (file.moov && (headOnly || !file.moov.mvex)) break;
    }
    offset += length;
    onBox?.();
  }
  if (!file.moov) throw new Error('demux no index');
  return file;
}
