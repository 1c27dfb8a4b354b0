// Which paragraphs of a Word file are headings: by their style, by what that is based on, or by their outline level.

import type { Element } from '@xmldom/xmldom';
import { type StyleChain, styleIdOf } from './styles.ts';
import { attributeOf, childOf, valOf } from './word-xml.ts';

const HEADING_NAME = /^(?:heading\s*[1-9]|title)$/i;

function hasOutlineLevel(properties: Element | undefined): boolean {
  const level = Number.parseInt(valOf(childOf(properties, 'w:outlineLvl')), 10);
  return level >= 0 && level <= 8;
}

function isHeadingStyle(style: Element): boolean {
  if (attributeOf(style, 'w', 'type') !== 'paragraph') return false;
  const names = [styleIdOf(style), valOf(childOf(style, 'w:name'))];
  return names.some((name) => HEADING_NAME.test(name)) || hasOutlineLevel(childOf(style, 'w:pPr'));
}

export function isHeadingParagraph(paragraph: Element, styles: StyleChain): boolean {
  const properties = childOf(paragraph, 'w:pPr');
  return styles(valOf(childOf(properties, 'w:pStyle'))).some(isHeadingStyle) || hasOutlineLevel(properties);
}
