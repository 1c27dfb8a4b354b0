// How large a picture says that it is, without decoding it.

import { EXIF, orientationIn } from './orientation.ts';
import { sniffImageType } from './picture-type.ts';

export interface PictureSize {
  width: number;
  height: number;
}

/**
 * Orientations 5 to 8 turn a picture by a quarter, which swaps its width and height.
 */
const FIRST_ON_ITS_SIDE = 5;

/**
 * C4, C8 and CC lie within the range but start no frame, so no size follows them.
 */
const startsFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
/** Of these markers, nothing follows. */
export const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

/** As its pixels are stored. */
export function jpegSize(bytes: Buffer): PictureSize | null {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return null;
  // The furthest byte read is at + 8, the end of the width, so the bound keeps each read inside
  // the buffer.
  for (let at = 2; at + 9 < bytes.length; ) {
    const marker = bytes.readUInt8(at + 1);
    if (bytes[at] !== 0xff) at++;
    else if (startsFrame(marker)) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    else at += hasNoLength(marker) ? 2 : 2 + bytes.readUInt16BE(at + 2);
  }
  return null;
}

function liesOnItsSide(jpeg: Buffer): boolean {
  const exif = jpeg.subarray(0, 2 ** 16).indexOf(EXIF);
  return exif !== -1 && orientationIn(jpeg.subarray(exif + EXIF.length, exif + 2 ** 16)) >= FIRST_ON_ITS_SIDE;
}

/** Of a PNG or JPEG, as it is shown. */
export function pictureSize(bytes: Uint8Array): PictureSize | null {
  // A view of the same memory, not a copy.
  const picture = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const type = sniffImageType(picture);
  if (type === 'png' && picture.length >= 24)
    return { width: picture.readUInt32BE(16), height: picture.readUInt32BE(20) };
  // A WebP gets null here, which the decoder's caller has to treat as a size unknown.
  const size = type === 'jpeg' ? jpegSize(picture) : null;
  // A JPEG stored as 90 × 50 with orientation 6 is reported as 50 × 90.
  return size && liesOnItsSide(picture) ? { width: size.height, height: size.width } : size;
}
