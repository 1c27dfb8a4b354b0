/*
 * Feeds small texts to the line reader and compares only the resulting texts, to pin down which
 * lines are dropped, split or left alone.
 */
import { expect, test } from 'vitest';
import { readSourceLines } from './source-lines.ts';

const shown = (...lines: string[]) => readSourceLines(lines.join('\n')).map(({ text }) => text);

test('a table of contents goes, with its title, and a list of parts stays', () => {
  // "Bolts ........ 3" looks like a contents entry but belongs to the body, so it has to survive.
  const body = ['## 1 Draining', 'Bolts ........ 3', '## 2 Cleaning the long filter of the pump', 'Rinse it.'];
  // The second entry is wrapped over two lines, and both must go.
  const dotted = ['## 1 Draining . . . . . . 2', '2 Cleaning the long filter', 'of the pump. . . . . 4'];
  expect(shown('Pump', '## Table of Contents', ...dotted, ...body)).toEqual(['Pump', ...body]);
  expect(shown('Pump', 'Inhalt', '1 Draining | 2', ...body)).toEqual(['Pump', ...body]);
  expect(shown('Filter | 2', 'Seal | 1', '## Filter', '## Seal')).toHaveLength(4);
  // A contents title alone removes nothing: these rows stay.
  expect(shown('## Pump', 'Contents', 'Pump | 2', 'Box | 1')).toHaveLength(4);
  expect(shown('Contents', ...dotted.slice(1), ...body)).toEqual(body);
  expect(shown('## Wheel bolts', 'Wheel bolts ........ 120')).toHaveLength(2);
});

test('a list that has lost its line breaks gets them back', () => {
  expect(shown('To clean it: 1. Open it 2. Wait 3 s. 3. Close it.')).toEqual([
    'To clean it:',
    '1. Open it',
    '2. Wait 3 s.',
    '3. Close it.',
  ]);
  // The first "2." closes item 1 as the valve's number; the second opens item 2.
  expect(shown('Do this: 1. Open valve 2. 2. Wait.')).toEqual(['Do this:', '1. Open valve 2.', '2. Wait.']);
  // Both lines already count 1, 2, so the numbers inside them split nothing.
  const counted = ['1. Close valve 2. Then wait.', '2. Open valve 1. Then valve 2. Go.'];
  expect(shown(...counted)).toEqual(counted);
});

test.each([
  'Valid from: 1. 2. 2026',
  'Version: 1. 2. 3',
  '1. Open the flask and add 2. 5 ml of acid.',
  '1. Close valve 2. Then wait.',
])('the numbers of no list stay in their line: %s', (line) => {
  expect(shown(line)).toEqual([line]);
});
