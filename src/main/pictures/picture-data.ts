// A picture's file also says who took it, where and with what, and may hold notes or a small copy of it. None of that
// enters an SOP. What stays is what it takes to show the picture as it was: its colours, and which side is up.

import { crc32 } from 'node:zlib';
import { EXIF, orientationIn, UPRIGHT } from './orientation.ts';
import { hasNoLength } from './picture-size.ts';
import { sniffImageType } from './picture-type.ts';

/** Beside the pixels' own chunks, which begin with a capital. */
const PNG_KEPT = 'tRNS gAMA cHRM sRGB iCCP sBIT cICP mDCV cLLI bKGD pHYs acTL fcTL fdAT'.split(' ');
const WEBP_KEPT = ['VP8X', 'VP8 ', 'VP8L', 'ALPH', 'ANIM', 'ANMF', 'ICCP'];
const WEBP_HAS_EXIF = 0x08;
const WEBP_HAS_XMP = 0x04;
const JPEG_KEPT = [
  { marker: 0xe0, head: 'JFIF\0' },
  { marker: 0xe2, head: 'ICC_PROFILE\0' },
  { marker: 0xee, head: 'Adobe' },
];
const APP1 = 0xe1;
const SCAN = 0xda;
const END = 0xd9;

const begins = (data: Buffer, text: string) => data.toString('latin1', 0, text.length) === text;

/** The shortest note that says only which side is up; none for an upright picture. */
function noteOf(exif: Buffer): Buffer | null {
  const orientation = orientationIn(exif);
  return orientation === UPRIGHT
    ? null
    : Buffer.from([0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]);
}

function pngChunk(type: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(data.length + 12);
  chunk.writeUInt32BE(data.length);
  chunk.write(type, 4, 'latin1');
  data.copy(chunk, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8);
  return chunk;
}

function* pngParts(png: Buffer): Generator<Buffer> {
  yield png.subarray(0, 8);
  for (let at = 8, type = ''; type !== 'IEND' && at + 12 <= png.length; ) {
    const end = at + 12 + png.readUInt32BE(at);
    type = png.toString('latin1', at + 4, at + 8);
    const note = type === 'eXIf' ? noteOf(png.subarray(at + 8, end - 4)) : null;
    if (note) yield pngChunk(type, note);
    else if (/^[A-Z]/.test(type) || PNG_KEPT.includes(type)) yield png.subarray(at, end);
    at = end;
  }
}

function webpChunk(type: string, data: Buffer): Buffer {
  const chunk = Buffer.alloc(8 + data.length + (data.length % 2));
  chunk.write(type, 'latin1');
  chunk.writeUInt32LE(data.length, 4);
  data.copy(chunk, 8);
  return chunk;
}

function* webpChunks(webp: Buffer): Generator<Buffer> {
  for (let at = 12; at + 8 <= webp.length; ) {
    const type = webp.toString('latin1', at, at + 4);
    const length = webp.readUInt32LE(at + 4);
    const data = webp.subarray(at + 8, at + 8 + length);
    const note = type === 'EXIF' ? noteOf(begins(data, String(EXIF)) ? data.subarray(EXIF.length) : data) : null;
    if (note) yield webpChunk(type, note);
    else if (WEBP_KEPT.includes(type)) yield webpChunk(type, data);
    at += 8 + length + (length % 2);
  }
}

function* webpParts(webp: Buffer): Generator<Buffer> {
  const chunks = [...webpChunks(webp)];
  const head = Buffer.from(webp.subarray(0, 12));
  head.writeUInt32LE(4 + Buffer.concat(chunks).length, 4);
  yield head;
  const hasNote = chunks.some((chunk) => begins(chunk, 'EXIF'));
  for (const chunk of chunks) {
    if (begins(chunk, 'VP8X')) {
      const flags = chunk.readUInt8(8) & ~(WEBP_HAS_EXIF | WEBP_HAS_XMP);
      chunk.writeUInt8(flags | (hasNote ? WEBP_HAS_EXIF : 0), 8);
    }
    yield chunk;
  }
}

/** Where the next marker stands after compressed pixels, in which an FF is followed by a zero or counts a restart. */
function endOfScan(jpeg: Buffer, from: number): number {
  for (let at = jpeg.indexOf(0xff, from); at !== -1; at = jpeg.indexOf(0xff, at + 1)) {
    const next = jpeg[at + 1] ?? 0;
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at;
  }
  return jpeg.length;
}

function keptSegment(segment: Buffer): Buffer | null {
  const marker = segment.readUInt8(1);
  const data = segment.subarray(4);
  const isNote = marker === APP1 && begins(data, String(EXIF));
  const note = isNote ? noteOf(data.subarray(EXIF.length)) : null;
  if (note) return Buffer.concat([Buffer.from([0xff, APP1, 0, 2 + EXIF.length + note.length]), EXIF, note]);
  const isData = (marker >= 0xe0 && marker <= 0xef) || marker === 0xfe;
  const isKept = JPEG_KEPT.some((kept) => kept.marker === marker && begins(data, kept.head));
  return isData && !isKept ? null : segment;
}

function* jpegParts(jpeg: Buffer): Generator<Buffer> {
  yield jpeg.subarray(0, 2);
  for (let at = jpeg.indexOf(0xff, 2); at !== -1 && at + 4 <= jpeg.length; at = jpeg.indexOf(0xff, at)) {
    const marker = jpeg.readUInt8(at + 1);
    if (marker === END) break;
    if (marker === 0xff || hasNoLength(marker)) {
      at += marker === 0xff ? 1 : 2;
      continue;
    }
    const end = at + 2 + jpeg.readUInt16BE(at + 2);
    const segment = keptSegment(jpeg.subarray(at, end));
    if (segment) yield segment;
    at = marker === SCAN ? endOfScan(jpeg, end) : end;
    if (marker === SCAN) yield jpeg.subarray(end, at);
  }
  yield Buffer.from([0xff, END]);
}

const PARTS = { png: pngParts, webp: webpParts, jpeg: jpegParts };

/** The very bytes when there is nothing to take out, or when it is no picture. */
export function withoutData(picture: Buffer): Buffer {
  const type = sniffImageType(picture);
  if (!type) return picture;
  const bare = Buffer.concat([...PARTS[type](picture)]);
  return bare.equals(picture) ? picture : bare;
}
