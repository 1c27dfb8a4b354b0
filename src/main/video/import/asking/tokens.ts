// What a request will cost, guessed before it is sent.

import type { VideoAiRequest } from './request.ts';

const MAX_IMAGE_TOKENS = 1850;
const CHARS_PER_TOKEN = 2.5;
const PIXELS_PER_TOKEN = 750;
/** Of base64. Our own JPEGs tell their size long before that. */
const HEAD_CHARS = 8192;

export interface Size {
  width: number;
  height: number;
}

export const textTokens = (text: string): number => Math.ceil(text.length / CHARS_PER_TOKEN);

export const imageTokens = (size: Size | null): number =>
  size && size.width > 0 && size.height > 0
    ? Math.ceil((size.width * size.height) / PIXELS_PER_TOKEN)
    : MAX_IMAGE_TOKENS;

export function fitInside({ width, height }: Size, edge: number): Size {
  const scale = Math.min(1, edge / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

const startsFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);

export function jpegSize(bytes: Buffer): Size | null {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return null;
  for (let at = 2; at + 9 < bytes.length; ) {
    const marker = bytes.readUInt8(at + 1);
    if (bytes[at] !== 0xff) at++;
    else if (startsFrame(marker)) return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    else at += hasNoLength(marker) ? 2 : 2 + bytes.readUInt16BE(at + 2);
  }
  return null;
}

export function estimateTokens({ system, content }: Pick<VideoAiRequest, 'system' | 'content'>): number {
  const costs = content.map((block) =>
    block.type === 'text'
      ? textTokens(block.text)
      : imageTokens(jpegSize(Buffer.from(block.source.data.slice(0, HEAD_CHARS), 'base64'))),
  );
  return costs.reduce((sum, cost) => sum + cost, textTokens(system));
}
