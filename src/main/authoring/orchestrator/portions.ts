// Cuts a long text into portions that the model can write out in full, where possible just before a heading.

import { isMarkerLine } from '../../../shared/picture-markers.ts';
import { HEADING_RE } from '../../../shared/source-text.ts';

const EARLIEST = Object.freeze({ heading: 0.6, other: 0.5 });

function cutOf(text: string, size: number): number {
  const breaks: number[] = [];
  for (let at = text.lastIndexOf('\n', size); at >= size * EARLIEST.other; at = text.lastIndexOf('\n', at - 1)) {
    breaks.push(at);
  }
  const after = (at: number) => text.slice(at + 1, at + 64);
  const heading = breaks.find((at) => at > size * EARLIEST.heading && HEADING_RE.test(after(at).split('\n')[0] ?? ''));
  // A picture belongs to the text before it, and the model sees one portion at a time.
  const free = breaks.filter((at) => !isMarkerLine(after(at).trimStart().split('\n')[0] ?? ''));
  return heading ?? free.find((at) => text[at + 1] === '\n') ?? free[0] ?? breaks[0] ?? size;
}

export function splitIntoPortions(text: string, size: number): string[] {
  const portions: string[] = [];
  for (let rest = text; rest !== ''; ) {
    const cut = rest.length <= size ? rest.length : cutOf(rest, size);
    portions.push(rest.slice(0, cut));
    rest = rest.slice(cut).replace(/^\n+/, '');
  }
  return portions;
}
