// What a request will cost, guessed before it is sent.

import { jpegSize } from '../../../pictures/picture-size.ts';
import type { VideoAiRequest } from './request.ts';

/**
 * Charged when a picture's size is unknown or zero; it does not cap a size that is known.
 */
const MAX_IMAGE_TOKENS = 1850;
const CHARS_PER_TOKEN = 2.5;
const PIXELS_PER_TOKEN = 750;
/** Of base64. Our own JPEGs tell their size long before that. */
const HEAD_CHARS = 8192;

export interface ImageSize {
  width: number;
  height: number;
}

export const textTokens = (text: string): number => Math.ceil(text.length / CHARS_PER_TOKEN);

/**
 * A picture of 1000 by 750 counts as 1000 tokens.
 */
export const imageTokens = (size: ImageSize | null): number =>
  size && size.width > 0 && size.height > 0
    ? Math.ceil((size.width * size.height) / PIXELS_PER_TOKEN)
    : MAX_IMAGE_TOKENS;

/**
 * Shrinks but never enlarges: 1920 by 1080 with an edge of 960 gives 960 by 540. Very thin
 * pictures keep at least one pixel each way.
 */
export function fitInside({ width, height }: ImageSize, edge: number): ImageSize {
  const scale = Math.min(1, edge / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

export function estimateTokens({ system, content }: Pick<VideoAiRequest, 'system' | 'content'>): number {
  // Only the head of each picture is decoded. HEAD_CHARS is a multiple of four, so the cut falls
  // between whole base64 groups.
  const costs = content.map((block) =>
    block.type === 'text'
      ? textTokens(block.text)
      : imageTokens(jpegSize(Buffer.from(block.source.data.slice(0, HEAD_CHARS), 'base64'))),
  );
  return costs.reduce((sum, cost) => sum + cost, textTokens(system));
}
