// The cover: an opaque hatch that keeps nothing of what lay under it but its mean colour.
// Decoding and encoding run in the picture library's threads; what is left here gives way after every few rows.

import { setImmediate as giveWay } from 'node:timers/promises';
import { HATCH_PERIOD, HATCH_WIDTH, hatchColours } from '../../shared/hatch.ts';
import { pixelRect, type Rect, type Size } from '../../shared/rects.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import { JPEG_QUALITY } from '../pictures/pixels.ts';

const PIXELS_AT_A_TIME = 250_000;
/** A third faster than the library's own choice, for files 2 % larger. */
const COMPRESSION_LEVEL = 4;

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

async function encode({ data, w, h, channels }: Raw, asJpeg = false): Promise<Buffer> {
  const picture = (await loadSharp())(data, { raw: { width: w, height: h, channels } });
  return asJpeg
    ? picture.jpeg({ quality: JPEG_QUALITY }).toBuffer()
    : picture.png({ compressionLevel: COMPRESSION_LEVEL }).toBuffer();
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
export async function blurStill(png: Buffer, boxes: readonly Rect[], asJpeg = false): Promise<Buffer> {
  if (boxes.length === 0) return png;
  const picture = await decode(png);
  const covers: [Rect, number[]][] = [];
  // All means first: each is of the picture, not of a cover that lies under this one.
  for (const rect of rectsOn(picture, boxes)) covers.push([rect, await meanOf(picture, rect)]);
  if (covers.length === 0) return png;
  for (const [rect, mean] of covers) await paint(picture, rect, mean);
  return encode(picture, asJpeg);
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
