// Which pictures a page paints, and where.

import { OPS, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { fieldsOf, finiteOrNull, listOf } from '../../../../shared/plain.ts';
import { type Box, boxOf, joined, type Matrix } from './places.ts';

export interface Painted extends Box {
  /** The name of an image object, or an inline picture itself. */
  picture: unknown;
}

/** Some scanners store a page as a stencil for its ink. Smaller ones are letters, ticks and lines. */
const SMALLEST_STENCIL = 400;

/** Null when the operation paints no picture. */
function paintedBy(operation: number | undefined, painted: unknown): unknown {
  if (operation === OPS.paintImageXObject || operation === OPS.paintInlineImageXObject) return painted;
  if (operation !== OPS.paintImageMaskXObject) return null;
  const { data, width, height } = fieldsOf(painted);
  const side = Math.min(finiteOrNull(width) ?? 0, finiteOrNull(height) ?? 0);
  return side >= SMALLEST_STENCIL && typeof data === 'string' ? data : null;
}

const OPENING = new Set<unknown>([OPS.save, OPS.paintFormXObjectBegin, OPS.beginAnnotation]);
const CLOSING = new Set<unknown>([OPS.restore, OPS.paintFormXObjectEnd, OPS.endAnnotation]);

export async function paintedPictures(page: PDFPageProxy, toPage: Matrix): Promise<Painted[]> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const outer: Matrix[] = [];
  let place = toPage;
  return fnArray.flatMap((operation, at) => {
    const given = listOf(argsArray[at]);
    if (OPENING.has(operation)) outer.push(place);
    else if (CLOSING.has(operation)) place = outer.pop() ?? toPage;
    if (operation === OPS.transform) place = joined(place, given);
    if (operation === OPS.paintFormXObjectBegin) place = joined(place, given[0]);
    // An annotation has its place on the page, whatever was drawn before it.
    if (operation === OPS.beginAnnotation) place = joined(joined(toPage, given[2]), given[3]);
    const picture = paintedBy(operation, given[0]);
    return picture === null ? [] : { picture, ...boxOf(place) };
  });
}
