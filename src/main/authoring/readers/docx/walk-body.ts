// Walks the body of a Word file and names, in reading order, its texts and the pictures that it refers to.

import type { Element } from '@xmldom/xmldom';
import { isHeadingParagraph } from './heading-styles.ts';
import { branchOf, childrenOf, NS, nameOf, unwrapped } from './word-xml.ts';

export type BodyPiece = { text: string; heading?: boolean } | { pictureId: string };

/** In the order in which the pictures of one paragraph are taken. */
const PICTURE_HOLDERS = ['w:drawing', 'w:pict', 'w:object'];
const BLANKS = new Set(['w:tab', 'w:ptab', 'w:br', 'w:cr']);
/** Formatting, and what tracked changes keep of text that is no longer in this place. */
const PASSED_OVER = new Set(['w:pPr', 'w:rPr', 'w:del', 'w:moveFrom']);

function pictureIdOf(element: Element, name: string): string | null {
  if (name === 'a:blip') return element.getAttributeNS(NS.r, 'embed');
  if (name !== 'v:imagedata') return null;
  return element.getAttributeNS(NS.r, 'id') || element.getAttributeNS(NS.r, 'pict');
}

function readParagraph(paragraph: Element): { text: string; pictures: BodyPiece[] } {
  const texts: string[] = [];
  const pictures = PICTURE_HOLDERS.map((): BodyPiece[] => []);
  const addBlank = () => texts.at(-1)?.endsWith(' ') || texts.push(' ');

  function visit(element: Element, holder: number): void {
    const name = nameOf(element);
    if (PASSED_OVER.has(name)) return;
    if (name === 'w:t') texts.push(element.textContent ?? '');
    if (name === 'w:noBreakHyphen') texts.push('-');
    if (BLANKS.has(name) || name === 'w:p') addBlank();
    const pictureId = pictureIdOf(element, name);
    if (pictureId) pictures[holder]?.push({ pictureId });

    const inner = PICTURE_HOLDERS.includes(name) ? PICTURE_HOLDERS.indexOf(name) : holder;
    for (const child of name === 'mc:AlternateContent' ? branchOf(element) : childrenOf(element)) visit(child, inner);
    if (name === 'w:p') addBlank();
  }

  visit(paragraph, -1);
  return { text: texts.join('').trim(), pictures: pictures.flat() };
}

const partsOf = (parent: Element, name: string) =>
  unwrapped(childrenOf(parent)).filter((child) => nameOf(child) === name);

/** A row is one line, unless a picture or an inner table parts it. */
function* readRow(row: Element): Generator<BodyPiece> {
  const texts: string[] = [];
  const flush = (): BodyPiece => ({ text: texts.splice(0).join(' | ') });
  for (const block of partsOf(row, 'w:tc').flatMap((cell) => unwrapped(childrenOf(cell)))) {
    if (nameOf(block) === 'w:tbl') yield* [flush(), ...readTable(block)];
    if (nameOf(block) !== 'w:p') continue;
    const { text, pictures } = readParagraph(block);
    if (text !== '') texts.push(text);
    if (pictures.length > 0) yield* [flush(), ...pictures];
  }
  yield flush();
}

function* readTable(table: Element): Generator<BodyPiece> {
  for (const row of partsOf(table, 'w:tr')) yield* readRow(row);
}

/** A text may be empty. */
export function* walkBody(body: Element, headingStyles: ReadonlySet<string>): Generator<BodyPiece> {
  for (const block of unwrapped(childrenOf(body))) {
    if (nameOf(block) === 'w:tbl') {
      yield* readTable(block);
      continue;
    }
    const { text, pictures } = readParagraph(block);
    if (nameOf(block) === 'w:p') yield { text, heading: isHeadingParagraph(block, headingStyles) };
    yield* pictures;
  }
}
