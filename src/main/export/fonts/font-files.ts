// The font files that come with the program: Inter whole, and three Noto families in about a hundred slices each.

import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { CJK_FONTS, type CjkFont, fontFor } from '../../../shared/languages.ts';
import { fieldsOf, parseJson, textOr } from '../../../shared/plain.ts';

export interface FontFile {
  family: string;
  path: string;
  /** Axes other than the weight, with the values that they are pinned to. */
  axes: Record<string, number>;
  /** False when the file surely has no glyph for the character, which saves opening it. */
  mayHave(codePoint: number): boolean;
}

export const LATIN_FAMILY = 'Inter';

const { resolve } = createRequire(import.meta.url);
const slicesByFamily = new Map<string, Promise<FontFile[]>>();

export const interFile = (): FontFile => ({
  family: LATIN_FAMILY,
  path: resolve('inter-ui/variable/InterVariable.woff2'),
  axes: { opsz: 14 },
  mayHave: () => true,
});

/** `list` is as in CSS: "U+20,U+3041-307f". */
function inRanges(list: string): FontFile['mayHave'] {
  const ranges = list.split(',').map((range) =>
    range
      .slice(2)
      .split('-')
      .map((digits) => Number.parseInt(digits, 16)),
  );
  return (codePoint) => ranges.some(([first = 0, last = first]) => codePoint >= first && codePoint <= last);
}

async function readSlices(family: string): Promise<FontFile[]> {
  const name = family.toLowerCase().replaceAll(' ', '-');
  const table = parseJson(await readFile(resolve(`@fontsource-variable/${name}/unicode.json`), 'utf8'));
  return Object.entries(fieldsOf(table)).map(([key, ranges]) => ({
    family,
    path: resolve(`@fontsource-variable/${name}/files/${name}-${key.replace(/[[\]]/g, '')}-wght-normal.woff2`),
    axes: {},
    mayHave: inRanges(textOr(ranges)),
  }));
}

/** The three families draw many ideographs differently. Where the language does not decide, kana or Hangul do. */
function cjkOrder(text: string, lang: string): CjkFont[] {
  const byLetters = [
    /[\p{sc=Hiragana}\p{sc=Katakana}]/u.test(text) && CJK_FONTS.ja,
    /\p{sc=Hangul}/u.test(text) && CJK_FONTS.ko,
  ];
  return [...new Set([fontFor(lang), ...byLetters, ...Object.values(CJK_FONTS)])].filter((font) => !!font);
}

/** Every file in which a character of `text` may be looked for, the best first. */
export async function* fontFilesFor(text: string, lang: string): AsyncGenerator<FontFile> {
  yield interFile();
  for (const { family } of cjkOrder(text, lang)) {
    const slices = slicesByFamily.get(family) ?? readSlices(family);
    slicesByFamily.set(family, slices);
    yield* await slices;
  }
}
