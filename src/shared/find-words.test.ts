/*
 * Checks how a value is found in a text and masked, from whole-word search through look-alike
 * letters and lost spaces to lists of phrases. The search tables turn the found ranges into "#",
 * so one expected string shows both what matched and what was left alone.
 */
import { expect, test } from 'vitest';
import { maskBlurPhrases } from './blur-phrases.ts';
import { findAll, findRunOn, foldLookAlikes, replaceRanges } from './find-words.ts';

// In "𝐀𝐀𝐀" each letter takes two code units: the match from 6 to 10 cuts the word at its end, the
// next from 8 to 12 at its start, so neither counts.
test.for([
  ['Ann, (ann) Annual Annann ann_x ann-x', 'Ann', '#, (#) Annual Annann ann_x #-x'],
  ['John \n Smith', 'john smith', '#'],
  ['no.#12 a.b axb', '#12', 'no.# a.b axb'],
  ['a.b axb', 'a.b', '# axb'],
  ['田中さんへ、ACME社', '田中', '#さんへ、ACME社'],
  ['田中さんへ、ACME社', 'acme', '田中さんへ、#社'],
  ['คุณสมชายครับ', 'สมชาย', 'คุณ#ครับ'],
  ['𝐀ann 𝐀𝐀𝐀', '𝐀𝐀', '𝐀ann 𝐀𝐀𝐀'],
  ['anything', ' ', 'anything'],
])('whole words in "%s": "%s"', ([text = '', value = '', expected]) => {
  expect(replaceRanges(text, findAll(text, value, true), '#')).toBe(expected);
});

test.for([
  ['Call O’Brien, O-Brien', "o'brien", 'Call #, O-Brien'],
  ['lngrid and lllingworth – llingworth', 'Illingworth', 'lngrid and # – #'],
  ['Cormer Comer Corner Corer', 'Corner', '# # # Corer'],
  ['kernel', 'kemels', 'kernel'],
  ['Soren Lindgvist, S0ren', 'Søren Lindqvist', '#, S0ren'],
  ['Order 110045, order 10045, order 11O045', 'order 110045', '#, order 10045, #'],
  ['settling, setting', 'Setting', 'settling, #'],
  ['Name|Lindqvist|Lund, L|ndqvist', 'Lindqvist', 'Name|#|Lund, #'],
])('as a text reader may give it: in "%s" is "%s"', ([text = '', value = '', expected]) => {
  // Ranges found in the folded text cut the original one, so folding must not move an offset.
  expect(replaceRanges(text, findAll(foldLookAlikes(text), value, true, true), '#')).toBe(expected);
});

test('where spaces may be lost, a value of four characters is found across them and inside words', () => {
  expect(findRunOn('SupplierNorth gatePackaging1', 'Northgate Packaging', true)).toEqual([[8, 27]]);
  expect(findRunOn('Annual Ann', 'Ann', true)).toEqual([[7, 10]]);
});

test('the longest phrase is masked first, and one of a single letter never', () => {
  // Were "blue" masked first, " sky" would stay readable.
  expect(maskBlurPhrases('a blue sky and blue', ['blue', 'blue sky', 'a', '--'])).toEqual({
    masked: 'a █████ and █████',
    hits: 2,
  });
});

test('a short name is masked in the text though the reader dropped its accent on the picture', () => {
  expect(maskBlurPhrases('Ask José, or Josef.', ['Jose']).masked).toBe('Ask █████, or Josef.');
});

test.for([
  ['Weißhaupt', 'WEISSHAUPT'],
  ['Kjaergaard', 'Kjærgaard'],
  ['Nguyen', 'Nguyễn'],
  ['Işıl', 'Isil'],
  ['Zoë', 'Zoe\u0308'],
  ['Zoe\u0308', 'Zoë'],
] as const)('"%s" is masked where the text has "%s"', ([phrase, written]) => {
  expect(maskBlurPhrases(`Ask ${written}.`, [phrase]).masked).toBe('Ask █████.');
});
