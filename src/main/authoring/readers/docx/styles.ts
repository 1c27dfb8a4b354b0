// The styles of a Word file. A style takes over whatever it does not say itself from the one that it is based on.

import type { Document, Element } from '@xmldom/xmldom';
import { attributeOf, childOf, childrenOf, nameOf, valOf } from './word-xml.ts';

const LONGEST_CHAIN = 11;

/** A style and those it is based on, the nearest first; none for an id that is not known. */
export type StyleChain = (id: string) => readonly Element[];

export const styleIdOf = (style: Element): string => attributeOf(style, 'w', 'styleId');

export function readStyles(styles: Document | undefined): StyleChain {
  const all = childrenOf(childOf(styles, 'w:styles')).filter((element) => nameOf(element) === 'w:style');
  const byId = new Map(all.map((style) => [styleIdOf(style), style]));
  byId.delete('');
  const chains = new Map<string, Element[]>();

  function follow(id: string): Element[] {
    const chain: Element[] = [];
    for (let style = byId.get(id); style && chain.length < LONGEST_CHAIN; ) {
      chain.push(style);
      style = byId.get(valOf(childOf(style, 'w:basedOn')));
    }
    return chain;
  }

  return (id) => {
    const chain = chains.get(id) ?? follow(id);
    chains.set(id, chain);
    return chain;
  };
}
