// Makes a PNG of the pixels that the PDF library has decoded, or a JPEG of a photo. Large pictures are thinned out first.

import { fieldsOf, integerOrNull } from '../../../../shared/plain.ts';
import { loadSharp } from '../../../pictures/load-sharp.ts';
import { isPhoto, PHOTO_JPEG } from '../../../pictures/picture-type.ts';
import { IMPORT_IMAGE_CAPS, IMPORT_PDF_MAX_IMAGE_PIXELS } from '../import-records.ts';
import type { EncodingTrace } from './read-trace.ts';

const MAX_SOURCE_SIDE = 20_000;
const MAX_DIMENSION = 2200;
const KIND_GRAY = 1;
/** By the library's number for the kind of pixel. */
const CHANNELS = [undefined, 1, 3, 4] as const;

interface Pixels {
  width: number;
  height: number;
  channels: 1 | 3 | 4;
  data: Uint8Array | Uint8ClampedArray;
  /** Black and white, eight pixels to a byte, each row filled up to whole bytes. */
  packed?: boolean;
}

const guessKind = (bytesPerPixel: number) => (bytesPerPixel >= 4 ? 3 : bytesPerPixel >= 3 ? 2 : KIND_GRAY);

function readPixels(picture: unknown): Pixels | null {
  const { data, kind: statedKind, ...size } = fieldsOf(picture);
  const [width, height] = [integerOrNull(size.width) ?? 0, integerOrNull(size.height) ?? 0];
  if (!(data instanceof Uint8Array || data instanceof Uint8ClampedArray) || Math.min(width, height) < 1) return null;
  if (Math.max(width, height) > MAX_SOURCE_SIDE || width * height > IMPORT_PDF_MAX_IMAGE_PIXELS) return null;

  const kind = integerOrNull(statedKind) ?? guessKind(data.length / (width * height));
  const channels = CHANNELS[kind];
  if (channels === undefined) return null;
  const packed = kind === KIND_GRAY && data.length === Math.ceil(width / 8) * height;
  return packed || data.length >= width * height * channels ? { width, height, channels, data, packed } : null;
}

/** Takes every n-th pixel of every n-th row. */
function thinnedOut(source: Pixels): Pixels {
  const { channels, packed } = source;
  const factor = Math.ceil(Math.max(source.width, source.height) / MAX_DIMENSION);
  if (factor === 1 && !packed) return source;
  const width = Math.max(1, Math.floor(source.width / factor));
  const height = Math.max(1, Math.floor(source.height / factor));
  const rowBytes = packed ? Math.ceil(source.width / 8) : source.width * channels;
  const sample = packed
    ? (row: number, x: number) => ((source.data[row + (x >> 3)] ?? 0) & (0x80 >> (x & 7)) ? 255 : 0)
    : (row: number, x: number, channel: number) => source.data[row + x * channels + channel] ?? 0;

  const data = new Uint8Array(width * height * channels);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (let channel = 0; channel < channels; channel++)
        data[at++] = sample(y * factor * rowBytes, x * factor, channel);
    }
  }
  return { width, height, channels, data };
}

/** Null for what is no usable picture, or too large. */
export async function encodePicture(painted: unknown, trace: EncodingTrace = {}): Promise<Buffer | null> {
  const pixels = readPixels(painted);
  if (!pixels) return null;
  const { data, width, height, channels } = thinnedOut(pixels);
  trace.d = [width, height];
  trace.n = -1;
  const sharp = await loadSharp();
  const raw = sharp(data.subarray(0, width * height * channels), { raw: { width, height, channels } });
  const png = await raw.png().toBuffer();
  const picture = isPhoto(png, { width, height })
    ? await raw.flatten({ background: 'white' }).jpeg(PHOTO_JPEG).toBuffer()
    : png;
  trace.n = picture.length;
  return picture.length <= IMPORT_IMAGE_CAPS.pdf.maxImageBytes ? picture : null;
}
