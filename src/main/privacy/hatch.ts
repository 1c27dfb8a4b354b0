// The cover: an opaque hatch that keeps nothing of what lay under it but its mean colour.
// Decoding and encoding run in the picture library's threads; what is left here gives way after every few rows.

import { randomBytes } from 'node:crypto';
import { setImmediate as giveWay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { crc32, deflate } from 'node:zlib';
import { HATCH_PERIOD, HATCH_WIDTH, hatchColours } from '../../shared/hatch.ts';
import { pixelRect, type Rect, type Size } from '../../shared/rects.ts';
import { loadSharp } from '../pictures/load-sharp.ts';

const PIXELS_AT_A_TIME = 250_000;
/** A third faster than the library's own choice, for files 2 % larger. */
const COMPRESSION_LEVEL = 4;
const VEIL_GREY = 205;
const OWN_GREYS = 32;
const PNG_START = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');

interface Raw extends Size {
  data: Buffer;
  channels: 1 | 3 | 4;
}

async function decode(png: Uint8Array): Promise<Raw> {
  const { data, info } = await (await loadSharp())(png)
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { data, w: info.width, h: info.height, channels: info.channels === 4 ? 4 : 3 };
}

async function encode({ data, w, h, channels }: Raw): Promise<Buffer> {
  return (await loadSharp())(data, { raw: { width: w, height: h, channels } })
    .png({ compressionLevel: COMPRESSION_LEVEL })
    .toBuffer();
}

/** Hands over each row of the rectangle as a view of the picture's own bytes. */
async function eachRow(picture: Raw, [x, top, w, h]: Rect, work: (row: Buffer, y: number) => void): Promise<void> {
  const rowsAtATime = Math.ceil(PIXELS_AT_A_TIME / w);
  for (let y = top; y < top + h; y++) {
    const from = (y * picture.w + x) * picture.channels;
    work(picture.data.subarray(from, from + w * picture.channels), y);
    if ((y - top + 1) % rowsAtATime === 0) await giveWay();
  }
}

async function meanOf(picture: Raw, rect: Rect): Promise<number[]> {
  let [red, green, blue] = [0, 0, 0];
  await eachRow(picture, rect, (row) => {
    for (let at = 0; at < row.length; at += picture.channels) {
      red += row[at] ?? 0;
      green += row[at + 1] ?? 0;
      blue += row[at + 2] ?? 0;
    }
  });
  return [red, green, blue].map((total) => total / (rect[2] * rect[3]));
}

/** The stripes are anchored to the picture, so that covers which touch continue one pattern. */
async function paint(picture: Raw, rect: Rect, mean: number[]): Promise<void> {
  const { base, stripe } = hatchColours(mean);
  const { channels } = picture;
  const pixelAt = (at: number) => [...(at % HATCH_PERIOD < HATCH_WIDTH ? stripe : base), 255].slice(0, channels);
  const twoPeriods = Buffer.from(Array.from({ length: 2 * HATCH_PERIOD }, (_, at) => pixelAt(at)).flat());
  await eachRow(picture, rect, (row, y) => {
    const phase = (rect[0] + y) % HATCH_PERIOD;
    row.fill(twoPeriods.subarray(phase * channels, (phase + HATCH_PERIOD) * channels));
  });
}

const rectsOn = (picture: Size, boxes: readonly Rect[]): Rect[] =>
  boxes.map((box) => pixelRect(box, picture)).filter((rect) => rect !== null);

/** The PNG with every box covered; the very bytes when no box lies on it. */
export async function blurStill(png: Buffer, boxes: readonly Rect[]): Promise<Buffer> {
  if (boxes.length === 0) return png;
  const picture = await decode(png);
  const covers: [Rect, number[]][] = [];
  // All means first: each is of the picture, not of a cover that lies under this one.
  for (const rect of rectsOn(picture, boxes)) covers.push([rect, await meanOf(picture, rect)]);
  if (covers.length === 0) return png;
  for (const [rect, mean] of covers) await paint(picture, rect, mean);
  return encode(picture);
}

function pngChunk(type: string, data: Uint8Array): Buffer {
  const chunk = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)]);
  chunk.writeUInt32BE(data.length);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), chunk.length - 4);
  return chunk;
}

/** Its pixels name greys of a palette, and each of the first has one to itself. A row begins with a zero. */
async function hatchOf({ w, h }: Size): Promise<{ head: Buffer; pixels: Buffer }> {
  const rows: Raw = { w: w + 1, h, channels: 1, data: Buffer.alloc((w + 1) * h) };
  await paint(rows, [1, 0, w, h], Array(3).fill(VEIL_GREY));
  for (let at = 0; at < Math.min(w, OWN_GREYS); at++) rows.data[at + 1] = at;
  const head = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 3, 0, 0, 0]);
  head.writeUInt32BE(w);
  head.writeUInt32BE(h, 4);
  return { head: pngChunk('IHDR', head), pixels: pngChunk('IDAT', await promisify(deflate)(rows.data)) };
}

let usual: ReturnType<typeof hatchOf> | undefined;

function usualHatch() {
  usual ??= hatchOf({ w: 480, h: 270 });
  return usual;
}

/**
 * A picture that shows nothing. No two are equal, so that each can be told from the others. That lies in its colours, of
 * which neither a turn nor the SOP's file takes anything. An edit may need hundreds at once, so only these are made anew.
 */
export async function nothingButHatch(size?: Size): Promise<Buffer> {
  const { head, pixels } = await (size ? hatchOf(size) : usualHatch());
  const own = [...randomBytes(OWN_GREYS)].map((byte) => VEIL_GREY ^ (byte & 15));
  const palette = Array.from({ length: 256 }, (_, grey) => Array(3).fill(own[grey] ?? grey)).flat();
  return Buffer.concat([
    PNG_START,
    head,
    pngChunk('PLTE', Buffer.from(palette)),
    pixels,
    pngChunk('IEND', Buffer.of()),
  ]);
}

/** The PNG under one hatch, but for the boxes. */
export async function coverExcept(png: Buffer, keep: readonly Rect[]): Promise<Buffer> {
  const picture = await decode(png);
  const covered = { ...picture, data: Buffer.alloc(picture.data.length) };
  const whole: Rect = [0, 0, picture.w, picture.h];
  await paint(covered, whole, await meanOf(picture, whole));
  for (const rect of rectsOn(picture, keep).filter(([, , w, h]) => w >= 2 && h >= 2)) {
    await eachRow(picture, rect, (row, y) => row.copy(covered.data, (y * picture.w + rect[0]) * picture.channels));
  }
  return encode(covered);
}
