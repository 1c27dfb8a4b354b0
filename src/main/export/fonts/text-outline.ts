// One line of text as SVG outlines, for drawing into pictures.

import { escapeHtml } from '../html/markup.ts';
import { type Face, facesFor, runsOf } from './faces.ts';

export interface TextOutline {
  /** Begins at (0, 0) on the baseline, and takes its fill from the group around it. */
  svg: string;
  width: number;
}

const SYSTEM_FONTS = 'Helvetica Neue, Helvetica, Arial, sans-serif';
const WIDE = /\p{Extended_Pictographic}|\p{Ideographic}/u;
/** Scripts that none of our faces has, and whose words run the other way: such a line cannot be cut into runs. */
export const RIGHT_TO_LEFT = /[\u0590-\u08ff]/;

function inOutlines(text: string, { font }: Face, size: number): TextOutline {
  const { glyphs, positions } = font.layout(text);
  const scale = size / font.unitsPerEm;
  let pen = 0;
  const paths = glyphs.map((glyph, at) => {
    const { xAdvance = 0, xOffset = 0, yOffset = 0 } = positions?.[at] ?? {};
    const path = `<path transform="translate(${pen + xOffset} ${yOffset})" d="${glyph.path.toSVG()}"/>`;
    pen += xAdvance;
    return path;
  });
  return { svg: `<g transform="scale(${scale} ${-scale})">${paths.join('')}</g>`, width: pen * scale };
}

/** How wide a text may be in a font of the system. */
export const guessedEms = (text: string): number =>
  [...text.replace(/[\p{M}\p{Cf}]/gu, '')].reduce((sum, letter) => sum + (WIDE.test(letter) ? 1.2 : 0.6), 0);

function inSystemFont(text: string, size: number): TextOutline {
  const look = `font-family="${SYSTEM_FONTS}" font-size="${size}" font-weight="600"`;
  return { svg: `<text xml:space="preserve" ${look}>${escapeHtml(text)}</text>`, width: guessedEms(text) * size };
}

export async function textOutline(given: string, lang: string, size: number): Promise<TextOutline> {
  const text = given.normalize('NFC');
  if (RIGHT_TO_LEFT.test(text)) return inSystemFont(text, size);
  const line = { svg: '', width: 0 };
  for (const run of runsOf(text, await facesFor(text, lang, 600))) {
    const { svg, width } = run.face ? inOutlines(run.text, run.face, size) : inSystemFont(run.text, size);
    line.svg += `<g transform="translate(${line.width} 0)">${svg}</g>`;
    line.width += width;
  }
  return line;
}
