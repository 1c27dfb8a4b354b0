// Which paragraphs of a Word file are headings: by their style, by what that is based on, or by their outline level.

import type { Document, Element } from '@xmldom/xmldom';
import { childOf, childrenOf, NS, nameOf, valOf } from './word-xml.ts';

const HEADING_NAME = /^(?:heading\s*[1-9]|title)$/i;
const LONGEST_CHAIN = 10;

function hasOutlineLevel(properties: Element | undefined): boolean {
  const level = Number.parseInt(valOf(childOf(properties, 'w:outlineLvl')), 10);
  return level >= 0 && level <= 8;
}

/** The ids of the paragraph styles that count as headings. */
export function headingStylesOf(styles: Document): Set<string> {
  const headings = new Set<string>();
  const basedOn = new Map<string, string>();
  for (const style of childrenOf(childOf(styles, 'w:styles'))) {
    const id = style.getAttributeNS(NS.w, 'styleId');
    if (!id || nameOf(style) !== 'w:style' || style.getAttributeNS(NS.w, 'type') !== 'paragraph') continue;
    const named = [id, valOf(childOf(style, 'w:name'))].some((name) => HEADING_NAME.test(name));
    if (named || hasOutlineLevel(childOf(style, 'w:pPr'))) headings.add(id);
    basedOn.set(id, valOf(childOf(style, 'w:basedOn')));
  }

  function leadsToHeading(id: string, stepsLeft: number): boolean {
    const base = basedOn.get(id);
    return !!base && stepsLeft > 0 && (headings.has(base) || leadsToHeading(base, stepsLeft - 1));
  }
  for (const id of basedOn.keys()) if (leadsToHeading(id, LONGEST_CHAIN)) headings.add(id);
  return headings;
}

export function isHeadingParagraph(paragraph: Element, headingStyles: ReadonlySet<string>): boolean {
  const properties = childOf(paragraph, 'w:pPr');
  return headingStyles.has(valOf(childOf(properties, 'w:pStyle'))) || hasOutlineLevel(properties);
}
