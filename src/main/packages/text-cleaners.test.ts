/*
 * Tries the cleaners at their edges: length limits, control characters, empty input and comment
 * marks inside strings.
 */
import { expect, test } from 'vitest';
import { profileText, resolveBanner, stripCss } from './text-cleaners.ts';

// 𠮷 takes two UTF-16 units, so cutting at 80 splits it and the stray half goes too.
test.each([
  [' Line\n\u0000two ', 'Line two'],
  ['x'.repeat(100), 'x'.repeat(80)],
  [`${'x'.repeat(79)}𠮷`, 'x'.repeat(79)],
  ['Süd – Ost', 'Süd – Ost'],
  ['手順書', '手順書'],
  [' \t\n', 'SOP'],
])('the banner %j', (raw, text) => {
  expect(resolveBanner(raw, 'SOP')).toEqual({ text, custom: text !== 'SOP' });
});

test('a profile text is one short line', () => {
  expect([7, 'Ann\u2028Lab', 'x'.repeat(300)].map(profileText)).toEqual(['', 'Ann Lab', 'x'.repeat(200)]);
});

test.each([
  ['a{/* x */b:"/* \\" */"}/* open', 'a{b:"/* \\" */"}'],
  ["/* it's */a{}/* $& */", 'a{}'],
])('comments leave %j', (css, expected) => expect(stripCss(css)).toBe(expected));
