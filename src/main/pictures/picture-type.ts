// The kinds of picture that are taken from outside, known by their first bytes and never by their name.

export type PictureType = 'png' | 'jpeg' | 'webp';

export function sniffImageType(bytes: Uint8Array): PictureType | null {
  if (bytes.length < 12) return null;
  const head = String.fromCharCode(...bytes.subarray(0, 12));
  if (head.startsWith('\x89PNG\r\n\x1a\n')) return 'png';
  if (head.startsWith('\xff\xd8\xff')) return 'jpeg';
  return head.startsWith('RIFF') && head.endsWith('WEBP') ? 'webp' : null;
}

/** How many pixels a PNG or WebP says that it has. A JPEG, which a browser decodes at the size it needs, has 0. */
export function pixelsToUnpack(head: Buffer): number {
  const type = sniffImageType(head);
  if (type === 'png' && head.length >= 24) return head.readUInt32BE(16) * head.readUInt32BE(20);
  if (type !== 'webp' || head.length < 30) return 0;
  const kind = head.toString('latin1', 12, 16);
  if (kind === 'VP8X') return (head.readUIntLE(24, 3) + 1) * (head.readUIntLE(27, 3) + 1);
  if (kind === 'VP8 ') return (head.readUInt16LE(26) & 0x3fff) * (head.readUInt16LE(28) & 0x3fff);
  const sides = head.readUInt32LE(21);
  return ((sides & 0x3fff) + 1) * (((sides >>> 14) & 0x3fff) + 1);
}

/** Of a cleaned picture, which is one of these two. */
export const mediaTypeOf = (bytes: Uint8Array): 'image/jpeg' | 'image/png' =>
  sniffImageType(bytes) === 'jpeg' ? 'image/jpeg' : 'image/png';

/** A PNG that is no larger can stay one, whatever it shows. */
const SMALL_BYTES = 100_000;
export const PHOTO_JPEG = Object.freeze({ quality: 92, chromaSubsampling: '4:4:4' });

/**
 * A photo takes a fraction of the room as a JPEG. A screenshot doesn't, and stays as sharp as it is. As a PNG the one
 * takes over a byte a pixel and the other a tenth.
 */
export const isPhoto = (clean: Uint8Array, { width, height }: { width: number; height: number }): boolean =>
  sniffImageType(clean) === 'jpeg' || clean.length > Math.max(SMALL_BYTES, (width * height) / 2);
