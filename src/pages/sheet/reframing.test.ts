/*
 * Checks how wheel steps, zooms about a point and drags change a framing, including one that is
 * still null. A framing's width is the inverse of its zoom, so a larger width shows the picture
 * smaller.
 */
import { expect, test } from 'vitest';
import { wholeFraming } from '../../shared/framing.ts';
import { panCrop, wheelZoomCrop, zoomCropAt } from './reframing.ts';

const close = (values: Record<string, number>) =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, expect.closeTo(value, 9)]));
const HALF = { x: 0.2, y: 0.1, width: 0.5, height: 0.5 };

// A delta of 0 counts as zooming in: zoom 2 becomes 2.1. Widths 0.2 and 4 are already at the
// limits, zoom 5 and 0.25, and stay.
test.each([
  [null, 120, { x: 0, width: 1 / 0.9 }],
  [HALF, 0, { x: 0.4 / 2.1, y: 0.2 / 2.1, width: 1 / 2.1, height: 1 / 2.1 }],
  [{ ...HALF, width: 0.2 }, -1, { x: 0.2, width: 0.2 }],
  [{ ...HALF, width: 4 }, 1, { x: 0.2, width: 4 }],
])('the wheel takes %j with a delta of %d to %j', (from, deltaY, to) => {
  expect(wheelZoomCrop(from, deltaY, 1920, 1080)).toMatchObject(close(to));
});

test.each([2, 0.1, 100, 0, Number.NaN])(
  'zooming by %d keeps the point of a portrait picture under the pointer',
  (factor) => {
    const tall = 900 / 1600 / (16 / 9);
    const { x, y, width, height } = zoomCropAt(HALF, factor, 0.3, 0.8, 900, 1600);
    // The height comes from the width and the picture's shape, not from `HALF.height`, hence 0.8 ·
    // 0.5 · tall.
    expect({ x: x + 0.3 * width, y: y + 0.8 * height }).toEqual(close({ x: 0.35, y: 0.1 + 0.4 * tall }));
    expect(width).toBeCloseTo(factor ? Math.min(4, Math.max(0.2, 0.5 / factor)) : 0.5);
  },
);

test('the picture follows a drag from where it was pressed', () => {
  const pressed = { ...HALF, x: 0.3 };
  expect(panCrop(HALF, 160, -90, 800, 1000, 1000)).toMatchObject(close({ x: 0.1, y: 0.15625 }));
  // Only the corner comes from `pressed`: 0.3 - 160 · 0.5 / 800 = 0.2.
  expect(panCrop(HALF, 160, -90, 800, 1000, 1000, pressed)).toMatchObject(close({ x: 0.2, y: 0.15625 }));
});

// Its whole framing lies below the usual zoom minimum of 0.25, so that framing itself becomes the
// limit.
test('a very tall picture that nobody has framed is never enlarged by zooming out', () => {
  const whole = wholeFraming(800, 12000);
  expect(zoomCropAt(null, 0.5, 0.5, 0.5, 800, 12000)).toEqual(close({ ...whole }));
  expect(zoomCropAt(null, 2, 0.5, 0.5, 800, 12000).width).toBeCloseTo(whole.width / 2);
});
