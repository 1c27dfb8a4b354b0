/*
 * These table tests check that a rough selection snaps to whole words and that the selected text
 * is then cleaned for blurring, or refused with null.
 */
import { expect, test } from 'vitest';
import { cleanSelection, snapToWords } from './selection.ts';

// Half a word is enough: 1 to 4 covers three of the five letters in "hello", 1 to 3 only two.
test.each<[string, number, number, string]>([
  ['hello world', 1, 4, 'hello'],
  ['hello world', 1, 3, ''],
  ['hello world', 2, 9, 'hello world'],
  ['hello world', 3, 8, ''],
  ['hello world', 4, 99, 'world'],
  ['mail o’neil@lab.org now', 7, 17, 'o’neil@lab.org'],
  ['звоните Иванову', 9, 14, 'Иванову'],
  ['これは田中さんの注文です', 3, 5, '田中'],
])('in "%s", %i to %i selects "%s"', (text, from, to, selected) => {
  expect(text.slice(...snapToWords(text, from, to))).toBe(selected);
});

test.each([
  [' “Jane \n Doe”, ', 'Jane Doe'],
  ['田中。', '田中'],
  ['Иванов', 'Иванов'],
  ['a.', null],
  ['--', null],
  ['ask ••••• now', null],
  ['a'.repeat(201), null],
])('%j is blurred as %j', (selected, text) => {
  expect(cleanSelection(selected)).toBe(text);
});
