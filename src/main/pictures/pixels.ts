// Raw pixels, which are all that is kept of a picture from outside, and the ways in which getting them can fail.

import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import { loadSharp } from './load-sharp.ts';

export const DEFAULT_MAX_PIXELS = 100_000_000;
export const JPEG_QUALITY = 95;

/** Four bytes a pixel (RGBA), rows from the top. */
export interface Pixels {
  width: number;
  height: number;
  data: Uint8Array;
}

export interface DecodeOptions {
  maxPixels?: number;
  /** A longer picture comes back smaller. */
  longestSide?: number;
}
export type Decode = (bytes: Uint8Array, options?: DecodeOptions) => Promise<Pixels>;

export const NOT_ACCEPTED = 'not an image type Ostrel accepts';

export const pictureError = (reason: string) => codedError('EPICTURE', reason);

const IN_WORDS: Record<string, string> = {
  [NOT_ACCEPTED]: 'is not a PNG, JPEG or WebP picture',
  'too large': 'is too large',
  'image size refused': 'is too large',
  'decode timed out': 'took too long to read',
};

/** The sentence for a picture that could not be cleaned; null for any other failure. */
export function pictureSentence(name: string, error: unknown): string | null {
  if (errorCode(error) !== 'EPICTURE') return null;
  return `${name} ${IN_WORDS[errorMessage(error)] ?? 'is damaged and can’t be read'}.`;
}

export function checkSize({ width, height }: Omit<Pixels, 'data'>, maxPixels: number): void {
  const isSide = (length: number) => Number.isInteger(length) && length >= 1;
  if (!isSide(width) || !isSide(height) || width * height > maxPixels) throw pictureError('image size refused');
}

function checkPixels(pixels: Pixels, maxPixels: number): Pixels {
  checkSize(pixels, maxPixels);
  if (pixels.data.length !== pixels.width * pixels.height * 4) throw pictureError('pixel data refused');
  return pixels;
}

/** Nothing of the file survives but its pixels. */
export async function reencode(
  bytes: Uint8Array,
  as: 'png' | 'jpeg',
  { decode, maxPixels = DEFAULT_MAX_PIXELS, longestSide }: DecodeOptions & { decode: Decode },
): Promise<Buffer> {
  const [pixels, sharp] = await Promise.all([decode(bytes, { maxPixels, longestSide }), loadSharp()]);
  const { width, height, data } = checkPixels(pixels, maxPixels);
  const picture = sharp(data, { raw: { width, height, channels: 4 } });
  return (as === 'png' ? picture.png() : picture.jpeg({ quality: JPEG_QUALITY })).toBuffer();
}
