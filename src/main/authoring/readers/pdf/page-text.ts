// The words of a PDF page, in pieces: its own text, and what was typed into its fields or onto it.

import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { fieldsOf, finiteOrNull, isRecord, listOf, type PlainRecord, textOr } from '../../../../shared/plain.ts';
import { symbolsShown } from '../symbol-fonts.ts';

type Items = Awaited<ReturnType<PDFPageProxy['getTextContent']>>['items'];
type TextItem = Extract<Items[number], { str: string }>;

interface Piece {
  text: string;
  /** Where it begins on the page; up is larger. */
  x: number;
  y: number;
}

/** In sizes of the letters. */
const WITHIN_A_WORD = 0.15;
const FLAGS_OF_HIDDEN = 0x02 | 0x20;

/** Fonts without a character map give control characters. */
const readable = (text: string) => symbolsShown(text).replace(/\p{Cc}/gu, ' ');

/**
 * The library begins a new item at each change of font or spacing, also in the middle of a word, and in some fonts it
 * puts blanks between the letters. So only the distance tells where a word ends.
 */
function touches(before: TextItem, { transform, width }: TextItem): boolean {
  const [a = 0, b = 0, c = 0, d = 0, x = 0, y = 0] = transform;
  const [right, up] = [x - (before.transform[4] ?? 0), y - (before.transform[5] ?? 0)];
  const [length, size] = [Math.hypot(a, b) || 1, Math.hypot(c, d)];
  const along = (right * a + up * b) / length;
  const across = (up * a - right * b) / length;
  const gap = along < 0 ? -along - width : along - before.width;
  return Math.max(Math.abs(across), Math.abs(gap)) < size * WITHIN_A_WORD;
}

function piecesOf(items: Items): Piece[] {
  const pieces: Piece[] = [];
  let before: TextItem | undefined;
  for (const item of items) {
    if (!('str' in item) || item.str.trim() === '') continue;
    const last = pieces.at(-1);
    if (before && last && touches(before, item)) last.text += readable(item.str);
    else pieces.push({ text: readable(item.str), x: item.transform[4] ?? 0, y: item.transform[5] ?? 0 });
    before = item;
  }
  return pieces;
}

/** What is chosen in a list is stored by a name that nobody sees. */
function shownChoice(value: unknown, options: unknown): string {
  const option = listOf(options).find((one) => fieldsOf(one).exportValue === value);
  return textOr(fieldsOf(option).displayValue) || textOr(value);
}

function typedText(annotation: PlainRecord): string {
  const { subtype, fieldType, fieldValue, options, contentsObj } = annotation;
  if (subtype === 'FreeText') return textOr(fieldsOf(contentsObj).str);
  if (subtype !== 'Widget') return '';
  if (fieldType === 'Tx') return textOr(fieldValue);
  const chosen = Array.isArray(fieldValue) ? fieldValue : [fieldValue];
  return fieldType === 'Ch' ? chosen.map((value) => shownChoice(value, options)).join(', ') : '';
}

/** What somebody typed stands behind the text to its left, which names it, and otherwise at the end. */
function insertTyped(pieces: Piece[], annotation: unknown): void {
  if (!isRecord(annotation) || annotation.hidden === true || annotation.password === true) return;
  if ((finiteOrNull(annotation.annotationFlags) ?? 0) & FLAGS_OF_HIDDEN) return;
  const text = readable(typedText(annotation)).trim();
  if (text === '') return;
  const [left = 0, bottom = 0, , top = 0] = listOf(annotation.rect).map((side) => finiteOrNull(side) ?? 0);
  const at = pieces.findLastIndex(({ x, y }) => x < left && y > bottom - 2 && y < top);
  pieces.splice(at < 0 ? pieces.length : at + 1, 0, { text, x: left, y: bottom });
}

export async function pageTexts(page: PDFPageProxy): Promise<string[]> {
  const pieces = piecesOf((await page.getTextContent()).items);
  for (const annotation of await page.getAnnotations().catch(() => [])) insertTyped(pieces, annotation);
  return pieces.map(({ text }) => text);
}
