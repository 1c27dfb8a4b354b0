// Places on a page as it is shown: to the right and down is larger.

import { finiteOrNull, listOf } from '../../../../shared/plain.ts';

export type Matrix = readonly [a: number, b: number, c: number, d: number, x: number, y: number];

export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

export function matrixOf(value: unknown): Matrix {
  const [a = 1, b = 0, c = 0, d = 1, x = 0, y = 0] = listOf(value).map((one) => finiteOrNull(one) ?? 0);
  return [a, b, c, d, x, y];
}

/** What `inner` draws, drawn within `outer`. */
export function joined([a, b, c, d, x, y]: Matrix, inner: unknown): Matrix {
  const [i, j, k, l, m, n] = matrixOf(inner);
  return [a * i + c * j, b * i + d * j, a * k + c * l, b * k + d * l, a * m + c * n + x, b * m + d * n + y];
}

/** Where a picture stands that fills the unit square. */
export function boxOf([a, b, c, d, x, y]: Matrix): Box {
  const [across, down] = [
    [x, x + a, x + c, x + a + c],
    [y, y + b, y + d, y + b + d],
  ];
  return { left: Math.min(...across), right: Math.max(...across), top: Math.min(...down), bottom: Math.max(...down) };
}

export const sharesWidth = (one: Box, other: Box): boolean => one.left < other.right && other.left < one.right;
