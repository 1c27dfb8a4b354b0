// Small pictures in a Word file, which are signs and no photos, and among them the number discs that our own exports put
// before each step.

import type { Element } from '@xmldom/xmldom';
import { childrenOf } from './word-xml.ts';

const EMU_PER_MM = 36_000;
const POINTS_PER_MM = 72 / 25.4;
const SMALLEST_PHOTO_MM = 7;
const OWN_DISC = /^circle(\d+)$/;

/** The drawing's frame in the text, which holds its size and its name. */
const inFrame = (drawing: Element, name: string) =>
  childrenOf(childrenOf(drawing)[0]).find(({ localName }) => localName === name);

/** The longer side; infinite when the file does not say. */
function sideOf(holder: Element): number {
  const extent = inFrame(holder, 'extent');
  const sides = ['cx', 'cy'].map((name) => Number(extent?.getAttribute(name) || Number.NaN) / EMU_PER_MM);
  const style = childrenOf(holder).flatMap((shape) => shape.getAttribute('style') ?? [])[0] ?? '';
  const inPoints = Array.from(
    style.matchAll(/(?:^|;)\s*(?:width|height):([\d.]+)pt/g),
    ([, size]) => Number(size) / POINTS_PER_MM,
  );
  const known = [...sides, ...inPoints].filter((side) => !Number.isNaN(side));
  return known.length > 0 ? Math.max(...known) : Number.POSITIVE_INFINITY;
}

/** `holder` is what holds a picture: a drawing, or one of the older kinds. */
export const isSign = (holder: Element): boolean => sideOf(holder) < SMALLEST_PHOTO_MM;

/** The number of the step of an exported SOP that begins with the paragraph; empty for all others. */
export const ownDiscOf = (paragraph: Element): string =>
  childrenOf(paragraph)
    .flatMap(childrenOf)
    .flatMap((holder) => OWN_DISC.exec(inFrame(holder, 'docPr')?.getAttribute('name') ?? '')?.[1] ?? [])
    .join('');
