// The arithmetic of turning a picture by quarter turns clockwise.

import type { ViewSize } from '../../../sheet/lightbox/view.ts';

export const quarterTurns = (count: number): number => ((Math.round(count) % 4) + 4) % 4;

export const turnedSize = ({ w, h }: ViewSize, turns: number): ViewSize =>
  turns % 2 === 1 ? { w: h, h: w } : { w, h };

/** In whole numbers, so that pixels are copied and not blended: an angle's sine is never quite 0. */
export function turnTransform({ w, h }: ViewSize, turns: number): DOMMatrix2DInit {
  const [cos = 1, sin = 0, e = 0, f = 0] =
    [
      [1, 0, 0, 0],
      [0, 1, h, 0],
      [-1, 0, w, h],
      [0, -1, 0, w],
    ][turns] ?? [];
  return { a: cos, b: sin, c: -sin, d: cos, e, f };
}

/** A photo stays a JPEG. Everything else becomes a PNG, which keeps a screenshot's text sharp. */
export function pictureMime(address: string): 'image/jpeg' | 'image/png' {
  const isJpeg = address.startsWith('data:') ? /^data:image\/jpe?g[;,]/i : /\.jpe?g(?:[?#]|$)/i;
  return isJpeg.test(address) ? 'image/jpeg' : 'image/png';
}
