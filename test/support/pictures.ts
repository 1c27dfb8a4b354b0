// Small pictures for tests, and the real frame cache without a browser behind it.

import path from 'node:path';
import sharp from 'sharp';
import { createFrameCache } from '../../src/main/pictures/frame-cache.ts';
import { type Decode, pictureError } from '../../src/main/pictures/pixels.ts';
import { tempFolder } from './temp-folder.ts';

/**
 * Paints pictures of one colour with sharp, reads a single pixel back, and builds a frame cache
 * whose decoder runs sharp in this process.
 */
interface Plain {
  width?: number;
  height?: number;
  color?: string;
  format?: 'png' | 'jpeg' | 'webp' | 'gif';
}

export function plainPicture({ width = 32, height = 18, color = 'red', format = 'png' }: Plain = {}): Promise<Buffer> {
  return sharp({ create: { width, height, channels: 3, background: color } })
    .toFormat(format)
    .toBuffer();
}

/** Red, green and blue at a point. */
export async function colorAt(picture: Uint8Array | string, x: number, y: number): Promise<number[]> {
  // Alpha is dropped before the raw bytes are taken, so the default red PNG gives [255, 0, 0].
  return [...(await sharp(picture).extract({ left: x, top: y, width: 1, height: 1 }).removeAlpha().raw().toBuffer())];
}

/**
 * An opaque RGB picture also comes out with four bytes a pixel: 32 × 18 gives 2304. Errors of
 * sharp are rethrown through `pictureError`, with their message kept.
 */
export const decodeInProcess: Decode = (bytes) =>
  sharp(bytes)
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
    .then(
      ({ data, info: { width, height } }) => ({ width, height, data }),
      (error) => Promise.reject(pictureError(error.message)),
    );

export const testPictures = () =>
  createFrameCache({ dir: path.join(tempFolder(), 'cache'), decode: decodeInProcess, progress() {}, print() {} });
