/*
 * Checks what a cover leaves of a picture, and where named values are found in read text and taken
 * out of what was said. Pictures are plain greys made on the spot. Read lines come from `lineAt`,
 * whose boxes work out at 10 pixels a character and 20 high, so expected boxes can be reckoned by
 * hand. Items from `collectItems` carry the spans that `redactSegments` then cuts out.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { colorAt, plainPicture } from '../../../test/support/pictures.ts';
import { lineAt } from '../../../test/support/reading.ts';
import type { TextLine } from '../../shared/reading.ts';
import { boxTexts } from './box-texts.ts';
import { blurStill, coverExcept } from './hatch.ts';
import { boxesOfValue, collectItems, redactSegments, redactText } from './sensitive-values.ts';
import { greyCopy, patchOf, samePatch } from './spot-carry.ts';

const grey = (level: number, width = 32) => plainPicture({ width, color: `rgb(${level},${level},${level})` });

test('two contents of the same mean colour give the same bytes', async () => {
  const [paper, input] = await Promise.all([grey(250), plainPicture({ width: 4, height: 4, color: 'black' })]);
  const withDotAt = (left: number) =>
    sharp(paper)
      .composite([{ input, left, top: 4 }])
      .png()
      .toBuffer();
  // Both dots, at 4 to 8 and at 12 to 16 across, lie wholly inside the box, so they darken its
  // mean equally. One that stuck out would change the mean and stay visible.
  const [one, other] = await Promise.all(
    [4, 12].map(async (left) => blurStill(await withDotAt(left), [[2.5, 2, 20, 9]])),
  );
  expect(one).toEqual(other);
});

test('a cover is opaque on a clear picture, and one beside the picture changes nothing', async () => {
  const clear = await sharp(await grey(9))
    .ensureAlpha(0)
    .png()
    .toBuffer();
  // The hatch writes 255 as the fourth channel; painting colours alone would leave this picture
  // see-through.
  expect((await sharp(await blurStill(clear, [[0, 0, 32, 18]])).stats()).isOpaque).toBe(true);
  // `toBe` asks for the same buffer: with no box on the picture, nothing is encoded again.
  expect(await blurStill(clear, [[40, 0, 5, 5]])).toBe(clear);
});

test('all but the kept regions is covered', async () => {
  const covered = await coverExcept(await grey(250), [
    [10, 0, 4, 4],
    [0, 0, 1, 9],
  ]);
  // The second region is one pixel wide and `coverExcept` keeps none under two, so the corner
  // shows the hatch's 219 instead of the paper's 250.
  expect([(await colorAt(covered, 10, 0))[0], (await colorAt(covered, 0, 0))[0]]).toEqual([250, 219]);
});

test('a value is found on screens and across segments, and taken out of what was said', () => {
  const segments = ['my name is John', 'Smith and'].map((text, at) => ({ text, start: at, end: at + 1 }));
  // The later screen comes first, to show that frames and `firstT` go by time, not by input order.
  const screens = [9, 4].map((t) => ({ t, lines: [lineAt('Dear John Smith', 0, 50), lineAt('John')] }));
  // Only one item may result: the second value has the key of the first, "x" is under two
  // characters, and "nobody" occurs nowhere.
  const items = collectItems({ screens, segments, custom: ['John Smith', 'JOHN  SMITH ', 'x', 'nobody'] });
  // "John Smith" starts after five characters, at 50, and is 100 wide; a margin of 4 on each side
  // gives 46 and 108.
  const boxes = [[46, 46, 108, 28]];
  expect(items).toMatchObject([
    {
      text: 'John Smith',
      firstT: 4,
      said: 2,
      frames: [
        { t: 4, boxes },
        { t: 9, boxes },
      ],
    },
  ]);
  expect(redactSegments(segments, items).map(({ text }) => text)).toEqual(['my name is [redacted]', '[redacted] and']);
  // All values are matched before anything is replaced, so "red" can't hit the marker that "Acme"
  // brings in.
  expect(redactText('Call ACME, acmes!', ['Acme', 'red'])).toBe('Call [redacted], [redacted]s!');
  expect(redactText('Zoë called Jose', ['Zoe', 'José'])).toBe('[redacted] called [redacted]');
});

test.for([
  ['Zoë', 'Zoe'],
  ['Søren', 'Soren'],
  ['Weißhaupt', 'WEISSHAUPT'],
  ['Saemund', 'Sæmund'],
  ['Nguyễn Hương', 'Nguyen Huong'],
  ['O’Brien', "O'Brien"],
  ['Ann-Marie', 'Ann–Marie'],
  ['Illingworth', 'llingworth'],
  ['Clement', 'Clernent'],
  ['Ruth Kemp', '4711Ruth Kem p120.00'],
  ['Ruth Kemp', 'byRuthKempthis'],
  ['Gwendolyn Archer', 'Gwendo1yn Acher'],
  ['Győző Szűcs', 'Gy?z? Szuics'],
  ['Room 5550123', 'Room 550123'],
  ['4070', '4θ7θ'],
  ['Łukasz', 'tukasz'],
  ['Kjær', 'Kjcer'],
  ['Győző', 'Gy6z?'],
  ['Anna', 'byAnna'],
  ['Nowak', 'Mr Nowak'],
  ['Werner', 'Werner Meier'],
  ['Ludwig', 'Call Ludwig'],
  ['Cornelia', 'Cor nelia'],
  ['Peter Novak', 'PeterNovak'],
  ["O'Reilly", 'done?by=Siobhan+O%27Reilly'],
  ['Müller', 'find=M%C3%BCller%2C'],
  ['Vogt', 'find=Anna%2BVogt'],
] as const)('%s is found where the reader gives %s', ([value, read]) => {
  const screens = [{ t: 0, lines: [lineAt(read)] }];
  // `count` is the number of screens with a match, not of places.
  expect(collectItems({ screens, custom: [{ text: value, words: true }] })).toMatchObject([{ count: 1 }]);
});

test.for([
  ['Anna', 'Hannah Annapolis'],
  ['Hansen', 'Jansen'],
  ['Weiß', 'weil, Wein, Weite'],
  ['Lindqvist', 'Lundkvist'],
  ['PT-2024-00017', 'PT-2024-00018'],
  ['Stepanov', 'Step a non-empty list'],
  ['Bo Lund', 'Bo Lind'],
  ['#12', '12'],
] as const)('%s is not found in "%s"', ([value, read]) => {
  expect(collectItems({ screens: [{ t: 0, lines: [lineAt(read)] }], custom: [{ text: value, words: true }] })).toEqual(
    [],
  );
});

test('a long sentence full of accents takes no time where it is not', { timeout: 5000 }, () => {
  const text = `Đọc kỹ điều lệ${' để được đổi đồ ở đó'.repeat(3)} để được đổi`;
  // Without accents, this shares its opening words and "de duoc doi" with the value, which invites
  // many partial matches.
  const lines = Array(5).fill(lineAt('Doc ky dieu khoan de duoc doi mat khau o day.'));
  expect(collectItems({ screens: [{ t: 0, lines }], custom: [{ text, words: true }] })).toEqual([]);
});

test('a name is found over two lines of one block, and in a line that was read in pieces', () => {
  const find = (...lines: TextLine[]) => boxesOfValue({ lines }, 'Anne-Marie Lefort', true);
  const [first, second] = [lineAt('ask Anne-', 100, 0), lineAt('Marie Lefort', 100, 24)];
  // "Anne-" starts at 140, so its box starts at 136; its top would be -4 and is held at 0. "Total"
  // stands between the two in the list but must not part them.
  expect(find(first, lineAt('Total', 400, 2), second)).toEqual([
    [136, 0, 58, 28],
    [96, 20, 128, 28],
  ]);
  expect(find(first, lineAt('Marie Lefort', 100, 90))).toEqual([]);
  expect(find(first, lineAt('Marie Lefort', 400, 24))).toEqual([]);
  expect(find(first, lineAt('Marie Lefort', 200, 1))).toHaveLength(2);
});

test.for([
  ['at dots', 'Jean-Luc D.. Bremen', 300, true],
  ['inside a later word, at the end of a column', 'Order of Jean-Luc Desr', 300, true],
  ['through a letter', 'Order of Jean-Luc Dc', 300, true],
  ['at the edge of the picture', 'Ask Jean-Luc', 122, true],
  ['nowhere: that may be all of another name', 'Ask Jean-Luc', 300, false],
  ['nowhere: the text goes on', 'Jean-Luc De Boer', 300, false],
] as const)('a name that is cut off %s', ([, text, w, isFound]) => {
  // The text is 120 wide in "Ask Jean-Luc": within half a line's height of the edge at 122, but
  // far from it at 300.
  expect(boxesOfValue({ lines: [lineAt(text)], w }, 'Jean-Luc Desrosiers', true)).toHaveLength(isFound ? 1 : 0);
});

test.for([
  ['the words inside it', [45, 0, 110, 20], ['John Smith']],
  ['not the sliver of the next line', [0, 0, 150, 26], ['Dear John Smith']],
  ['each line once, the longest first', [0, 0, 200, 70], ['Order number 4711', 'Dear John Smith']],
  ['no word that is half inside', [0, 0, 20, 20], []],
] as const)('a box gives %s', ([, box, texts]) => {
  // The third line differs from the first only in case, so a box over all three gives that text
  // once.
  const lines = [lineAt('Dear John Smith'), lineAt('Order number 4711', 0, 22), lineAt('DEAR JOHN SMITH', 0, 44)];
  // In the last case "Dear" is 40 wide and the box covers 20 of it, a share of 0.5 where 0.6 is
  // needed.
  expect(boxTexts({ lines }, [...box]).map(({ text }) => text)).toEqual(texts);
});

test('two places look the same up to six grey levels, on pictures of one size', async () => {
  const patch = async (level: number, width?: number) =>
    patchOf(await greyCopy(await grey(level, width)), [2, 2, 20, 9]);
  // Differences of 5 and 7 lie on either side of the limit; the last has the same grey and differs
  // only in width.
  const [own, ...others] = await Promise.all([patch(100), patch(105), patch(107), patch(100, 33)]);
  expect(others.map((other) => samePatch(own ?? null, other))).toEqual([true, false, false]);
});
