/*
 * Checks where splitIntoPortions cuts a text, by reading small sources into lines and comparing
 * the portions' texts.
 */
import { expect, test } from 'vitest';
import { readSourceLines } from '../../../shared/source-lines.ts';
import { splitIntoPortions } from './portions.ts';

test.each([
  ['RAID 5', 'It needs three disks.'],
  ['## Disks', '## RAID 5, RAID 6 and RAID 10'],
  ['2. To format it:', 'mkfs /dev/sda'],
])('no portion ends with what only says what comes next: %s', (label, next) => {
  const lines = readSourceLines(['Choose what you need.', 'Each has its price.', label, next].join('\n'));
  // The first two lines have 40 characters, past 60% of 58, so the cut may fall there; label and
  // next together exceed 58.
  const [first, second] = splitIntoPortions(lines, 58);
  expect(first?.lines.at(-1)?.text).toBe('Each has its price.');
  expect(second?.lines.map(({ text }) => text)).toEqual([label, next]);
});

test('a portion ends before a heading also where no line ends with a full stop', () => {
  const section = ['## Pump', 'Open the valve', 'Close the lid', 'Note it | Sign'];
  const lines = readSourceLines([...section, ...section, ...section, ...section].join('\n'));
  // A section has 48 characters, so the next heading still fits at 55, but the line after it makes
  // 69 and forces the cut back.
  const portions = splitIntoPortions(lines, 60);
  expect(portions.map((portion) => portion.lines.map(({ text }) => text))).toEqual([
    section,
    section,
    section,
    section,
  ]);
});
