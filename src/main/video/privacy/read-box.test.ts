/*
 * Runs the clipping test and the second reading on made-up lines, with a stub for the reader that
 * notes the size of each crop it gets, so that enlarging and cleaning up show without real text
 * reading.
 */
import { readdirSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { plainPicture } from '../../../../test/support/pictures.ts';
import { lineOf } from '../../../../test/support/privacy-review.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { clipsText, readBox } from './read-box.ts';

test('a box clips a word from a tenth of it', () => {
  const reading = { lines: [lineOf('abcdefghij', 0)] };
  expect([5, 6].map((width) => clipsText(reading, [10, 0, width, 40]))).toEqual([false, true]);
});

test('a low box is read enlarged, without the words that its edges cut, and leaves no file', async () => {
  const folder = tempFolder({ 'still.png': await plainPicture({ width: 200, height: 100 }) });
  const sizes: unknown[] = [];
  async function read([file]: readonly string[]) {
    const { width, height } = await sharp(file).metadata();
    sizes.push([width, height]);
    return [{ lines: [lineOf('Jane Doe overhangingtheedge', 0), lineOf('below', 4)], clarity: { clear: true } }];
  }
  const still = path.join(folder, 'still.png');
  // With 6 pixels of margin the crop is 42 by 32; 80 / 32 rounds up to 3, hence 126 by 96 below.
  expect(await readBox({ read }, still, [20, 20, 30, 20])).toEqual(['Jane Doe']);
  // From 197 only 3 pixels are left, so the reader isn't called.
  expect(await readBox({ read }, still, [203, 20, 30, 20])).toEqual([]);
  expect(sizes).toEqual([[126, 96]]);
  expect(readdirSync(folder)).toEqual(['still.png']);
});
