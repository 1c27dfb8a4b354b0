/*
 * Checks when a keyframe at 300 s counts as a screen action. Thumbs come every half second and are
 * black, except the one at 300 and an earlier one that may show the same.
 */
import { expect, test } from 'vitest';
import { screenActions } from './novelty.ts';

/** A black thumb whose last block has that brightness. */
const showing = (level: number) =>
  Uint8Array.from({ length: 64 * 36 }, (_, at) => (at % 64 >= 56 && at >= 64 * 30 ? level : 0));

// Thumbs from 120 up to 297 s are compared: 180 is among them, 60 is too old and 298 too recent.
test.for([
  { name: 'a screen last seen two minutes ago', seenAt: 180, level: 99, flat: 1, action: false },
  { name: 'a screen last seen four minutes ago', seenAt: 60, level: 99, flat: 1, action: true },
  { name: 'a screen that built up just now', seenAt: 298, level: 99, flat: null, action: true },
  { name: 'one block that differs by 8', seenAt: 300, level: 8, flat: 0.3, action: true },
  { name: 'one block that differs by 7', seenAt: 300, level: 7, flat: 1, action: false },
  { name: 'a new camera picture', seenAt: 300, level: 99, flat: 0.29, action: false },
])('$name', async ({ seenAt, level, flat, action }) => {
  const times = Array.from({ length: 601 }, (_, at) => at / 2);
  const thumbs = times.map((t) => ({ t, px: showing(t === 300 || t === seenAt ? level : 0) }));
  expect(await screenActions([{ t: 300, flat }], thumbs)).toMatchObject([{ t: 300, action }]);
});
