// The part of a picture that is kept, as fractions of its width and height.

import { loadSharp } from '../../../pictures/load-sharp.ts';

const MIN_SIDE = 16;
/** A crop keeps at least this much of the width and of the height. */
const KEEP_MIN = 0.55;

export interface Crop {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export type Side = 'top' | 'bottom' | 'left' | 'right';

export const EDGES = ['x0', 'y0', 'x1', 'y1'] as const;
export const WHOLE: Crop = Object.freeze({ x0: 0, y0: 0, x1: 1, y1: 1 });

export const widthOf = ({ x0, x1 }: Crop) => x1 - x0;
export const heightOf = ({ y0, y1 }: Crop) => y1 - y0;
export const areaOf = (crop: Crop) => widthOf(crop) * heightOf(crop);
export const overlaps = (a: Crop, b: Crop) => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;
export const isWhole = (crop: Crop) => EDGES.every((edge) => crop[edge] === WHOLE[edge]);
export const keepsEnough = (crop: Crop, of: Crop) =>
  widthOf(crop) >= KEEP_MIN * widthOf(of) && heightOf(crop) >= KEEP_MIN * heightOf(of);

/** Pixel edges of a picture of this size, as fractions. */
export const fractionsOf = ({ x0, y0, x1, y1 }: Crop, w: number, h: number): Crop => ({
  x0: x0 / w,
  x1: x1 / w,
  y0: y0 / h,
  y1: y1 / h,
});

/** The first of the largest. */
export const largest = <T>(list: readonly T[], sizeOf: (each: T) => number): T | undefined =>
  list.toSorted((a, b) => sizeOf(b) - sizeOf(a))[0];

/** The picture, or a part of it, stretched to grey bytes of this size. */
export async function greyOf(png: Buffer, w: number, h: number, part = WHOLE): Promise<Buffer> {
  const picture = (await loadSharp())(png);
  const size = await picture.metadata();
  const span = (from: number, to: number, length: number) => {
    const start = Math.min(length - 1, Math.floor(from * length));
    return [start, Math.min(length - start, Math.max(1, Math.floor((to - from) * length)))] as const;
  };
  const [[left, width], [top, height]] = [span(part.x0, part.x1, size.width), span(part.y0, part.y1, size.height)];
  return picture
    .extract({ left, top, width, height })
    .removeAlpha()
    .greyscale()
    .resize(w, h, { fit: 'fill' })
    .raw()
    .toBuffer();
}

export async function applyCrop(png: Buffer, crop?: Crop | null): Promise<Buffer> {
  if (!crop || isWhole(crop)) return png;
  const picture = (await loadSharp())(png);
  const size = await picture.metadata();
  const [left, top] = [Math.max(0, Math.round(crop.x0 * size.width)), Math.max(0, Math.round(crop.y0 * size.height))];
  const width = Math.min(size.width - left, Math.round(widthOf(crop) * size.width));
  const height = Math.min(size.height - top, Math.round(heightOf(crop) * size.height));
  return width < MIN_SIDE || height < MIN_SIDE ? png : picture.extract({ left, top, width, height }).png().toBuffer();
}
