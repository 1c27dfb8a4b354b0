import { expect, test } from 'vitest';
import { cropStyle, stepPictureSource } from './picture.ts';

const FILE = { frame_path: '/work/frames/50% ?.png', image_data: null, image_edited: false };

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

test.each([
  [{ x: 0.25, y: 0.1, width: 0.5, height: 0.5 }, 'scale(2) translate(-25%, -10%)'],
  [{ y: 0.5, width: 0 }, 'scale(1) translate(0%, -50%)'],
  [{ x: 0, width: 1 }, undefined],
  [null, undefined],
])('the crop %j is framed by %s', (crop, transform) => {
  expect(cropStyle(crop)?.transform).toBe(transform);
});
