/*
 * These tests hand manifests with screenshot markers to `attachDocxImages`, which rewrites the
 * steps in place and returns a map from step to picture. They therefore look both at the changed
 * manifest and at the map. The last one turns to the upload budget, which numbers the markers of
 * several files so that they don't collide.
 */
import { expect, test } from 'vitest';
import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import type { ImportedImage } from './import-records.ts';
import { isImportWarning, SKIPPED_WARNING } from './import-warnings.ts';
import { attachDocxImages } from './place-pictures.ts';
import { createUploadBudget } from './upload-budget.ts';

/**
 * The one byte of each picture is its index, so pictures differ in content as well as in number.
 */
const images = (...indexes: number[]) =>
  indexes.map(
    (index): ImportedImage => ({
      type: 'image',
      index,
      contentType: 'image/png',
      size: 1,
      imageBytes: Buffer.of(index),
    }),
  );

test('each picture stays at its own step, a further one right after it, and one without a marker after the last', () => {
  // Number 99 has no picture, so its marker just goes. Picture 3 is named by two steps and stays
  // with both, for doubles are only dropped within one step.
  const steps = [
    { instruction: 'Plain' },
    { instruction: 'Open [screenshot  3] it', notes: '[SCREENSHOT 1]\nFigure 1: the lid\n[SCREENSHOT 99]' },
    { instruction: 'Again', notes: 'Slowly.\n\n[SCREENSHOT 3]\n\nThen wait.\n[SCREENSHOT 5]' },
  ];
  const document: StoredManifest = { steps };
  const { attached, unmatched } = attachDocxImages(document, images(1, 2, 3, 5, 6));
  const shown = stepsOf(document).map((step) => [
    step.step_number,
    step.instruction,
    step.notes,
    step.image_caption,
    attached.get(step)?.index,
  ]);
  // Picture 2 is named nowhere and follows picture 1, the nearest lower number; 6 follows 5
  // likewise. A caption of `''` marks a step made for a picture, while a written step without a
  // caption keeps `undefined`.
  expect(shown).toEqual([
    [1, 'Plain', undefined, undefined, undefined],
    [2, 'Open it', '', undefined, 3],
    [3, '', 'Figure 1: the lid', '', 1],
    [4, '', '', '', 2],
    [5, 'Again', 'Slowly.', undefined, 3],
    [6, 'Then wait.', '', '', 5],
    [7, '', '', '', 6],
  ]);
  expect([unmatched, document.warnings]).toEqual([0, undefined]);
});

test('a caption stays with its own picture, and that of a picture that was left out among the notes', () => {
  // The instruction already makes steps for 1 and 2, so their markers in the notes only hand over
  // captions. Picture 3 is missing, and its caption falls to the last step.
  const notes = ['[SCREENSHOT 1]', 'Figure 1: the lid', '[SCREENSHOT 2]', 'Figure 2: the rotor', '[SCREENSHOT 3]'];
  const step = { instruction: '[SCREENSHOT 1] [SCREENSHOT 2]', notes: [...notes, 'Figure 3: the key'].join('\n') };
  const document: StoredManifest = { steps: [step] };
  attachDocxImages(document, images(1, 2));
  expect(document.steps).toMatchObject([
    { notes: 'Figure 1: the lid' },
    { notes: 'Figure 2: the rotor\nFigure 3: the key' },
  ]);
});

test('a picture that an instruction or its caption names twice is shown once', () => {
  const caption = { instruction: 'Turn it.', image_caption: 'The lid [SCREENSHOT 2]', notes: '[SCREENSHOT 2]' };
  const steps = [{ instruction: 'Open [SCREENSHOT 1] and close [SCREENSHOT 1]' }, caption];
  const document: StoredManifest = { steps };
  const { attached } = attachDocxImages(document, images(1, 2));
  expect(document.steps).toMatchObject([{ instruction: 'Open and close' }, { image_caption: 'The lid', notes: '' }]);
  expect(Array.from(attached.values(), ({ index }) => index)).toEqual([1, 2]);
});

test('a picture for which no text tells a place comes last, and is warned of', () => {
  // No step has a number below 1 to follow, so the picture goes to the end and counts as
  // unmatched.
  const document: StoredManifest = { steps: [{ instruction: 'Plain' }] };
  expect(attachDocxImages(document, images(1)).unmatched).toBe(1);
  expect(stepsOf(document).map(({ instruction }) => instruction)).toEqual(['Plain', '']);
  expect(document.warnings).toEqual([expect.toSatisfy(isImportWarning)]);
});

test('two files keep their pictures apart, also when the first was cut', () => {
  const budget = createUploadBudget({ maxImages: 3, maxTotalBytes: 3 });
  const [first, second] = images(1, 2);
  // Nine bytes exceed the three that the budget allows in total.
  const large = { ...second, imageBytes: Buffer.alloc(9) };
  const text = '[SCREENSHOT 1] [SCREENSHOT 2] [SCREENSHOT 900]';
  const cut = budget.place({
    text,
    images: [first, large].filter((one): one is ImportedImage => !!one),
    imagesSkipped: 0,
    imagesUnshown: 0,
  });
  // The new number is 3: the dropped picture's 2 stays taken, while 900, which never had a
  // picture, doesn't push the count up.
  const next = budget.place({ text: '[SCREENSHOT 1]', images: images(1), imagesSkipped: 0, imagesUnshown: 0 });

  expect(cut.images.map(({ index }) => index)).toEqual([1]);
  expect(next).toMatchObject({ text: '[SCREENSHOT 3]', images: [{ index: 3 }] });
  const document: StoredManifest = {};
  budget.noteSkipped(document);
  expect(document.warnings).toEqual([SKIPPED_WARNING]);
});
