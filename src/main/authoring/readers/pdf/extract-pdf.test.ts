import sharp from 'sharp';
import { expect, test } from 'vitest';
import { makePdf, plainPixels } from '../../../../../test/support/office-files.ts';
import { colorAt } from '../../../../../test/support/pictures.ts';
import { encodeImageToPng } from './encode-picture.ts';
import { extractPdfWithImages } from './extract-pdf.ts';

test('each page is one line, followed by its pictures; a scan in black and white is one too', async () => {
  const scan = { width: 10, height: 2, bilevel: true, pixels: Uint8Array.of(0xff, 0x00, 0x00, 0x40) };
  const pages = [
    { lines: ['Open  the', 'valve'], pictures: [plainPixels(4, 3, [200, 0, 0])] },
    {},
    { pictures: [scan] },
  ];
  const { text, images } = await extractPdfWithImages(makePdf(pages));

  expect(text).toBe('Open the valve\n\n[SCREENSHOT 1]\n\n\n[SCREENSHOT 2]\n');
  const [photo = '', scanned = ''] = images.map(({ imageBytes }) => imageBytes);
  expect(await colorAt(photo, 3, 2)).toEqual([200, 0, 0]);
  const greyAt = async (x: number, y: number) => (await colorAt(scanned, x, y))[0];
  expect([await greyAt(7, 0), await greyAt(8, 0), await greyAt(8, 1), await greyAt(9, 1)]).toEqual([255, 0, 0, 255]);
});

test('past the cap the text is still read', async () => {
  const logo = plainPixels(2, 2, [0, 0, 0]);
  const pages = Array.from({ length: 100 }, (_, at) => ({ lines: [`Page ${at + 1}`], pictures: [logo] }));
  const { text, images, imagesSkipped } = await extractPdfWithImages(makePdf(pages));
  expect([images.length, imagesSkipped, text.endsWith('Page 99\nPage 100')]).toEqual([80, 1, true]);
});

test.each([
  [{ width: 4400, height: 10 }, [2200, 5]],
  [{ width: 4401, height: 10 }, [1467, 3]],
  [{ width: 2200, height: 10 }, [2200, 10]],
  [{ width: 20_001, height: 10 }, null],
  [{ width: 1000, height: 100, kind: 3 }, null],
  [{ width: 10, height: 10, kind: 7 }, null],
])('the picture %o becomes a PNG of %o', async (picture, size) => {
  const png = await encodeImageToPng({ ...picture, data: new Uint8Array(picture.width * picture.height) });
  const made = png && (await sharp(png).metadata());
  expect(made && [made.width, made.height]).toEqual(size);
});
