// A picture as plain rows of red, green and blue bytes.

import type { Rect, Size } from '../../shared/rects.ts';
import { loadSharp } from '../pictures/load-sharp.ts';

export interface RgbPicture extends Size {
  data: Uint8Array;
}

/** A picture of more than `maxPixels` comes back smaller; `full` is its own size. */
export async function decodeRgb(file: string, maxPixels = Infinity): Promise<RgbPicture & { full: Size }> {
  const picture = (await loadSharp())(file);
  const { width, height } = await picture.metadata();
  const scale = Math.sqrt(maxPixels / (width * height));
  const side = (length: number) => Math.max(1, Math.floor(length * scale));
  if (scale < 1) picture.resize(side(width), side(height), { fit: 'fill' });
  // On white, as a page shows it: what is clear is often black beneath, like the letters on it.
  const plain = picture.flatten({ background: '#fff' }).toColourspace('srgb');
  const { data, info } = await plain.raw().toBuffer({ resolveWithObject: true });
  if (info.channels !== 3) throw new Error('unexpected image format');
  return { data, w: info.width, h: info.height, full: { w: width, h: height } };
}

export async function resized(picture: RgbPicture, { w, h }: Size, degrees = 0): Promise<RgbPicture> {
  if (w === picture.w && h === picture.h && degrees === 0) return picture;
  const raw = (await loadSharp())(picture.data, { raw: { width: picture.w, height: picture.h, channels: 3 } });
  return { w, h, data: await raw.rotate(degrees).resize(w, h, { fit: 'fill', kernel: 'linear' }).raw().toBuffer() };
}

export function cutOut(picture: RgbPicture, [x, y, w, h]: Rect): RgbPicture {
  const data = new Uint8Array(w * h * 3);
  for (let row = 0; row < h; row++) {
    const from = ((y + row) * picture.w + x) * 3;
    data.set(picture.data.subarray(from, from + w * 3), row * w * 3);
  }
  return { data, w, h };
}

/** A model's input: the blue, green and red planes, `width` wide. `scale` turns a byte of a plane into its value. */
export function planesOf(
  { data, w, h }: RgbPicture,
  width: number,
  scale: (byte: number, plane: number) => number,
  planes = new Float32Array(3 * width * h),
) {
  for (let plane = 0; plane < 3; plane++) {
    const values = Float32Array.from({ length: 256 }, (_, byte) => scale(byte, plane));
    for (let y = 0, from = 2 - plane; y < h; y++) {
      const row = (plane * h + y) * width;
      for (let x = 0; x < w; x++, from += 3) planes[row + x] = values[data[from] ?? 0] ?? 0;
    }
  }
  return planes;
}
