// The pieces that all our Word files are made of. Font sizes are half-points, lengths twips (1440 to the inch),
// the widths of borders eighths of a point, and the sizes of pictures pixels at 96 to the inch.

import {
  BorderStyle,
  Document,
  type IBorderOptions,
  type IFontAttributesProperties,
  type IRunOptions,
  type ISectionOptions,
  Packer,
  Paragraph,
  Tab,
  TextRun,
} from 'docx';
import { fontFor } from '../../../shared/languages.ts';
import { printable } from '../export-sop.ts';

export const DARK_COLOR = '1C1C1A';
export const GRAY_COLOR = '6B7280';
export const CONTENT_WIDTH = 9360;

const INCH = 1440;
const LETTER = {
  size: { width: 8.5 * INCH, height: 11 * INCH },
  margin: { top: INCH, right: INCH, bottom: INCH, left: INCH },
};

export const LIGHT_BORDER: IBorderOptions = { style: BorderStyle.SINGLE, size: 2, color: 'E0DDD8' };
export const NO_BORDER: IBorderOptions = { style: BorderStyle.NONE, size: 0, color: 'FFFFFF' };

export const cellBorders = (border: IBorderOptions) => ({ top: border, bottom: border, left: border, right: border });
export const tableBorders = (border: IBorderOptions) => ({
  ...cellBorders(border),
  insideHorizontal: border,
  insideVertical: border,
});

/** Word writes colours without the "#". */
export const wordColor = (hex: string): string => hex.replace('#', '').toUpperCase();

export type TextLook = Omit<IRunOptions, 'text' | 'children' | 'break'>;

/** Text with its line breaks and tabs, which inside one run would be read as spaces. Dark unless `look` says otherwise. */
export function wordRuns(text: string, look: TextLook): TextRun[] {
  return printable(text)
    .split('\n')
    .map((line, at) => {
      const children = line.split(/(\t)/).map((piece) => (piece === '\t' ? new Tab() : piece));
      return new TextRun({ color: DARK_COLOR, ...look, children, break: at > 0 ? 1 : 0 });
    });
}

const SQUARE = /\p{Ideographic}|\p{Extended_Pictographic}|[\u3000-\u30ff\uac00-\ud7a3\uff01-\uff60]/u;

/** About as wide as Arial draws it, in sizes of its letters. */
const emsOf = (line: string): number =>
  [...line].reduce((sum, letter) => sum + (SQUARE.test(letter) ? 1 : /\p{Lu}/u.test(letter) ? 0.7 : 0.5), 0);

/** A row that may not split loses what does not fit on one page, so one with more text than this is let split. */
export const fitsOnAPage = (text: string, room: { ems: number; lines: number }): boolean =>
  text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(emsOf(line.trimEnd()) / room.ems)), 0) <=
  room.lines;

/** Of a paragraph that a person wrote: it runs in the direction of its first letter. */
export const directionOf = (text: string) => (/^\P{L}*[\u0590-\u08ff]/u.test(text) ? { bidirectional: true } : {});

export const hrParagraph = (): Paragraph =>
  new Paragraph({
    spacing: { before: 80, after: 80 },
    border: { bottom: { style: BorderStyle.SINGLE, size: 4, color: 'E5E7EB' } },
    keepNext: true,
  });

export interface WordFile {
  title: string;
  description?: string;
  /** Chooses the East Asian font. */
  lang: string;
  /** Of text that names no size. */
  textSize?: number;
  /** Each begins a new Letter page. */
  sections: ISectionOptions[];
}

/** The files carry no fonts: each system has this one, or its own of the same widths. */
const LATIN_FONT = 'Arial';

export function packWord({ title, description = '', lang, textSize, sections }: WordFile): Promise<Uint8Array> {
  const font: IFontAttributesProperties = {
    ascii: LATIN_FONT,
    hAnsi: LATIN_FONT,
    cs: LATIN_FONT,
    eastAsia: fontFor(lang)?.family,
  };
  return Packer.toBuffer(
    new Document({
      creator: 'Ostrel',
      lastModifiedBy: 'Ostrel',
      title: printable(title),
      description: printable(description),
      styles: { default: { document: { run: { size: textSize, font } } } },
      sections: sections.map((section) => ({ ...section, properties: { page: LETTER } })),
    }),
  );
}
