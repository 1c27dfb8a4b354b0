// Measures and draws text in a PDF, in the faces that come with the program. What none of them has, such as Arabic
// or emoji, is drawn as a sharp picture in a font of the system, so that no name turns into boxes.

import * as fontkit from '@cantoo/fontkit';
import { type PDFDocument, type PDFFont, type PDFPage, type RGB, rgb } from '@cantoo/pdf-lib';
import { loadSharp } from '../../../pictures/load-sharp.ts';
import { brandRgb } from '../../brand-colors.ts';
import { codePointOf, type Face, runsOf, subsetFaces, type Weight } from '../../fonts/faces.ts';
import { guessedEms, RIGHT_TO_LEFT } from '../../fonts/text-outline.ts';
import { escapeHtml } from '../../html/markup.ts';
import { svgDocument } from '../../pictures/annotation-svg.ts';

export interface Look {
  size: number;
  /** "#" and six hexadecimal digits. */
  color: string;
  bold?: boolean;
}

export type Typesetter = Awaited<ReturnType<typeof createTypesetter>>;

const PIXELS_PER_POINT = 5;

export function pdfColor(hex: string): RGB {
  const [red, green, blue] = brandRgb(hex);
  return rgb(red / 255, green / 255, blue / 255);
}

/** A letter and its accent become one character, which is what the faces draw best. */
export const forPrint = (text: string): string => text.normalize('NFC').replaceAll('\t', '    ');

/** The whole of a picture, with the baseline one `size` above its lower edge. */
async function drawAsPicture(page: PDFPage, text: string, x: number, y: number, { size, color, bold }: Look) {
  const [width, height] = [guessedEms(text) * size * 1.5 + size, size * 2.5];
  const scaled = (points: number) => Math.ceil(points * PIXELS_PER_POINT);
  const firstLetter = /\p{L}/u.exec(text)?.[0] ?? '';
  const direction = RIGHT_TO_LEFT.test(firstLetter) ? 'direction="rtl" text-anchor="end"' : '';
  const look = `font-family="sans-serif" font-size="${scaled(size)}" font-weight="${bold ? 600 : 400}" fill="${color}"`;
  const words = `<text xml:space="preserve" y="${scaled(height - size)}" ${look} ${direction}>${escapeHtml(text)}</text>`;
  const sharp = await loadSharp();
  const png = await sharp(svgDocument(scaled(width), scaled(height), words))
    .png()
    .toBuffer();
  page.drawImage(await page.doc.embedPng(png), { x, y: y - size, width, height });
}

/** `texts` holds every character that will be drawn in each weight. */
export async function createTypesetter(doc: PDFDocument, texts: Record<Weight, string>, lang: string) {
  doc.registerFontkit(fontkit);
  const [regular, bold] = [
    await subsetFaces(forPrint(texts[400]), lang, 400),
    await subsetFaces(forPrint(texts[600]), lang, 600),
  ];
  const fonts = new Map<Face, PDFFont>();
  // They are cut down already, and the library's own cutting loses glyphs.
  for (const face of [...regular, ...bold]) fonts.set(face, await doc.embedFont(face.data, { subset: false }));
  const runs = (text: string, look: Look) =>
    RIGHT_TO_LEFT.test(text) ? [{ text, face: null }] : runsOf(text, look.bold ? bold : regular);

  function emsOf(text: string, face: Face | null): number {
    if (!face) return guessedEms(text);
    const advance = (letter: string) => face.font.glyphForCodePoint(codePointOf(letter))?.advanceWidth ?? 0;
    return [...text].reduce((sum, letter) => sum + advance(letter), 0) / face.font.unitsPerEm;
  }

  const widthOf = (text: string, look: Look): number =>
    runs(text, look).reduce((sum, run) => sum + emsOf(run.text, run.face) * look.size, 0);

  /** Drawn by `finish`, one after the other. */
  const pictures: (() => Promise<void>)[] = [];

  /** One line, from `x` on the baseline `y`. */
  function draw(page: PDFPage, text: string, x: number, y: number, look: Look): void {
    let pen = x;
    for (const run of runs(text, look)) {
      const [font, at] = [run.face && fonts.get(run.face), pen];
      if (font) page.drawText(run.text, { x: at, y, font, size: look.size, color: pdfColor(look.color) });
      else pictures.push(() => drawAsPicture(page, run.text, at, y, look));
      pen += emsOf(run.text, run.face) * look.size;
    }
  }

  async function finish(): Promise<void> {
    for (const drawPicture of pictures.splice(0)) await drawPicture();
  }

  return { widthOf, draw, finish };
}
