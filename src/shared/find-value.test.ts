/*
 * Checks which parts of a text count as a given value, and which near misses must stay visible.
 * Most tests turn the found ranges into "#", so that the expected string shows the place and the
 * extent of every hit. Some search a text as written, where no mistakes are allowed, some also as
 * read from a picture, where a long value may have a few. The others go through `maskBlurPhrases`,
 * or compare the ranges themselves.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { maskBlurPhrases } from './blur-phrases.ts';
import { findValue, readText, writtenText } from './find-value.ts';
import { findAll, replaceRanges } from './find-words.ts';

// An underscore belongs to the word, so "ann_x" stays, while a hyphen ends it. Japanese and Thai
// have no blanks between words, so there a value is found right beside other letters.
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

// Written text allows no mistakes, so these hits come from letters that count as alike: "11O045"
// is 110045, but 10045 lacks a digit and is another number.
test.for([
  ['Call O’Brien, O-Brien', "o'brien", 'Call #, #'],
  ['lngrid and lllingworth – llingworth', 'Illingworth', 'lngrid and # – #'],
  ['Cormer Comer Corner Corer', 'Corner', '# # # Corer'],
  ['kernel', 'kemels', 'kernel'],
  ['Soren Lindgvist, S0ren', 'Søren Lindqvist', '#, S0ren'],
  ['Order 110045, order 10045, order 11O045', 'order 110045', '#, order 10045, #'],
  ['settling, setting', 'Setting', 'settling, #'],
  ['Name|Lindqvist|Lund', 'Lindqvist', 'Name|#|Lund'],
])('with the letters of a value that was read: in "%s" is "%s"', ([text = '', value = '', expected]) => {
  expect(replaceRanges(text, findValue(writtenText(text), value, true), '#')).toBe(expected);
});

test('where spaces may be lost, a value of four characters is found across them and inside words', () => {
  // "Supplier" fills offsets 0 to 7, and the 19 characters of the match end at 27. Both ends count
  // as edges: a capital follows a small letter, and a digit follows a letter.
  expect(findValue(writtenText('SupplierNorth gatePackaging1'), 'Northgate Packaging', true)).toEqual([[8, 27]]);
  // With three letters, "Ann" is below the minimum for the looser search, so only the whole word
  // counts.
  expect(findValue(writtenText('Annual Ann'), 'Ann', true)).toEqual([[7, 10]]);
});

// A cut-off value needs its first word: "Marta Kow…" is enough, "Mart…" is not. "north gate" is
// found because the capital in "NorthGate" marks a gap; "Justin" has none.
test.for([
  ['Marta Kowalczyk', 'marta.kowalczyk@acme.example', '#@acme.example'],
  ['Marta Kowalczyk', 'x_marta_kowalczyk_2', 'x_#_2'],
  ['Marta Kowalczyk', 'www.martakowalczykgmbh.example', 'www.#gmbh.example'],
  ['Marta Kowalczyk', 'name=Marta%20Kowalczyk&', 'name=#&'],
  ['Marta Kowalczyk', 'Order of Marta Kow… – Portal', 'Order of #… – Portal'],
  ['DE89370400440532013000', 'to DE89 3704 0044 0532 0130 00.', 'to #.'],
  ['DE89 3704 0044 0532 0130 00', 'to DE89370400440532013000.', 'to #.'],
  ['Kowalczyk', 'info@kowalczykgmbh.example', 'info@#gmbh.example'],
  ['NorthGate', 'the north gate', 'the #'],
  ['José Núñez', 'jose.nunez', '#'],
  ['Marta', 'order_marta_2.png', 'order_#_2.png'],
  ['Justin', 'just in time', 'just in time'],
  ['Theresa', 'There’s a list', 'There’s a list'],
  ['Isabel', 'This is Abel', 'This is Abel'],
  ['Rose Page', 'a window whose page', 'a window whose page'],
  ['Marta Kowalczyk', 'Marta, or Mart…', 'Marta, or Mart…'],
])('what is typed and what is read hide the same: "%s" in "%s"', ([value = '', text = '', expected]) => {
  for (const where of [writtenText(text), readText(text)]) {
    expect(replaceRanges(text, findValue(where, value, true), '#')).toBe(expected);
  }
});

test('in writing, a number or a name that differs in one letter is another one', () => {
  const text = 'Johannesburg, 47110001, 4711000, Johanes, Anna Meierhoff';
  const { masked } = maskBlurPhrases(text, ['Johannes', '47110000', '471100', 'Anna Meier']);
  expect(masked).toBe(text);
});

/** Each is nearly, or across two words, in what the program's own pages say. */
const NAMES_LIKE_WORDS = [
  'Justin',
  'Theresa',
  'Isabel',
  'Ingrid',
  'Andrea',
  'Amanda',
  'Candice',
  'Alison',
  'Melanie',
  'Stefan',
  'Theo',
  'Ines',
  'Iris',
  'Tina',
  'Edith',
  'Arthur',
  'Isolde',
  'Hansen',
  'Stepanov',
  'Lindström',
  'Weiß',
  'Petersen',
  'Mark Twain',
  'Rose Page',
  'Will Stone',
  'Bill Sopwith',
  'Grant Review',
  'Christian Field',
  'August Lindner',
  'Marc Textor',
  'Ruth Kemp',
  'Anna Versionova',
];

test('names that are like common words are not found in ordinary pages', () => {
  const folder = path.join(import.meta.dirname, '../../docs');
  const pages = readdirSync(folder).filter((name) => name.endsWith('.md'));
  const lines = pages.flatMap((name) => readFileSync(path.join(folder, name), 'utf8').split('\n'));
  // Reading is tried line by line, writing on all lines joined, so there a name may also span a
  // line break.
  for (const where of [writtenText(lines.join('\n')), ...lines.map((line) => readText(line))]) {
    for (const name of NAMES_LIKE_WORDS) {
      // Pairing the name with the words it hit makes a failure show both.
      expect(findValue(where, name, true).map(([from, to]) => [name, where.text.slice(from, to)])).toEqual([]);
    }
  }
});

test('the longest phrase is masked first, and one of a single letter never', () => {
  // If "blue" went first, " sky" would stay visible.
  expect(maskBlurPhrases('a blue sky and blue', ['blue', 'blue sky', 'a', '--'])).toEqual({
    masked: 'a █████ and █████',
    hits: 2,
  });
});

test('a short name is masked in the text though the reader dropped its accent on the picture', () => {
  expect(maskBlurPhrases('Ask José, or Josef.', ['Jose']).masked).toBe('Ask █████, or Josef.');
});

// The last two rows hold "ë" as one character and as "e" with a combining mark. The mark must be
// masked too, or it would remain before the full stop.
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
