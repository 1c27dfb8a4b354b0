/*
 * Runs `framePicture` on generated pictures and one real screenshot, then reads the pixels of the
 * result instead of comparing stored images. `extentOf` finds the box around the pixels that a
 * test is looking for, which gives the place of the picture, of a mark or of a label's box. The
 * tests cover the crop's geometry, marks, orientation, output format and label text.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { colorAt, plainPicture } from '../../../../test/support/pictures.ts';
import { framePicture } from './frame-picture.ts';

const SCREENSHOT = path.join(import.meta.dirname, '../../../../docs/reader.png');
const RED_MARK = [0xe5, 0x48, 0x4d];

/** The canvas's size, then the left, top, width and height of the pixels that `counts`. */
async function extentOf(png: Uint8Array, counts = (pixel: Buffer) => pixel[3] === 255): Promise<number[]> {
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  // The edges start inside out, so the first counted pixel sets all four. `right` stays 0 when
  // none counts, and then just the canvas's size is returned.
  let [left, top, right, bottom] = [info.width, info.height, 0, 0];
  const pixel = Buffer.alloc(4);
  for (let at = 0; at < data.length / 4; at++) {
    pixel.writeUInt32BE(data.readUInt32BE(at * 4));
    if (!counts(pixel)) continue;
    const [x, y] = [at % info.width, Math.floor(at / info.width)];
    // Right and bottom are exclusive, hence the + 1: a single pixel measures 1 × 1.
    [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x + 1), Math.max(bottom, y + 1)];
  }
  return [info.width, info.height, ...(right > 0 ? [left, top, right - left, bottom - top] : [])];
}

// In the last row the crop is 8 × 3840 = 30720 wide and is held to 2560, a scale of 1/12. The
// picture shrinks to 320 × 180, and its offsets of 7680 and 2160 become 640 and 180. A row with
// two numbers expects no picture on the canvas at all.
test.each([
  [160, 100, null, [178, 100, 9, 0, 160, 100]],
  [160, 100, { width: 1, source: 'capture' }, [178, 100, 9, 0, 160, 100]],
  [160, 100, { width: 1, source: 'user' }, [160, 90, 0, 0, 160, 90]],
  [160, 80, { width: 'wide' }, [160, 90, 0, 0, 160, 80]],
  [80, 1200, null, [2133, 1200, 1027, 0, 80, 1200]],
  [1000, 800, { x: -0.1, width: 1 }, [1000, 563, 100, 0, 900, 563]],
  [1000, 800, { x: 0.75, y: 0.9, width: 0.5 }, [500, 281, 0, 0, 250, 80]],
  [100, 80, { x: 2, width: 1 }, [100, 56]],
  [3840, 2160, { x: -2, y: -1, width: 8 }, [2560, 1440, 640, 180, 320, 180]],
])('a picture of %i × %i under the crop %j', async (width, height, crop, expected) => {
  expect(await extentOf(await framePicture(await plainPicture({ width, height }), crop, [], 'en'))).toEqual(expected);
});

// The mark's corner is at pixel 500, 400 of the picture. The first crop starts at 250, 200, which
// leaves 250, 200. The last is 5120 wide and is halved: (500 + 1000) / 2 = 750 and (400 + 800) / 2
// = 600.
test.each([
  [{ x: 0.25, y: 0.25, width: 0.5 }, 250, 200],
  [{ x: -0.1, y: 0, width: 1 }, 600, 400],
  [{ x: -1, y: -1, width: 5.12 }, 750, 600],
])('a mark stays on its pixel under the crop %j', async (crop, x, y) => {
  const picture = await plainPicture({ width: 1000, height: 800, color: 'white' });
  // The first two marks are malformed and must be passed over without failing the picture.
  const marks = [null, { type: 'rect', x: 'left' }, { type: 'rect', x: 50, y: 50, w: 10, h: 5, color: 'red' }];
  const framed = await framePicture(picture, crop, marks, 'en');
  expect([await colorAt(framed, x, y), await colorAt(framed, x + 8, y + 8)]).toEqual([RED_MARK, [255, 255, 255]]);
});

test('marks are whole to their edges, and one outside the crop draws nothing', async () => {
  const picture = await plainPicture({ width: 1200, height: 675, color: 'black' });
  const marked = async (mark: object) =>
    extentOf(await framePicture(picture, null, [{ color: 'red', ...mark }], 'en'), ([red = 0]) => red > 120);
  // The ellipse's box is 120 × 135 at 120, 135. Its stroke of 24 reaches 12 past each side, hence
  // 144 × 159 at 108, 123; an overlay cut too tightly would give less.
  expect(await marked({ type: 'ellipse', x: 10, y: 20, w: 10, h: 20, size: 15 })).toEqual([
    1200, 675, 108, 123, 144, 159,
  ]);
  expect(await marked({ type: 'pen', points: [10, 20, 30, 20, 20, 40] })).toEqual([1200, 675, 118, 133, 244, 139]);
  expect(await marked({ type: 'line', x1: 105, y1: 5, x2: 110, y2: 50 })).toEqual([1200, 675]);
});

test('a phone’s upright photo that nobody has framed is there from top to bottom', async () => {
  const turned = await sharp(await plainPicture({ width: 320, height: 160 }))
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toBuffer();
  // A JPEG has no transparency, so low green tells the picture from its white margins.
  const isRed = ([, green = 0]: Buffer) => green < 128;
  expect(await extentOf(await framePicture(turned, null, [], 'en'), isRed)).toEqual([569, 320, 204, 0, 160, 320]);
});

test('a photo leaves as a JPEG on white, a screenshot as it is', async () => {
  const grain = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  // The noise makes this count as a photo although its bytes are a PNG. Pixel 5, 5 lies in the
  // left margin.
  const photo = sharp({ create: { width: 300, height: 400, channels: 3, background: 'grey', noise: grain } });
  const framed = await framePicture(await photo.png().toBuffer(), null, [], 'en');
  expect([(await sharp(framed).metadata()).format, await colorAt(framed, 5, 5)]).toEqual(['jpeg', [255, 255, 255]]);
  const screenshot = await framePicture(await readFile(SCREENSHOT), null, [], 'en');
  expect((await sharp(screenshot).metadata()).format).toBe('png');
});

test('a label is drawn in our own faces, whatever was pasted into it, in a box as wide as its text', async () => {
  const picture = await plainPicture({ width: 800, height: 450, color: 'black' });
  const labelled = (text: string) =>
    framePicture(picture, null, [{ type: 'text', x: 10, y: 50, text, color: 'amber' }], 'en');
  const boxWidth = async (text: string) => (await extentOf(await labelled(text), ([red = 0]) => red > 120))[4] ?? 0;
  // At 800 × 450 the font size is 16, and each of the four characters is as wide as that.
  // Subtracting the empty label's box cancels the padding.
  expect((await boxWidth('保存する')) - (await boxWidth(''))).toBe(4 * 16);
  expect(await boxWidth('iiii')).toBeLessThan((await boxWidth('WWWW')) / 2);
  // Both texts are equally wide, so a difference must come from the glyphs themselves; one
  // placeholder for all would fail here.
  expect(await labelled('保存')).not.toEqual(await labelled('削除'));
  // Control characters, a lone surrogate and markup must not break the SVG or empty the label.
  expect(await boxWidth('a\v\0\ud800 <b> & \ufffe🧤<')).toBeGreaterThan(60);
});
