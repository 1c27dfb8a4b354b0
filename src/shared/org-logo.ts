// An organisation's logo travels as a small data URL. Only its header is read here; it is decoded in the sandbox.

export const LOGO_MAX_BYTES = 46_080;
export const LOGO_MAX_SIDE = 4000;
export const LOGO_MAX_PIXELS = LOGO_MAX_SIDE * LOGO_MAX_SIDE;
/**
 * 46,080 bytes make 61,440 base64 characters, so this leaves room for the prefix and bounds the
 * text before it is matched and decoded.
 */
const DATA_URL_MAX = 70_000;
const DATA_URL = /^data:image\/(png|webp);base64,([A-Za-z0-9+/]+={0,2})$/;
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n';

type Size = [width: number, height: number];

const textAt = (bytes: Uint8Array, from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to));
/**
 * The offset and length matter when `bytes` views a part of a larger buffer.
 */
const numbersIn = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export const looksLikePng = (bytes: Uint8Array): boolean => bytes.length >= 33 && textAt(bytes, 0, 8) === PNG_SIGNATURE;

function pngSize(bytes: Uint8Array): Size | null {
  if (!looksLikePng(bytes) || textAt(bytes, 12, 16) !== 'IHDR') return null;
  // PNG numbers are big-endian, which is what `getUint32` reads by default.
  return [numbersIn(bytes).getUint32(16), numbersIn(bytes).getUint32(20)];
}

function webpSize(bytes: Uint8Array): Size | null {
  if (bytes.length < 30 || textAt(bytes, 0, 4) !== 'RIFF' || textAt(bytes, 8, 12) !== 'WEBP') return null;
  const at = (offset: number) => numbersIn(bytes).getUint32(offset, true);
  // RIFF counts what follows its first eight bytes, so a file cut short or with bytes added fails
  // here.
  if (at(4) !== bytes.length - 8) return null;
  const tag = textAt(bytes, 12, 16);
  // Each side is stored in 24 bits, less one: 4000 as 3999. The height starts at byte 27, but four
  // bytes from there would overrun a 30-byte file, so it is read from 26 and shifted.
  if (tag === 'VP8X') return [(at(24) & 0xffffff) + 1, (at(26) >>> 8) + 1];
  if (tag === 'VP8L' && bytes[20] === 0x2f) return [(at(21) & 0x3fff) + 1, ((at(21) >>> 14) & 0x3fff) + 1];
  // Here the sides are stored as they are, without the "less one", so a zero can come out;
  // `logoBytes` refuses it.
  if (tag === 'VP8 ' && textAt(bytes, 23, 26) === '\x9d\x01\x2a') return [at(26) & 0x3fff, (at(26) >>> 16) & 0x3fff];
  return null;
}

/** The picture in a logo's data URL, or null when the value is no logo. */
export function logoBytes(value: unknown): Uint8Array | null {
  const [, format, payload] = (typeof value === 'string' && value.length <= DATA_URL_MAX && DATA_URL.exec(value)) || [];
  // The pattern does not check the length, and `atob` throws on some wrong ones; this gives null
  // instead.
  if (!payload || payload.length % 4 !== 0) return null;
  const decoded = atob(payload);
  const bytes = new Uint8Array(decoded.length).map((_, index) => decoded.charCodeAt(index));
  if (bytes.length > LOGO_MAX_BYTES) return null;
  const size = format === 'png' ? pngSize(bytes) : webpSize(bytes);
  return size?.every((side) => side >= 1 && side <= LOGO_MAX_SIDE) ? bytes : null;
}
