// Cuts a recording as phones and editors do: all of it stays in the file, and an edit list says what plays.

import { readFileSync } from 'node:fs';

type Range = readonly [from: number, to: number];

/** By their types; the index comes last in the file, so it can grow. */
function boxesIn(bytes: Buffer): Map<string, Buffer[]> {
  const boxes = new Map<string, Buffer[]>();
  for (let at = 0; at < bytes.length; at += bytes.readUInt32BE(at)) {
    const type = bytes.toString('latin1', at + 4, at + 8);
    boxes.set(type, [...(boxes.get(type) ?? []), bytes.subarray(at, at + bytes.readUInt32BE(at))]);
  }
  return boxes;
}

function box(type: string, ...parts: Buffer[]): Buffer {
  const head = Buffer.alloc(8);
  head.writeUInt32BE(8 + parts.reduce((sum, { length }) => sum + length, 0));
  head.write(type, 4, 'latin1');
  return Buffer.concat([head, ...parts]);
}

function withNumber(bytes: Buffer, at: number, value: number): Buffer {
  const changed = Buffer.from(bytes);
  changed.writeUInt32BE(value, at);
  return changed;
}

/** The ranges are seconds of the recording as it played before. */
export function cutRecording(file: string, ranges: readonly Range[]): Buffer {
  const bytes = readFileSync(file);
  const seconds = ranges.reduce((sum, [from, to]) => sum + to - from, 0);
  const [moov = bytes] = boxesIn(bytes).get('moov') ?? [];
  const inMoov = boxesIn(moov.subarray(8));
  const [mvhd = moov] = inMoov.get('mvhd') ?? [];
  const scale = mvhd.readUInt32BE(20);

  function cutTrack(trak: Buffer): Buffer {
    const { tkhd = [], edts = [], mdia = [] } = Object.fromEntries(boxesIn(trak.subarray(8)));
    const [mdhd = trak] = boxesIn((mdia[0] ?? trak).subarray(8)).get('mdhd') ?? [];
    const beganAt = edts[0]?.readInt32BE(28) ?? 0;
    const entries = ranges.map(([from, to]) => {
      const entry = Buffer.alloc(12);
      entry.writeUInt32BE(Math.round((to - from) * scale));
      entry.writeInt32BE(beganAt + Math.round(from * mdhd.readUInt32BE(20)), 4);
      entry.writeUInt32BE(0x10000, 8);
      return entry;
    });
    const list = box('elst', withNumber(Buffer.alloc(8), 4, ranges.length), ...entries);
    return box('trak', ...tkhd.map((head) => withNumber(head, 28, seconds * scale)), box('edts', list), ...mdia);
  }

  const index = box('moov', withNumber(mvhd, 24, seconds * scale), ...(inMoov.get('trak') ?? []).map(cutTrack));
  return Buffer.concat([bytes.subarray(0, bytes.indexOf(moov)), index]);
}
