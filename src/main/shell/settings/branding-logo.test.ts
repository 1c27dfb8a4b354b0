import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { shellRig } from '../../../../test/support/shell-rig.ts';

/**
 * Signature first, then zeros, so the size alone decides which check a logo fails.
 */
const png = (size: number) => Uint8Array.from({ length: size }, (_, at) => [137, 80, 78, 71, 13, 10, 26, 10][at] ?? 0);
const sanitizeImage = async (bytes: Uint8Array) =>
  bytes.length > 8 ? Buffer.from('clean') : Promise.reject(new Error('no'));

test('the logo is stored only as the decoder gave it back', async () => {
  const { launched, userData } = shellRig({ sanitizeImage });
  const logoPath = path.join(userData, 'branding', 'logo.png');
  expect(await launched().ask('branding-set-logo', { bytes: png(262_144) })).toEqual({ ok: true, logoPath });
  expect(readFileSync(logoPath, 'utf8')).toBe('clean');
  await launched().ask('branding-clear-logo');
  expect(readdirSync(path.dirname(logoPath))).toEqual([]);
});

// Each case gets one check further than a simpler fault would: one byte over the limit, one
// signature byte short, then a full signature that the decoder rejects.
test.each([
  ['No bytes provided', 'a text'],
  ['Logo exceeds 256 KB', png(262_145)],
  ['Logo must be a PNG image', png(7)],
  ['That image could not be read', png(8)],
])('%s', async (error, bytes) => {
  expect(await shellRig({ sanitizeImage }).launched().ask('branding-set-logo', { bytes })).toEqual({
    ok: false,
    error,
  });
});
