/*
 * Checks which crop wins for a step and what happens to one that is refused. Each row gives a
 * frame, the model's proposal and the expected crop on a 1920 by 1080 display, and the source in
 * the result shows whose choice was taken. A last test covers the path without a model.
 */
import { expect, test } from 'vitest';
import { manualCrop, stepCrop } from './step-crop.ts';
import type { SubmitFrame } from './submit-frames.ts';

const SCREEN = { width: 1920, height: 1080 };
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const crop = (source: string, ...sides: Parameters<typeof box>) => ({ ...box(...sides), source });
const WHOLE = crop('default', 0, 0, 1, 1);
/**
 * The empty bytes do no harm, as the crop is worked out from the recorded numbers and never from
 * the picture.
 */
const frameOf = (given: Partial<SubmitFrame>) => ({ index: 1, png_bytes: new Uint8Array(), ...given });

// In the display row the crop is as wide as the window, 1000 / 1920 = 0.5208, and 562.5 high.
// Centred on y = 700 it would leave the window, so its top moves up to 800 - 562.5 = 237.5, which
// is 0.2199 of 1080.
test.each<[string, Partial<SubmitFrame>, unknown, object]>([
  [
    'the user’s, even beyond the edge',
    { crop_hint: crop('user', -0.2, 0, 1.4, 1) },
    box(0, 0, 0.5, 0.5),
    crop('user', -0.2, 0, 1.4, 1),
  ],
  ['not the user’s when it is absurd', { crop_hint: crop('user', 99, 0, 1, 1) }, null, WHOLE],
  ['not the capture’s beyond the edge', { crop_hint: crop('capture', 0.9, 0, 0.5, 1) }, null, WHOLE],
  [
    'one inside the window on a display',
    { window_bounds: box(0, 0, 1000, 800), mouse_x: 200, mouse_y: 700 },
    null,
    crop('capture', 0, 0.2199, 0.5208, 0.5208),
  ],
  [
    'a band of a window',
    { capture_mode: 'window', window_bounds: box(5, 5, 1000, 1000), mouse_x: 500, mouse_y: 900 },
    null,
    crop('capture', 0, 0.4375, 1, 0.5625),
  ],
  [
    'the model’s for an area, made 16:9',
    { capture_mode: 'selection', mouse_x: 0 },
    box(0, 0, 0.2, 1),
    crop('model', 0, 0, 1, 1),
  ],
  [
    'the model’s for an upload, also in words',
    {},
    'Here: {"x":"0.1","y":0,"width":0.2,"height":1}',
    crop('model', 0.1, 0, 0.2, 1),
  ],
  ['not the model’s beyond the edge', {}, box(0.5, 0.5, 0.6, 0.6), WHOLE],
  ['not the model’s with a side missing', {}, { x: 0, y: 0, width: 1 }, WHOLE],
])('a step shows %s', (_, frame, proposed, shown) => expect(stepCrop(frameOf(frame), proposed, SCREEN)).toEqual(shown));

// This display is 16:10, so the result also shows that the fallback is not cut to 16:9.
test('without a model, a display that is known by nothing else is shown whole', () => {
  expect(manualCrop(frameOf({}), { width: 1920, height: 1200 })).toEqual(WHOLE);
});
