/*
 * Checks which source wins for a step's picture and how its URL is written, with embedded data
 * before a file.
 */
import { expect, test } from 'vitest';
import { stepPictureSource } from './picture.ts';

const FILE = { frame_path: '/work/frames/50% ?.png', image_data: null, image_edited: false };

// An edited step without an `edited_path` gives null although its `frame_path` is set: the
// captured file must not show.
test.each([
  [FILE, 'http://frame.ostrel.localhost/%2Fwork%2Fframes%2F50%25%20%3F.png?2026-03-01T10%3A00'],
  [{ ...FILE, image_data: 'abc' }, 'data:image/png;base64,abc'],
  [{ ...FILE, image_data: 'data:image/jpeg;base64,abc', image_edited: true }, 'data:image/jpeg;base64,abc'],
  [{ ...FILE, image_data: '', image_edited: true }, null],
  [{ ...FILE, image_edited: true, edited_path: '/b.png' }, 'http://frame.ostrel.localhost/%2Fb.png?2026-03-01T10%3A00'],
  [{ ...FILE, frame_path: '' }, null],
])('the picture of %j is %s', (step, source) => {
  expect(stepPictureSource(step, '2026-03-01T10:00')).toBe(source);
});
