import { expect, test } from 'vitest';
import { extractFile } from './extract-file.ts';

test.each([
  ['Notes.TXT', Buffer.from('Größe\r\n'), 'Größe\r\n'],
  ['windows.txt', Buffer.from('\ufeffGröße', 'utf16le'), 'Größe'],
  ['ansi.txt', Buffer.from('Größe – 5 €'.replace('–', '\x96').replace('€', '\x80'), 'latin1'), 'Größe – 5 €'],
  ['damaged.txt', Buffer.from('Größe ? für Öl').fill(0xff, 8, 9), 'Größe \ufffd für Öl'],
  ['other-end.md', Buffer.from('\ufeff# Größe', 'utf16le').swap16(), '# Größe'],
  ['a-path.txt', Buffer.from(import.meta.filename), import.meta.filename],
])('%s is its own text', async (name, bytes, text) => {
  expect(await extractFile(bytes, name)).toEqual({ text, imagesUnshown: 0 });
});

const WRAPPED = [
  'Boiler',
  '======',
  'Whoever is on the early shift does this before seven, and the shift',
  'leader keeps the sheet for three years in the green folder that stands',
  'beside the door',
  '1. Turn the wheel slowly to the left until the gauge of the boiler is at',
  '49. Then wait.',
  '   Go on.',
  ' 2. Let it cool to',
  '    40. Then open it.',
  '* Gently',
];
const NOTES = [
  'take out the tray and put it on the table that stands beside the door',
  'clean it',
  'put it back',
  'go',
];

test('fixed line breaks end no sentence, and in quick notes each line is one', async () => {
  expect((await extractFile(Buffer.from(WRAPPED.join('\n')), 'a.txt')).text.split('\n')).toEqual([
    '## Boiler',
    WRAPPED.slice(2, 5).join(' '),
    `${WRAPPED[5]} 49. Then wait.`,
    '   Go on.',
    ' 2. Let it cool to 40. Then open it.',
    '* Gently',
  ]);
  expect((await extractFile(Buffer.from(NOTES.join('\n')), 'a.txt')).text).toBe(NOTES.join('\n'));
});

test('a rule below the last line of a step leaves the step whole', async () => {
  const text = '1. Close the valve\n   and lock it.\n--------------------\n2. Open it.';
  const read = '1. Close the valve and lock it.\n--------------------\n2. Open it.';
  expect((await extractFile(Buffer.from(text), 'a.txt')).text).toBe(read);
});

test('a text of very many lines is read like any other', async () => {
  const text = 'whoever is on the early shift does this before seven, and\n'.repeat(200_000);
  expect((await extractFile(Buffer.from(text), 'a.txt')).text).toHaveLength(text.length);
});

test('Markdown is read without the signs that only mark a text', async () => {
  const text = '> **Warning:** Hot.\n```\n> **x**\n```';
  expect((await extractFile(Buffer.from(text), 'a.md')).text).toBe('Warning: Hot.\n```\n> **x**\n```');
});

test.each([
  ['README', '(none)'],
  ['report.', '.'],
  ['photo.png', '.png'],
  ['never-in-this-process.pdf', '.pdf'],
])('%s is refused', async (name, ending) => {
  await expect(extractFile(Buffer.from('text'), name)).rejects.toThrow(`Unsupported file type: ${ending}`);
});

const FONTS = String.raw`{ \fonttbl{\f0\fcharset0 Calibri;}{\f1\fcharset204 Cyr;}{\f2\fcharset128 Gothic;}{\f3\fcharset2{\*\panose 05}Wingdings;}}`;

test.each([
  [String.raw`Caf\'e9 \{ok\}\par`, 'Café {ok}\n'],
  ['\\f1 \xcf\xf0\xe8', 'При'],
  [String.raw`{\f2 \'93\'fa\'96\'7b}\'e9`, '日本é'],
  [String.raw`\u8364?5 {\uc2\u26085\'93\'fa}\u-10179?\u-8704?`, '€5 日😀'],
  [String.raw`{\b The quick \*\cs7 fox}{\*\generator Editor}`, 'The quick fox'],
  [String.raw`a\v b\v0 c{\deleted d}\v e\plain f{\info\v0 g}`, 'acf'],
  [String.raw`File {\f3\'e0} Save {\f3\u-3872?}`, 'File → Save →'],
  [String.raw`Open{\footnote \pard {\super\chftn} Hot.\par Wear gloves.\par}!`, 'Open (Hot. Wear gloves.)!'],
  [String.raw`a{\shp{\*\shpinst{\sp{\sn x}}{\shptxt Box\par}}{\shprslt{\*\do{\dptxbxtext Box}}}}b`, 'a\nBox\nb'],
  [String.raw`{\header{\shp{\*\shpinst{\shptxt Draft}}}}{\leveltext 1.}a`, 'a'],
  [String.raw`{\field{\*\fldinst HYPERLINK "x"}{\fldrslt link}}{\pict\bin4 {{}}}a\cell b\cell\row`, 'linka | b\n'],
])('the RTF %s', async (body, text) => {
  const file = Buffer.from(`{\\rtf1\\ansi\\ansicpg1252${FONTS}${body}}\0 rest`, 'latin1');
  expect((await extractFile(file, 'a.rtf')).text.trimStart()).toBe(text);
});

test('the pictures of an RTF file are counted once, whatever newer and older readers find', async () => {
  const text = String.raw`{\rtf1 a{\*\shppict{\pict 00}}{\nonshppict{\pict 00}}{\pict 00}{\header{\pict 00}}}`;
  expect(await extractFile(Buffer.from(text), 'a.rtf')).toEqual({ text: 'a', imagesUnshown: 2 });
});

test('an RTF file that was cut off keeps its text up to there', async () => {
  const file = Buffer.from(String.raw`{\rtf1\ansi{\fonttbl{\f0 Calibri;}}\f0 Close it.\par Then wa`);
  expect((await extractFile(file, 'a.rtf')).text).toBe('Close it.\nThen wa');
});
