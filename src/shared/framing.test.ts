/*
 * Checks which stored values count as a framing, and that the default window holds pictures of any
 * shape whole at 16:9.
 */
import { expect, test } from 'vitest';
import { framingOf, userCrop, wholeFraming } from './framing.ts';

const WHOLE = { x: 0, y: 0, width: 1, height: 1 };

// The same whole window is null from a capture but kept from a user, so `source` decides.
test.each([
  ['nothing stored', null, null],
  ['all of the picture', { ...WHOLE, source: 'capture' }, null],
  ['no number', { width: 'wide' }, null],
  ['what the user has taken off', userCrop(null), null],
  ['the top of a screenshot', { ...WHOLE, height: 0.9, source: 'capture' }, { ...WHOLE, height: 0.9 }],
  ['all of it, as users stored it before', { ...WHOLE, source: 'user' }, WHOLE],
  ['a width of 0', { x: 0.5, width: 0 }, { ...WHOLE, x: 0.5 }],
])('%s is a framing only when it leaves something out', (_, hint, framing) => {
  expect(framingOf(hint)).toEqual(framing);
});

test.each([
  [1600, 900],
  [3000, 4000],
  [800, 12000],
  [5000, 300],
])('a picture of %i × %i lies whole in its frame', (pictureWidth, pictureHeight) => {
  // For 3000 × 4000 the window is about 2.37 wide and 1 high, with x near -0.69.
  const { x, y, width, height } = wholeFraming(pictureWidth, pictureHeight);
  expect([x <= 0, y <= 0, x + width >= 1, y + height >= 1 - 1e-9]).toEqual([true, true, true, true]);
  expect((width * pictureWidth) / (height * pictureHeight)).toBeCloseTo(16 / 9);
  // One side is exactly filled, so the window is no larger than needed.
  expect(Math.min(width, height)).toBeCloseTo(1);
});
