/*
 * Checks how stored marks become pixel shapes: one table pairs each mark with the single shape
 * expected of it, another holds marks that must yield an empty list. All of them share one box, so
 * the expected pixels follow from its size and base sizes.
 */
import { expect, test } from 'vitest';
import { markPrimitives } from './mark-primitives.ts';
import { markBaseSizes } from './marks.ts';

/**
 * At width 600 the base sizes are stroke 2, head 12 and font 12.
 */
const BOX = { w: 600, h: 337, base: markBaseSizes(600) };
const near = (...values: number[]) => values.map((value) => expect.closeTo(value, 1));

// The head's sides are 12 long at 30 degrees, so its corners lie 10.4 behind the tip and 6 to
// either side. The unknown colour falls back to mint.
test('an arrow ends in a head whose tip is its end point', () => {
  expect(markPrimitives({ type: 'arrow', x1: 10, y1: 10, x2: 50, y2: 10, color: 'plaid' }, BOX)).toMatchObject([
    { kind: 'line', x1: 60, x2: 300, stroke: '#5ECBA1', strokeWidth: 2 },
    { kind: 'polygon', points: [near(300, 33.7), near(289.6, 39.7), near(289.6, 27.7)], fill: '#5ECBA1' },
  ]);
});

// Size 20 is clamped to 15, whose stroke factor of 6 gives width 12. The rect with w -20 starts at
// 30 percent, which is 180. The pen loses the pair with null and the unpaired 30.
test.each([
  [
    { type: 'line', x1: 0, y1: 0, x2: 100, y2: 100, size: 20 },
    { kind: 'line', x2: 600, y2: 337, strokeWidth: 12 },
  ],
  [
    { type: 'rect', x: 50, y: 100, w: -20, h: -100 },
    { kind: 'rect', x: 180, y: 0, width: 120, height: 337 },
  ],
  [
    { type: 'ellipse', x: 10, y: 0, w: 20, h: 100, color: 'red' },
    { cx: 120, rx: 60, ry: 168.5, stroke: '#E5484D' },
  ],
  [
    { type: 'highlight', x: 0, y: 0, w: 5, h: 5 },
    { kind: 'rect', fill: '#F5A524', fillOpacity: 0.3 },
  ],
  [{ type: 'pen', points: [0, 0, null, 7, 50, 100, 30] }, { points: [near(0, 0), near(300, 337)] }],
  [
    { type: 'text', x: 50, y: 0, text: 'Old' },
    { x: 300, fill: 'rgba(0,0,0,0.78)', color: '#FFFFFF', fontSize: 12 },
  ],
  [
    { type: 'text', x: 0, y: 0, text: 7, color: 'mint', size: 15 },
    { text: '', color: '#1A1A18', fontSize: 30 },
  ],
])('%j is drawn as %j', (mark, primitive) => {
  expect(markPrimitives(mark, BOX)).toMatchObject([primitive]);
});

test.each([
  null,
  { type: 'sticker', x: 1, y: 1, w: 1, h: 1 },
  { type: 'arrow', x1: '10', y1: 10, x2: 50, y2: 10 },
  { type: 'rect', x: 1, y: 1, w: 1 },
  { type: 'text', x: 1, text: 'Nowhere' },
  { type: 'pen', points: [10, 10, 20] },
  { type: 'pen', points: 'none' },
])('%j draws nothing', (mark) => {
  expect(markPrimitives(mark, BOX)).toEqual([]);
});
