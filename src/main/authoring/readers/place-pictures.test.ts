import { expect, test } from 'vitest';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { ImportedImage } from './import-records.ts';
import { isImportWarning, SKIPPED_WARNING } from './import-warnings.ts';
import { attachDocxImages } from './place-pictures.ts';
import { createUploadBudget } from './upload-budget.ts';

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

test('pictures go by marker, then to steps without one, and the rest is warned of', () => {
  const steps = [
    { instruction: 'Plain' },
    { instruction: 'Open [screenshot  3] it', notes: '[SCREENSHOT 1]' },
    { instruction: 'Again', notes: 'Slowly. [SCREENSHOT 3]' },
  ];
  const document: StoredManifest = { steps };
  const { attached, unmatched } = attachDocxImages(document, images(1, 2, 3));

  expect(steps.map((step) => [step.instruction, step.notes, attached.get(step)?.index])).toEqual([
    ['Plain', undefined, 1],
    ['Open it', '', 3],
    ['Again', 'Slowly.', 3],
  ]);
  expect(unmatched).toBe(1);
  expect(document.warnings).toEqual([expect.toSatisfy(isImportWarning)]);
});

test('two files keep their pictures apart, also when the first was cut', () => {
  const budget = createUploadBudget({ maxImages: 3, maxTotalBytes: 3 });
  const [first, second] = images(1, 2);
  const large = { ...second, imageBytes: Buffer.alloc(9) };
  const text = '[SCREENSHOT 1] [SCREENSHOT 2] [SCREENSHOT 900]';
  const cut = budget.place({
    text,
    images: [first, large].filter((one): one is ImportedImage => !!one),
    imagesSkipped: 0,
  });
  const next = budget.place({ text: '[SCREENSHOT 1]', images: images(1), imagesSkipped: 0 });

  expect(cut.images.map(({ index }) => index)).toEqual([1]);
  expect(next).toMatchObject({ text: '[SCREENSHOT 3]', images: [{ index: 3 }] });
  const document: StoredManifest = {};
  budget.noteSkipped(document);
  expect(document.warnings).toEqual([SKIPPED_WARNING]);
});
