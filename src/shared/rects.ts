// Rectangles on a picture, as the text reader and the blurs write them.

/** Left, top, width and height; in pixels unless said otherwise. */
export type Rect = [x: number, y: number, width: number, height: number];

export interface Size {
  w: number;
  h: number;
}

export const isBox = (value: unknown): value is Rect =>
  Array.isArray(value) && value.length === 4 && value.every(Number.isFinite);

export const areaOf = ([, , w, h]: Rect): number => Math.max(0, w) * Math.max(0, h);

export function overlapOf([ax, ay, aw, ah]: Rect, [bx, by, bw, bh]: Rect): number {
  return areaOf([0, 0, Math.min(ax + aw, bx + bw) - Math.max(ax, bx), Math.min(ay + ah, by + bh) - Math.max(ay, by)]);
}

/** How much of `box` lies in `other`, from 0 to 1. */
export const shareInside = (box: Rect, other: Rect): number =>
  (areaOf(box) && overlapOf(box, other) / areaOf(box)) || 0;

export function unionOf(boxes: readonly Rect[]): Rect {
  const left = Math.min(...boxes.map(([x]) => x));
  const top = Math.min(...boxes.map(([, y]) => y));
  const right = Math.max(...boxes.map(([x, , w]) => x + w));
  const bottom = Math.max(...boxes.map(([, y, , h]) => y + h));
  return [left, top, right - left, bottom - top];
}

export const scaleBox = ([x, y, w, h]: Rect, sx: number, sy = sx): Rect => [x * sx, y * sy, w * sx, h * sy];

/** The whole pixels that the box touches; null when none of them is on the picture. */
export function pixelRect([x, y, w, h]: Rect, size: Size): Rect | null {
  const [left, top] = [Math.max(0, Math.floor(x)), Math.max(0, Math.floor(y))];
  const [right, bottom] = [Math.min(size.w, Math.ceil(x + w)), Math.min(size.h, Math.ceil(y + h))];
  return right > left && bottom > top ? [left, top, right - left, bottom - top] : null;
}

/** With a pixel to spare on every side: boxes travel to the page and back as rounded fractions. */
export function within([ax, ay, aw, ah]: Rect, [bx, by, bw, bh]: Rect): boolean {
  return ax >= bx - 1 && ay >= by - 1 && ax + aw <= bx + bw + 1 && ay + ah <= by + bh + 1;
}

export const same = (a: Rect, b: Rect): boolean => within(a, b) && within(b, a);

/** Null when less than two pixels are left of a side. */
export function clampBox([x, y, w, h]: Rect, size: Size): Rect | null {
  const into = (value: number, limit: number) => Math.min(limit, Math.max(0, value));
  const [left, top] = [into(x, size.w), into(y, size.h)];
  const [width, height] = [into(x + w, size.w) - left, into(y + h, size.h) - top];
  return width < 2 || height < 2 ? null : [Math.round(left), Math.round(top), Math.round(width), Math.round(height)];
}

/** Where the box lies once its picture has made so many quarter turns clockwise. */
export function turnBox(box: Rect, { w, h }: Size, quarters: number): Rect {
  const left = ((quarters % 4) + 4) % 4;
  const [x, y, width, height] = box;
  return left === 0 ? box : turnBox([h - y - height, x, height, width], { w: h, h: w }, left - 1);
}
