/*
 * Checks what sanitizeBlurStrokes drops, strips and cuts off.
 */
import { expect, test } from 'vitest';
import { sanitizeBlurStrokes } from './blur-strokes.ts';

test('blur strokes are cleaned and bounded', () => {
  const point = { x: 1, y: 2 };
  const stroke = (count: number) => ({ lineWidth: 3, points: Array(count).fill(point) });
  const odd = [
    null,
    { ...stroke(1), lineWidth: -1 },
    {
      lineWidth: 3,
      more: 1,
      points: [
        { x: '1', y: 2 },
        { ...point, z: 3 },
      ],
    },
  ];
  // Only the third stroke survives, without its extra fields and the point whose x is a string.
  expect(sanitizeBlurStrokes(odd)).toEqual([stroke(1)]);
  expect(sanitizeBlurStrokes(Array(6000).fill(stroke(1)))).toHaveLength(5000);
  // The first two use up the 200,000 points; the third gets none and is dropped.
  expect(sanitizeBlurStrokes(Array(3).fill(stroke(150_000)))?.map(({ points }) => points.length)).toEqual([
    150_000, 50_000,
  ]);
  expect(sanitizeBlurStrokes('none')).toBeNull();
});
