// Walks the body of a Word file and names, in reading order, its texts and the pictures that it refers to.

import { type Document, Element } from '@xmldom/xmldom';
import { beginsBeside } from '../../../../shared/list-items.ts';
import { isStepLabel } from '../../../../shared/section-names.ts';
import { isCaption } from '../../../../shared/source-lines.ts';
import { symbolsShown } from '../symbol-fonts.ts';
import { equationSigns } from './equations.ts';
import { isHeadingParagraph } from './headings.ts';
import { BULLET } from './list-numbers.ts';
import { isSign, ownDiscOf } from './signs.ts';
import type { StyleChain } from './styles.ts';
import { attributeOf, branchOf, childOf, childrenOf, isOn, nameOf, unwrapped, valOf } from './word-xml.ts';

export type BodyPiece = { text: string; heading?: boolean } | { pictureId: string };

/** What the other parts of the file say about its paragraphs. */
export interface Setting {
  styles: StyleChain;
  /** What Word prints before the paragraph; empty for most. */
  listNumber(paragraph: Element): string;
  /** By their kind and id, such as "w:footnote 2". */
  notes: ReadonlyMap<string, Element>;
}

/** In the order in which the pictures of one paragraph are taken. */
const PICTURE_HOLDERS = ['w:drawing', 'w:pict', 'w:object'];
const NOTE_REFERENCES = new Map([
  ['w:footnoteReference', 'w:footnote'],
  ['w:endnoteReference', 'w:endnote'],
]);
const BLANKS = new Set(['w:tab', 'w:ptab']);
const BREAKS = new Set(['w:br', 'w:cr']);
/** Formatting, what tracked changes keep of text that is no longer in this place, and how a word is read aloud. */
const PASSED_OVER = new Set(['w:pPr', 'w:rPr', 'w:del', 'w:moveFrom', 'w:rt']);
/** Also in equations. */
const TEXTS = new Set(['w:t', 'm:t']);

function pictureIdOf(element: Element, name: string): string {
  if (name === 'a:blip') return attributeOf(element, 'r', 'embed');
  if (name !== 'v:imagedata') return '';
  return attributeOf(element, 'r', 'id') || attributeOf(element, 'r', 'pict');
}

/** What a style says of hiding its text, if it says anything. `naming` is the element that holds its id. */
const hidingBy = (naming: Element | undefined, styles: StyleChain): Element | undefined =>
  styles(valOf(naming))
    .map((style) => childOf(childOf(style, 'w:rPr'), 'w:vanish'))
    .find(Boolean);

/** Whoever hid a text in Word does not expect it in an SOP. */
function isHidden(run: Element, styles: StyleChain, byParagraph: Element | undefined): boolean {
  const properties = childOf(run, 'w:rPr');
  const own = childOf(properties, 'w:vanish');
  return isOn(own ?? hidingBy(childOf(properties, 'w:rStyle'), styles) ?? byParagraph);
}

function shownText(text: Element): string {
  const run = text.parentNode instanceof Element ? text.parentNode : undefined;
  const font = attributeOf(childOf(childOf(run, 'w:rPr'), 'w:rFonts'), 'w', 'ascii');
  return symbolsShown(text.textContent ?? '', font);
}

function symbolIn(element: Element): string {
  const code = Number.parseInt(attributeOf(element, 'w', 'char'), 16);
  return Number.isNaN(code) ? '' : symbolsShown(String.fromCharCode(code), attributeOf(element, 'w', 'font'));
}

/** The footnotes and endnotes of the parts that hold them. */
export function readNotes(parts: (Document | undefined)[]): Map<string, Element> {
  const notes = parts.flatMap((part) => childrenOf(childrenOf(part)[0]));
  return new Map(notes.map((note) => [`${nameOf(note)} ${attributeOf(note, 'w', 'id')}`, note]));
}

/** A note stands in brackets where the text refers to it. One that refers to others says nothing of them. */
function noteText(reference: Element, name: string, setting: Setting): string {
  const note = setting.notes.get(`${NOTE_REFERENCES.get(name)} ${attributeOf(reference, 'w', 'id')}`);
  const paragraphs = childrenOf(note).map((child) => readParagraph(child, { ...setting, notes: new Map() }).text);
  const text = onOneLine(paragraphs.filter(Boolean).join(' '));
  return text && ` (${text})`;
}

interface Paragraph {
  text: string;
  pictures: BodyPiece[];
  /** What is printed in it although it has no word of its own. */
  numberAlone: string;
}

function readParagraph(paragraph: Element, setting: Setting): Paragraph {
  const { styles, listNumber } = setting;
  const texts: string[] = [];
  const pictures = PICTURE_HOLDERS.map((): BodyPiece[] => []);
  /** Of the innermost paragraph, until its first word. */
  let number = '';
  let numberAlone = '';
  let hiding: Element | undefined;

  const addBlank = () => /\s$/.test(texts.at(-1) ?? '') || texts.push(' ');
  /** A break between pages or columns is none between lines. */
  const addBreak = (element: Element) =>
    ['page', 'column'].includes(attributeOf(element, 'w', 'type')) ? addBlank() : texts.push('\n');
  function addText(text: string): void {
    if (number !== '' && text.trim() !== '') {
      // A number alone could be an amount.
      texts.push(/^\d+$/.test(number) && !isHeadingParagraph(paragraph, styles) ? `${number}. ` : `${number} `);
      number = '';
    }
    texts.push(text);
  }

  function visit(element: Element, holder: number): void {
    const name = nameOf(element);
    if (PASSED_OVER.has(name) || (name === 'w:r' && isHidden(element, styles, hiding))) return;
    if (TEXTS.has(name)) addText(shownText(element));
    if (name === 'w:sym') addText(symbolIn(element));
    if (name === 'w:noBreakHyphen') addText('-');
    if (NOTE_REFERENCES.has(name)) addText(noteText(element, name, setting));
    if (BLANKS.has(name) || name === 'w:p') addBlank();
    if (BREAKS.has(name)) addBreak(element);
    const pictureId = pictureIdOf(element, name);
    if (pictureId) pictures[holder]?.push({ pictureId });

    const [outerNumber, outerHiding] = [number, hiding];
    if (name === 'w:p') {
      number = listNumber(element);
      hiding = hidingBy(childOf(childOf(element, 'w:pPr'), 'w:pStyle'), styles);
    }
    const [before, after] = equationSigns(element, name);
    if (before) addText(before);
    const isHolder = PICTURE_HOLDERS.includes(name);
    const inner = isHolder ? (isSign(element) ? -1 : PICTURE_HOLDERS.indexOf(name)) : holder;
    for (const child of name === 'mc:AlternateContent' ? branchOf(element) : childrenOf(element)) visit(child, inner);
    if (after) addText(after);
    if (name !== 'w:p') return;
    numberAlone = number;
    number = outerNumber;
    hiding = outerHiding;
    addBlank();
  }

  visit(paragraph, -1);
  return { text: texts.join('').trim(), pictures: pictures.flat(), numberAlone };
}

/** For what has to stay one line. */
const onOneLine = (text: string) => text.replace(/\s*\n\s*/g, ' ');

const partsOf = (parent: Element, name: string) =>
  unwrapped(childrenOf(parent)).filter((child) => nameOf(child) === name);

const cellsOf = (row: Element) => partsOf(row, 'w:tc');

/** Its texts share the row's line; its pictures, their captions and the rows of an inner table have their own. */
type Cell = (string | BodyPiece)[];

const hasText = (cell: Cell) => cell.some((piece) => typeof piece === 'string' && /\p{L}/u.test(piece));
const isPhoto = (cell: Cell) =>
  cell.some((piece) => typeof piece !== 'string' && 'pictureId' in piece) &&
  cell.every((piece) => typeof piece !== 'string' && ('pictureId' in piece || isCaption(piece.text)));

/** Many have a first cell with a number alone. */
function readRow(row: Element, setting: Setting): Cell[] {
  let rowNumber = '';
  function readBlock(block: Element): Cell {
    if (nameOf(block) === 'w:tbl') return [...readTable(block, setting)];
    if (nameOf(block) !== 'w:p') return [];
    const { text, pictures, numberAlone } = readParagraph(block, setting);
    const line = `${rowNumber} ${onOneLine(text)}`.trim();
    rowNumber = text === '' && numberAlone !== BULLET ? numberAlone || rowNumber : '';
    return [...(text === '' ? [] : [isCaption(text) ? { text: line } : line]), ...pictures];
  }
  return cellsOf(row).map((cell) => unwrapped(childrenOf(cell)).flatMap(readBlock));
}

/** Photos in a row of their own belong to the texts above or below them, each to its own. */
function joinPhotoRows(rows: readonly Cell[][]): Cell[][] {
  const joined: Cell[][] = [];
  for (const row of rows) {
    const above = joined.at(-1) ?? [];
    const [photos, texts] = row.some(isPhoto) ? [row, above] : [above, row];
    const arePairs = photos.length === texts.length && photos.filter(isPhoto).length > 1;
    if (arePairs && !photos.some(hasText) && !texts.some((cell) => cell.some((piece) => typeof piece !== 'string')))
      joined[joined.length - 1] = texts.map((cell, at) => [...cell, ...(photos[at] ?? [])]);
    else joined.push(row);
  }
  return joined;
}

/** A row is one line, and the photo beside it follows. Where there are several of both, each has its own. */
function cardsOf(row: readonly Cell[]): Cell[][] {
  const areMany = [hasText, isPhoto].every((has) => row.filter(has).length > 1);
  const begins = row.find((cell) => isPhoto(cell) || hasText(cell)) ?? [];
  const cards: Cell[][] = [[]];
  for (const cell of row) {
    if (areMany && isPhoto(cell) === isPhoto(begins) && cards.at(-1)?.some(isPhoto)) cards.push([]);
    cards.at(-1)?.push(cell);
  }
  return cards;
}

function* tellCard(card: readonly Cell[]): Generator<BodyPiece> {
  const texts: string[] = [];
  for (const piece of card.toSorted((one, other) => Number(isPhoto(one)) - Number(isPhoto(other))).flat()) {
    const isWhole = typeof piece !== 'string' || beginsBeside(texts, piece);
    if (isWhole) yield { text: texts.splice(0).join(' | ') };
    if (typeof piece === 'string') texts.push(piece);
    else yield piece;
  }
  yield { text: texts.join(' | ') };
}

function* readTable(table: Element, setting: Setting): Generator<BodyPiece> {
  const rows = partsOf(table, 'w:tr');
  const first = rows.flatMap(cellsOf).flatMap((cell) => partsOf(cell, 'w:p'))[0];
  if (first && ownDiscOf(first)) {
    // The steps of an exported SOP, side by side: each column has the text above its picture.
    const columns = Math.max(...rows.map((row) => cellsOf(row).length));
    for (let at = 0; at < columns; at++)
      for (const cell of rows.flatMap((row) => cellsOf(row)[at] ?? [])) yield* walkBody(cell, setting);
    return;
  }
  const cards = joinPhotoRows(rows.map((row) => readRow(row, setting))).flatMap(cardsOf);
  for (const card of cards) yield* tellCard(card);
}

/** A text may be empty. */
export function* walkBody(body: Element, setting: Setting): Generator<BodyPiece> {
  for (const block of unwrapped(childrenOf(body))) {
    if (nameOf(block) === 'w:tbl') {
      yield* readTable(block, setting);
      continue;
    }
    const { text, pictures } = readParagraph(block, setting);
    const disc = ownDiscOf(block);
    const heading = disc !== '' || isHeadingParagraph(block, setting.styles);
    const label = disc === '' || isStepLabel(text) ? '' : `Step ${disc}: `;
    if (nameOf(block) === 'w:p') yield { text: heading ? label + onOneLine(text) : text, heading };
    yield* pictures;
  }
}
