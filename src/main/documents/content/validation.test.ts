/*
 * Feeds malformed edits and new SOPs to the two validators and compares the whole sentence they
 * answer, so a change of wording fails here too. The rows also fix the order of the tests, since a
 * validator names only the first problem it meets. Odd values that must pass are checked for null.
 */
import { expect, test } from 'vitest';
import { MAX_STEPS, validateEditPayload, validateNewDocument } from './validation.ts';

const stepsOf = (count: number) => Array.from({ length: count }, () => ({}));

// Each row gives an edit and the end of its message. The row with 7 has MAX_STEPS + 1 entries, so
// it proves that the count is tested before any single step.
test.each<[unknown, string]>([
  [[], ': the edit was malformed.'],
  [{ overview: 5 }, ': a text field was malformed.'],
  [{ warnings: 'hot' }, ': warnings must be a list.'],
  [{ meta: [] }, ': its details were malformed.'],
  [{ steps: {} }, ': its steps were malformed.'],
  [{ steps: [7, ...stepsOf(MAX_STEPS)] }, ': too many steps.'],
  [{ steps: [{}, null] }, ' (step 2 is not an object).'],
  [{ steps: [{ notes: 1, frame_path: 1 }] }, ' (step 1: notes must be text).'],
  [{ steps: [{ frame_path: 'a\0b' }] }, ' (step 1: frame_path is malformed).'],
  [{ steps: [{ image_data: 'data:image/png,AAAA' }] }, ' (step 1: image_data must be a data:image/... URI).'],
  [{ steps: [{ photo_removed: 'yes' }] }, ' (step 1: photo_removed must be true or false).'],
  [{ steps: [{ annotations: {} }] }, ' (step 1: annotations must be a list).'],
  [{ steps: [{ crop_hint: { x: '1' } }] }, ' (step 1: crop_hint.x must be a finite number).'],
])('edit %# is refused', (data, ending) => {
  expect(validateEditPayload(data)).toBe(`The document could not be saved${ending}`);
});

test('what is odd but harmless passes', () => {
  const odd = [
    { image_data: '' },
    { image_data: 'DATA:IMAGE/PNG;BASE64,AA' },
    { crop_hint: { x: 2, y: -1 }, id: null },
  ];
  // With the odd steps included this makes exactly MAX_STEPS, the largest number that passes.
  expect(validateEditPayload({ title: null, steps: [...odd, ...stepsOf(MAX_STEPS - odd.length)] })).toBeNull();
});

test.each<[unknown, string | null]>([
  [null, 'No document was assembled.'],
  [{}, 'The assembled document has no steps list.'],
  [{ steps: [{ frame_path: 3 }] }, 'The assembled document is malformed (step 1: frame_path).'],
  [{ steps: [], original_frames: {} }, 'The assembled document has a malformed frame list.'],
  [{ steps: [{ crop_hint: null }] }, null],
])('new SOP %#', (document, problem) => {
  expect(validateNewDocument(document)).toBe(problem);
});
