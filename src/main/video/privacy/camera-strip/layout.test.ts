/*
 * Draws small screens with sharp and checks which part `layoutFor` would cut away as a camera
 * strip or a corner tile, and that `applyCrop` then leaves no camera in the picture. Camera tiles
 * are the only coloured areas, so `showsCamera` can find a leftover by colour alone. Strips are
 * tested through stills, and moving tiles through made-up thumbs whose cells flicker. The last
 * test checks `meetingOnly` on a plain keyframe, without pictures.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { seeded } from '../../../../../test/support/seeded.ts';
import { THUMB_H, THUMB_W } from '../../../../shared/recording.ts';
import type { Rect } from '../../../../shared/rects.ts';
import { applyCrop, WHOLE } from './crop.ts';
import { layoutFor, meetingOnly, sameStrip } from './layout.ts';

const [W, H] = [640, 360];
const random = seeded(7);
type Paint = [Rect, 'camera' | 'text' | number];

/** A camera's tile is red noise, and everything else is grey. */
function picture(ground: number, paints: Paint[]): Promise<Buffer> {
  const data = Buffer.alloc(W * H * 3, ground);
  // Later paints cover earlier ones, so a window has to come before the tile that lies on it.
  for (const [[left, top, w, h], paint] of paints) {
    for (let y = top; y < top + h; y++) {
      for (let x = left; x < left + w; x++) {
        // Text is imitated by light dashes, 8 pixels wide in every 12 and 4 rows high in every 20,
        // counted from the picture's corner.
        const grey = typeof paint === 'number' ? paint : y % 20 < 4 && x % 12 < 8 ? 200 : ground;
        data.set(paint === 'camera' ? [255, 60 + random() * 100, 60] : [grey, grey, grey], (y * W + x) * 3);
      }
    }
  }
  return sharp(data, { raw: { width: W, height: H, channels: 3 } })
    .png()
    .toBuffer();
}

async function showsCamera(png: Buffer): Promise<boolean> {
  const data = await sharp(png).raw().toBuffer();
  // Grey has equal red and blue, while a camera pixel has 255 and 60. The step of three relies on
  // a picture without alpha.
  return data.some((red, at) => at % 3 === 0 && red !== data[at + 2]);
}

const column = (x: number): Paint[] => [40, 140, 240].map((y) => [[x, y, 110, 80], 'camera']);
const row = (y: number): Paint[] => [100, 260, 420].map((x) => [[x, y, 120, 60], 'camera']);
const MEETINGS: Record<string, Paint[]> = {
  right: [[[10, 30, 480, 300], 240], ...column(516)],
  left: [[[150, 30, 480, 300], 240], ...column(14)],
  top: [[[80, 90, 480, 260], 240], ...row(10)],
  bottom: [[[80, 10, 480, 260], 240], ...row(290)],
};
const meeting = (side: string) => picture(30, MEETINGS[side] ?? []);
const look = (stills: Buffer[], thumbs: ReturnType<typeof flickering> = []) =>
  layoutFor({ thumbs, start: 0, end: 30, stills });

/**
 * Two thumbs a second, so 40 of them reach 19.5 s. Cells in the area vary from 100 to 105 and the
 * rest stay at 240; one cell stands for 10 by 10 pixels.
 */
function flickering([left, top, w, h]: Rect, count = 40) {
  const isLive = (x: number, y: number) => x >= left && x < left + w && y >= top && y < top + h;
  return Array.from({ length: count }, (_, at) => ({
    t: at / 2,
    px: new Uint8Array(THUMB_W * THUMB_H).map((_, cell) =>
      isLive((cell % THUMB_W) * 10, Math.floor(cell / THUMB_W) * 10) ? 100 + random() * 6 : 240,
    ),
  }));
}

test.each(Object.keys(MEETINGS))('a strip on the %s is cut off, and the shared screen kept', async (side) => {
  const still = await meeting(side);
  // The stills are drawn separately, so their noise differs. The third can't be decoded and must
  // not spoil the result of the other two.
  const layout = await look([still, await meeting(side), Buffer.from('no picture')]);
  expect(layout?.strip).toBe(side);
  const kept = await applyCrop(still, layout?.crop);
  expect(await showsCamera(kept)).toBe(false);
  // The shared window is 480 wide in all four pictures. For a strip on the top or bottom too, the
  // crop must therefore reach the window's sides, not just clear the tiles.
  expect((await sharp(kept).metadata()).width).toBe(480);
  expect(await sameStrip(await meeting(side), still, layout)).toBe(true);
  expect(await sameStrip(await picture(240, []), still, layout)).toBe(false);
});

test('a strip that only half of the stills show is none', async () => {
  expect(await look([await meeting('right'), await picture(240, [])])).toBeNull();
});

// The bar has a dark ground and rows of marks at one side, much like a strip, but no camera tile.
test('a dark program with a side bar is left whole', async () => {
  const program = await picture(30, [
    [[0, 0, 120, 360], 40],
    [[10, 20, 90, 320], 'text'],
    [[150, 20, 470, 320], 'text'],
  ]);
  expect(await look([program, program])).toBeNull();
});

test('a tile over a corner is cut off, up to the border of the window under it', async () => {
  const tile: Rect = [540, 10, 90, 70];
  const still = await picture(240, [
    [[500, 0, 140, 360], 120],
    [tile, 'camera'],
  ]);
  const layout = await look([still], flickering(tile));
  // The tile starts at 540, but the cut is made at the window's border at 500, which leaves 500 /
  // 640 = 0.78 of the width.
  expect(layout).toEqual({ crop: { ...WHOLE, x1: 500 / W }, strip: null, live: 1, corner: 'top right' });
  expect(await showsCamera(await applyCrop(still, layout?.crop))).toBe(false);
});

// The brief case uses the same corner tile as the test above, with thumbs for only 9.5 s. Cutting
// the large area would leave 300 of 640 pixels, or 0.47 of the width, less than the 0.55 that a
// crop must keep.
test.each<[string, Rect, number]>([
  ['in the middle', [280, 150, 80, 60], 40],
  ['seen too briefly', [540, 10, 90, 70], 20],
  ['that would take most of the picture', [300, 0, 340, 360], 40],
])('a moving area %s is not cut', async (_, area, count) => {
  expect(await look([], flickering(area, count))).toBeNull();
});

// An action 3.5 s before the keyframe is too far off to count, but one 2.5 s before it does. With
// a crop that ends at 0.75, the box lies in the part already cut off, so the answer turns to
// false.
test('a camera’s change shows only the meeting unless it lies in the strip, or something was done near it', () => {
  const keyframe = { t: 10, camera: true, box: { x0: 520, y0: 40, x1: 620, y1: 120 } };
  expect(meetingOnly(keyframe, [6.5])).toBe(true);
  expect(meetingOnly(keyframe, [7.5])).toBe(false);
  expect(meetingOnly(keyframe, [], { ...WHOLE, x1: 0.75 })).toBe(false);
  expect(meetingOnly({ ...keyframe, camera: false }, [])).toBe(false);
});
