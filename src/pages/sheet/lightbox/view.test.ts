/*
 * Checks the view arithmetic as pure functions, without a DOM. Zooms and pans must end inside the
 * limits, and a whole picture must be centred in the frame. The last table ties both presentations
 * together through their mappings.
 */
import { expect, test } from 'vitest';
import {
  clampView,
  framingMap,
  HOME_VIEW,
  letterboxMap,
  letterboxRect,
  panView,
  viewOfFraming,
  viewPointToPicture,
  ZOOM_STEP,
  zoomViewAt,
} from './view.ts';

const TWICE = { scale: 2, x: -0.5, y: -0.5 };

// An offset stays between 1 - scale and 0, so at scale 2 a pan of -3 from -0.5 stops at -1.
// Zooming 1.1 out by 1.25 gives 0.88, which is held at 1 and so becomes the home view.
test.each([
  [clampView({ scale: 10, x: 0.5, y: -20 }), { scale: 8, x: 0, y: -7 }],
  [clampView({ scale: Number.NaN, x: -1, y: Number.NaN }), HOME_VIEW],
  [zoomViewAt(HOME_VIEW, 2), TWICE],
  [zoomViewAt(HOME_VIEW, 2, 0, 0), { scale: 2, x: 0, y: 0 }],
  [zoomViewAt(TWICE, 0), TWICE],
  [zoomViewAt({ scale: 1.1, x: -0.1, y: 0 }, 1 / ZOOM_STEP), HOME_VIEW],
  [panView(TWICE, -3, 0), { ...TWICE, x: -1 }],
  [panView(HOME_VIEW, -0.2, 0.2), HOME_VIEW],
])('the picture always covers the frame (%#)', (view, expected) => {
  expect(view).toEqual(expected);
});

test.each([
  [
    { w: 1000, h: 1000 },
    { x: 0.21875, y: 0, w: 0.5625, h: 1 },
  ],
  [
    { w: 3200, h: 900 },
    { x: 0, y: 0.25, w: 1, h: 0.5 },
  ],
  [
    { w: 0, h: 0 },
    { x: 0, y: 0, w: 1, h: 1 },
  ],
])('a picture of %j lies whole at %j', (size, rect) => {
  expect(letterboxRect(size)).toEqual(rect);
});

test.each([
  [
    { w: 1920, h: 1080 },
    { x: 0.1, y: 0.2, width: 0.25 },
  ],
  [
    { w: 900, h: 1600 },
    { x: 0, y: 0, width: 1 },
  ],
  [
    { w: 1000, h: 1000 },
    { x: 0.4, y: 0.5, width: 0.5 },
  ],
])('of %j the editor first shows just the framing %j', (size, corner) => {
  // `framingMap` ignores this height and derives its own from the width.
  const framing = { ...corner, height: 1 };
  // Both mappings are linear on each axis, so two agreeing corners prove the whole region.
  for (const at of [0, 1]) {
    const framed = viewPointToPicture(HOME_VIEW, framingMap(framing, size), at, at);
    const whole = viewPointToPicture(viewOfFraming(framing, size), letterboxMap(letterboxRect(size)), at, at);
    expect(whole).toEqual({ x: expect.closeTo(framed.x, 9), y: expect.closeTo(framed.y, 9) });
  }
});
