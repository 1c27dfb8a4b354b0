// What the reader met in a PDF, from which an engine module can assemble the same text. The short names are its format.

import { fieldsOf, finiteOrNull } from '../../../../shared/plain.ts';

/** `d` is the size after thinning out, and `n` the length of what was encoded, -1 when it could not be. */
export interface EncodingTrace {
  d?: [width: number, height: number];
  n?: number;
}

export interface PictureTrace {
  /** 1 for an inline picture; any other has a name. */
  x: 0 | 1;
  n?: string;
  /** There was room for it. */
  p?: 1;
  /** It had been encoded before. */
  c?: 1;
  m?: ReturnType<typeof describePicture>;
  e?: EncodingTrace;
}

/** The format speaks of pages, each with one text and the pictures behind it. */
export interface PageTrace {
  /** The page could not be loaded. */
  g?: false;
  /** The parts of its text. */
  t?: string[];
  /** Missing when there was no room for pictures any more. */
  o?: PictureTrace[] | 'failed';
}

export function describePicture(picture: unknown) {
  if (!picture) return null;
  const { data, width, height, kind } = fieldsOf(picture);
  return {
    d: Boolean(data),
    w: finiteOrNull(width),
    h: finiteOrNull(height),
    k: finiteOrNull(kind) ?? (kind ? 'other' : null),
    l: finiteOrNull(fieldsOf(data).length),
  };
}

/** How far a page could be read: without its pictures, or for want of room with none of them, or not at all. */
export type Reading = 'whole' | 'text' | 'full' | 'lost';

/** A page as a row of such pages, one for each text, so that each picture keeps its place. */
export function tracePage(parts: readonly (string | PictureTrace)[], reading: Reading): PageTrace[] {
  if (reading === 'lost') return [{ g: false }];
  const begin = (...t: string[]): PageTrace => ({
    t,
    ...(reading !== 'full' && { o: reading === 'text' ? 'failed' : [] }),
  });
  const traced = typeof parts[0] === 'string' ? [] : [begin()];
  for (const part of parts) {
    const last = traced.at(-1)?.o;
    if (typeof part === 'string') traced.push(begin(part));
    else if (Array.isArray(last)) last.push(part);
  }
  return traced;
}
