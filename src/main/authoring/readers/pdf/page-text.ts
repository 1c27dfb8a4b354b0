// The words of a PDF page, in pieces with their places: its own text, what was typed into its fields or onto it, and what
// the stamps of its signatures say.

import { OPS, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { fieldsOf, finiteOrNull, isRecord, listOf, type PlainRecord, textOr } from '../../../../shared/plain.ts';
import { symbolsShown } from '../symbol-fonts.ts';
import { joined, type Matrix } from './places.ts';

type Items = Awaited<ReturnType<PDFPageProxy['getTextContent']>>['items'];
type TextItem = Extract<Items[number], { str: string }>;

/** Its place is that on the page as it is shown; down is larger. */
export interface Piece {
  text: string;
  left: number;
  right: number;
  baseline: number;
  /** Of its letters. */
  size: number;
  font: string;
}

/** In sizes of the letters. */
const WITHIN_A_WORD = 0.15;
const FLAGS_OF_HIDDEN = 0x02 | 0x20;
const TYPED_SIZE = 10;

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

function pieceOf(item: TextItem, toPage: Matrix): Piece {
  const [a, b, c, d, x, y] = joined(toPage, item.transform);
  const end = x + (item.width * a) / (Math.hypot(a, b) || 1);
  return {
    text: readable(item.str),
    left: Math.min(x, end),
    right: Math.max(x, end),
    baseline: y,
    size: Math.hypot(c, d),
    font: item.fontName,
  };
}

function piecesOf(items: Items, toPage: Matrix): Piece[] {
  const pieces: Piece[] = [];
  let before: TextItem | undefined;
  for (const item of items) {
    if (!('str' in item) || item.str.trim() === '') continue;
    const last = pieces.at(-1);
    const piece = pieceOf(item, toPage);
    if (before && last && touches(before, item)) {
      last.text += piece.text;
      last.left = Math.min(last.left, piece.left);
      last.right = Math.max(last.right, piece.right);
    } else pieces.push(piece);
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

const isStamp = (annotation: PlainRecord) => annotation.fieldType === 'Sig' && annotation.hasAppearance === true;

/** What a signature shows, such as who signed and when, by its id. It is only drawn, and stored nowhere as a text. */
async function stampTexts(page: PDFPageProxy): Promise<Map<unknown, string>> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const texts = new Map<unknown, string>();
  let stamp: unknown;
  for (const [at, operation] of fnArray.entries()) {
    const [first] = listOf(argsArray[at]);
    if (operation === OPS.beginAnnotation) stamp = first;
    if (operation !== OPS.showText) continue;
    const glyphs = listOf(first).map((glyph) => textOr(fieldsOf(glyph).unicode));
    texts.set(stamp, `${texts.get(stamp) ?? ''} ${glyphs.join('')}`);
  }
  return texts;
}

/** What somebody typed stands behind the text to its left, which names it, and otherwise at the end. */
function insertTyped(pieces: Piece[], annotation: PlainRecord, typed: string, toPage: Matrix): void {
  if (annotation.hidden === true || annotation.password === true) return;
  if ((finiteOrNull(annotation.annotationFlags) ?? 0) & FLAGS_OF_HIDDEN) return;
  const text = readable(typed).replace(/\s+/g, ' ').trim();
  if (text === '') return;
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = listOf(annotation.rect).map((side) => finiteOrNull(side) ?? 0);
  const corners = [joined(toPage, [1, 0, 0, 1, x1, y1]), joined(toPage, [1, 0, 0, 1, x2, y2])];
  const [left = 0, right = 0] = corners.map(([, , , , x]) => x).sort((a, b) => a - b);
  const [top = 0, bottom = 0] = corners.map(([, , , , , y]) => y).sort((a, b) => a - b);
  const at = pieces.findLastIndex((piece) => piece.left < left && piece.baseline > top && piece.baseline < bottom + 2);
  const { baseline, size } = pieces[at] ?? { baseline: bottom, size: TYPED_SIZE };
  // The field is mostly longer than what stands in it.
  const end = Math.min(right, left + (text.length * size) / 2);
  const piece = { text, left, right: end, baseline, size, font: '' };
  pieces.splice(at < 0 ? pieces.length : at + 1, 0, piece);
}

export async function pageText(page: PDFPageProxy, toPage: Matrix): Promise<Piece[]> {
  const pieces = piecesOf((await page.getTextContent()).items, toPage);
  const annotations = (await page.getAnnotations().catch(() => [])).filter(isRecord);
  const stamps = annotations.some(isStamp) ? await stampTexts(page).catch(() => null) : null;
  for (const annotation of annotations) {
    const stamp = isStamp(annotation) ? stamps?.get(annotation.id) : undefined;
    insertTyped(pieces, annotation, stamp ?? typedText(annotation), toPage);
  }
  return pieces;
}
