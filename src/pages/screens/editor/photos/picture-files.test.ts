/*
 * Feeds a plain object, in place of a clipboard, to the filter for pasted files and checks which
 * names come out.
 */
import { expect, test } from 'vitest';
import { imagesFromTransfer } from './picture-files.ts';

test('of what was pasted only pictures count, and nameless ones get a name', () => {
  const files = [
    new File([], 'notes.txt', { type: 'text/plain' }),
    new File([], 'Photo.JPG', { type: 'image/jpeg' }),
    new File([], '', { type: 'image/webp' }),
    new File([], 'scan', { type: 'image/tiff' }),
  ];
  const names = imagesFromTransfer({ items: [], files }).map(({ name }) => name);
  // The numbers count places among all four files, so the dropped text file uses up 1.
  expect(names).toEqual(['Photo.JPG', 'pasted-image-3.webp', 'pasted-image-4.png']);
});
