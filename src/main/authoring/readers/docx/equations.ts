// An equation's parts stand above, below and beside each other. On one line, signs tell how they belong together.

import type { Element } from '@xmldom/xmldom';
import { attributeOf, childOf } from './word-xml.ts';

type Signs = readonly [before: string, after: string];

const NONE: Signs = ['', ''];

/** "1" needs no brackets, "a+b" does. */
const bracketsFor = (part: Element): Signs =>
  /[^\p{L}\p{N}.,]/u.test(part.textContent?.trim() ?? '') ? ['(', ')'] : NONE;

function delimiters(group: Element): Signs {
  const properties = childOf(group, 'm:dPr');
  const [begin, end] = ['m:begChr', 'm:endChr'].map((name) => childOf(properties, name));
  return [begin ? attributeOf(begin, 'm', 'val') : '(', end ? attributeOf(end, 'm', 'val') : ')'];
}

/** What goes around a part with this name. */
export function equationSigns(part: Element, name: string): Signs {
  if (name === 'm:d') return delimiters(part);
  const lead = { 'm:num': '', 'm:den': '/', 'm:sup': '^', 'm:rad': '√' }[name];
  if (lead === undefined) return NONE;
  const [before, after] = bracketsFor(part);
  return [lead + before, after];
}
