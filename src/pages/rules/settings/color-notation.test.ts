/*
 * Checks reading and writing of colours in both directions. HSL text is rounded to whole numbers,
 * so the way back may shift a channel: #5ECBA1 is written as hsl(157, 51%, 58%), which reads as
 * #5DCBA1.
 */
import { expect, test } from 'vitest';
import { formatColor, parseColor } from './color-notation.ts';

test.each([
  [' 5ecba1 ', '#5ECBA1'],
  ['RGB( 94 203 , 161)', '#5ECBA1'],
  ['hsl(157, 51%, 58%)', '#5DCBA1'],
  ['hsl(120, 100%, 25%)', '#008000'],
  ['hsl(360 100% 50.0%)', '#FF0000'],
  ...['rgb(300, 0, 0)', 'hsl(400, 50%, 50%)', '#5ca', 'mint', 'rgb(1,,2,3)', ''].map((text) => [text, null]),
])('%j is %s', (text, color) => expect(parseColor(text)).toBe(color));

test.each([
  ['#5ECBA1', 'rgb', 'rgb(94, 203, 161)'],
  ['#5ECBA1', 'hsl', 'hsl(157, 51%, 58%)'],
  ['#FF0001', 'hsl', 'hsl(0, 100%, 50%)'],
  ['#0000FF', 'hsl', 'hsl(240, 100%, 50%)'],
  ['#808080', 'hsl', 'hsl(0, 0%, 50%)'],
] as const)('%s in %s reads %s', (color, format, text) => expect(formatColor(color, format)).toBe(text));
