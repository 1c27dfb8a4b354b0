// Finding one's way in the XML of a Word file. Elements are known by namespace and local name, never by prefix.

import { DOMParser, type Document, Element, type Node } from '@xmldom/xmldom';

export const NS = Object.freeze({
  w: 'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  a: 'http://schemas.openxmlformats.org/drawingml/2006/main',
  r: 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
  v: 'urn:schemas-microsoft-com:vml',
  m: 'http://schemas.openxmlformats.org/officeDocument/2006/math',
  mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006',
});

/** What a file of the "Strict" kind says in their place. */
export const STRICT_NS = Object.freeze({
  w: 'http://purl.oclc.org/ooxml/wordprocessingml/main',
  a: 'http://purl.oclc.org/ooxml/drawingml/main',
  r: 'http://purl.oclc.org/ooxml/officeDocument/relationships',
  m: 'http://purl.oclc.org/ooxml/officeDocument/math',
});

const PREFIXES = new Map<string | null, string>(
  [NS, STRICT_NS].flatMap((names) => Object.entries(names).map(([prefix, uri]) => [uri, prefix] as const)),
);

/** Expands no entities of the file's own. The decoder drops a byte-order mark, which the parser would refuse. */
export const parseXml = (bytes: Uint8Array): Document =>
  new DOMParser({ onError: () => {}, locator: false }).parseFromString(new TextDecoder().decode(bytes), 'text/xml');

/** Such as "w:p", whatever prefix the file uses. */
export const nameOf = (element: Element): string => `${PREFIXES.get(element.namespaceURI) ?? ''}:${element.localName}`;

/** By siblings: the parser's live lists are slow to index. */
export function childrenOf(parent: Node | undefined): Element[] {
  const children: Element[] = [];
  for (let node = parent?.firstChild; node; node = node.nextSibling) if (node instanceof Element) children.push(node);
  return children;
}

export function childOf(parent: Node | undefined, name: string): Element | undefined {
  for (let node = parent?.firstChild; node; node = node.nextSibling) {
    if (node instanceof Element && nameOf(node) === name) return node;
  }
  return undefined;
}

/** Empty when it is missing. */
export const attributeOf = (element: Element | undefined, prefix: keyof typeof STRICT_NS, name: string): string =>
  element?.getAttributeNS(NS[prefix], name) || element?.getAttributeNS(STRICT_NS[prefix], name) || '';

export const valOf = (element: Element | undefined): string => attributeOf(element, 'w', 'val');

/** Of a setting that is on by being there, unless it says otherwise. */
export const isOn = (setting: Element | undefined): boolean =>
  setting !== undefined && !['0', 'false', 'off'].includes(valOf(setting));

/** Alternate content says one thing in several ways, of which one is read. */
export const branchOf = (alternatives: Element): Element[] =>
  childrenOf(childOf(alternatives, 'mc:Choice') ?? childOf(alternatives, 'mc:Fallback'));

/** The children, with content controls and alternate content replaced by what they hold. */
export const unwrapped = (children: Element[]): Element[] =>
  children.flatMap((child) => {
    const name = nameOf(child);
    if (name === 'w:sdt') return unwrapped(childrenOf(childOf(child, 'w:sdtContent')));
    return name === 'mc:AlternateContent' ? unwrapped(branchOf(child)) : [child];
  });
