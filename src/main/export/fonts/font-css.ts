// The fonts that an exported page carries inside it.

import { CJK_FONTS } from '../../../shared/languages.ts';
import { codePointOf, type Face, subsetFaces, WEIGHTS } from './faces.ts';
import { LATIN_FAMILY } from './font-files.ts';

const OWN_FAMILIES = [LATIN_FAMILY, ...Object.values(CJK_FONTS).map(({ family }) => family)];

/** The order of our own families does not matter: no two of a page's faces claim the same character. */
export const BODY_FONT_STACK = `'${OWN_FAMILIES.join("', '")}', -apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif`;

function fontFaceRule({ family, weight, characters, data }: Face): string {
  const range = [...characters].map((character) => `U+${codePointOf(character).toString(16)}`).join(',');
  const source = `url(data:font/woff2;base64,${data.toString('base64')}) format('woff2')`;
  return `@font-face{font-family:'${family}';font-style:normal;font-weight:${weight};font-display:swap;src:${source};unicode-range:${range}}`;
}

/** `text` is all that the page shows; the capitals that its styles make are added. */
export async function exportFontFaceCss(lang: string, text: string): Promise<string> {
  const shown = text + text.toUpperCase();
  const faces = await Promise.all(WEIGHTS.map((weight) => subsetFaces(shown, lang, weight, 'woff2')));
  return faces.flat().map(fontFaceRule).join('\n');
}
