/*
 * Encodes real pictures with sharp, wraps them as data URLs and checks which of them `logoBytes`
 * gives back byte for byte and which it answers with null. Each row supplies an encoder, so PNG
 * and the different WebP header layouts meet the same limits.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { logoBytes } from './org-logo.ts';

const picture = (width: number, alpha = 1) =>
  sharp({ create: { width, height: 2, channels: 4, background: { r: 9, g: 99, b: 9, alpha } } });
const dataUrl = (format: string, bytes: Buffer) => `data:image/${format};base64,${bytes.toString('base64')}`;

test.each<[string, string, (width: number) => Promise<Buffer>]>([
  ['a PNG', 'png', (width) => picture(width).png().toBuffer()],
  ['a lossy WebP', 'webp', (width) => picture(width).removeAlpha().webp().toBuffer()],
  ['a lossless WebP', 'webp', (width) => picture(width).webp({ lossless: true }).toBuffer()],
  ['a WebP with transparency', 'webp', (width) => picture(width, 0.5).webp().toBuffer()],
])('%s is a logo up to 4,000 pixels wide, and only under its own name', async (_, format, make) => {
  const widest = await make(4000);
  expect(logoBytes(dataUrl(format, widest))).toEqual(new Uint8Array(widest));
  expect(logoBytes(dataUrl(format, await make(4001)))).toBeNull();
  expect(logoBytes(dataUrl(format === 'png' ? 'webp' : 'png', widest))).toBeNull();
  // One byte short of the 30 that the WebP reader needs, and below the PNG reader's 33.
  expect(logoBytes(dataUrl(format, widest.subarray(0, 29)))).toBeNull();
  // The added bytes alone use up `LOGO_MAX_BYTES`, however small the picture is.
  expect(logoBytes(dataUrl(format, Buffer.concat([widest, Buffer.alloc(46_080)])))).toBeNull();
  expect(logoBytes(`${dataUrl(format, widest)}A`)).toBeNull();
});
