/*
 * Checks which window bounds may stay, shown by null, and where the others are put, on two 1000 by
 * 700 screens side by side. The third area is empty and must not be chosen.
 */
import { expect, test } from 'vitest';
import { fakeDesktop, fakeWindow } from '../../../../test/support/fake-desktop.ts';
import { bringBack, placeOnScreen } from './window-placement.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const AREAS = [rect(0, 0, 1000, 700), rect(1000, 0, 1000, 700), rect(0, 0, 0, 0)];

// A strip of 120 pixels is enough: from -680 a width of 800 reaches x 120, from -681 only 119. At
// x 600 each screen holds 400 pixels of the window, and the first one wins.
test.each([
  ['on a screen', rect(10, 10, 800, 400), null],
  ['with just enough strip to grab', rect(-680, 10, 800, 400), null],
  ['narrow, but wholly visible', rect(0, 10, 100, 400), null],
  ['with a pixel too little to grab', rect(-681, 10, 800, 400), rect(100, 100, 800, 400)],
  ['with its strip above the second screen', rect(1100, -40, 800, 400), rect(1100, 100, 800, 400)],
  ['equally on both, strip above them', rect(600, -40, 800, 400), rect(100, 100, 800, 400)],
  ['too large, on an unplugged screen', rect(5000, 0, 1200, 900), rect(0, 0, 1000, 700)],
])('a window %s', (_, bounds, placed) => {
  expect(placeOnScreen(bounds, AREAS)).toEqual(placed);
});

test('a minimised window on an unplugged screen comes back', () => {
  const window = Object.assign(fakeWindow(), { minimised: true, bounds: rect(-3000, 0, 920, 780) });
  expect(bringBack(window, fakeDesktop().desktop.screens)).toEqual({ restored: true, moved: true });
  expect(window).toMatchObject({ minimised: false, focused: true, bounds: rect(500, 100, 920, 780) });
});
