/*
 * Pins down which picture a step ends up with. Whole manifests go through the frame lookup first,
 * then single steps through the source list, where the order of kinds matters. The last test
 * covers inline data and type fallbacks.
 */
import { expect, test } from 'vitest';
import {
  extForImageMime,
  imageMimeForPath,
  inlineImageDataUri,
  resolveStepFramePaths,
  stepImageSources,
} from './step-image.ts';

/**
 * Paths are a, b, c by position, so an expected letter tells which frame was taken.
 */
const frames = (...fields: object[]) => fields.map((more, at) => ({ original_path: 'abc'[at], ...more }));

// In the last row frame_index 1 beats step_number 3, so the second step gets a, not c.
test.each([
  ['in order, past a header', [{}, { is_section_header: true }, {}, {}], frames({}, {}, {}), ['a', '', 'b', 'c']],
  [
    'a step with its own picture uses up its place',
    [{}, { frame_path: 'own' }, {}],
    frames({}, {}, {}),
    ['a', 'own', 'c'],
  ],
  ['never in order when the counts differ', [{}, null, {}], frames({}, {}), ['', '', '']],
  [
    'by id before number, by the older index before the own number',
    [
      { id: 's', step_number: 1 },
      { step_number: 3, frame_index: 1 },
    ],
    frames({ step_number: 1 }, { step_id: 's' }, { step_number: 3 }),
    ['b', 'a'],
  ],
])('steps find their frames: %s', (_what, steps, original_frames, expected) => {
  expect(resolveStepFramePaths({ steps, original_frames })).toEqual(expected);
});

// An empty image_data is passed over for image_b64, and 'f' is dropped once an edited or inline
// picture exists.
test.each([
  [{ annotated_path: 'n' }, ['annotated', 'frame']],
  [{ edited_path: 'e', annotated_path: 'n' }, ['edited', 'annotated']],
  [{ image_data: '', image_b64: 'QQ==' }, ['inline']],
])('an edited picture hides the captured one: %j', (step, kinds) => {
  expect(stepImageSources(step, 'f').map(({ kind }) => kind)).toEqual(kinds);
});

test('inline pictures and file types are read in both spellings', () => {
  const jpeg = { image_data: 'data:image/jpeg;base64,QQ==' };
  expect(stepImageSources(jpeg, '')).toEqual([{ kind: 'inline', b64: 'QQ==' }]);
  expect([jpeg, { screenshot_b64: 'QQ==' }].map(inlineImageDataUri)).toEqual([
    jpeg.image_data,
    'data:image/png;base64,QQ==',
  ]);
  expect(['a.JPEG', 'a.bmp'].map(imageMimeForPath)).toEqual(['image/jpeg', 'image/png']);
  // Two endings share image/jpeg; the first in the map, .jpg, wins.
  expect(['IMAGE/JPEG', 'image/bmp'].map(extForImageMime)).toEqual(['.jpg', '.png']);
});
