/*
 * Checks that a picture stripped of its notes still shows as before. One sample photo with an
 * author, a place, a colour profile and a turn is encoded in three formats, and its pixels and
 * metadata are compared before and after.
 */
import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { withoutData } from './picture-data.ts';

const NAME = 'Rosalind Przybylska';

/** A lying photo in a wide colour space, that says who took it. */
const photo = (): Sharp =>
  sharp({ create: { width: 90, height: 50, channels: 3, background: '#c34' } })
    .withExif({ IFD0: { Artist: NAME }, IFD3: { GPSLatitude: '53/1 33/1 0/1' } })
    .withIccProfile('p3')
    .withMetadata({ orientation: 6 });

test.for([
  ['jpeg', () => photo().jpeg({ progressive: true })],
  ['png', () => photo().png()],
  ['webp', () => photo().webp()],
] as const)('a %s keeps its pixels, its colours and which side is up, and nothing else', async ([, made]) => {
  const picture = await made().toBuffer();
  expect(picture.includes(NAME)).toBe(true);
  // The name also stands behind the picture's end, where no chunk or segment holds it.
  const bare = withoutData(Buffer.concat([picture, Buffer.from(NAME)]));
  expect(bare.includes(NAME)).toBe(false);
  const [before, after] = await Promise.all([picture, bare].map((bytes) => sharp(bytes).metadata()));
  expect(after).toMatchObject({ orientation: 6, icc: before?.icc });
  // The note that remains has 26 bytes, or 32 with the Exif head.
  expect(after?.exif?.length).toBeLessThan(40);
  const [was, is] = await Promise.all([picture, bare].map((bytes) => sharp(bytes).raw().toBuffer()));
  expect(is).toEqual(was);
  // `toBe` asks for the same Buffer, not an equal one.
  expect(withoutData(bare)).toBe(bare);
});
