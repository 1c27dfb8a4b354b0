// What the reader met in a PDF, from which an engine module can assemble the same text. The short names are its format.

import { fieldsOf, finiteOrNull } from '../../../../shared/plain.ts';

/** `d` is the size after thinning out, and `n` the length of the PNG, -1 when it could not be encoded. */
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

export interface PageTrace {
  /** The page could not be loaded. */
  g?: false;
  /** Its text items; null when they could not be read. */
  t?: (string | null)[] | null;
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
