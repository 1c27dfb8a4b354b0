/*
 * Covers the test before saving, the scaling of sizes and the choice of colours. For checkMarks,
 * the expected value is either null, when the list may be saved, or the exact message, which names
 * the list, the mark's index and the fault.
 */
import { expect, test } from 'vitest';
import { checkMarks, colorHex, contrastText, MARK_COLORS, markBaseSizes, sizeFactor } from './marks.ts';

/**
 * Valid at both limits of an extent: 120 spans the whole range from -10 to 110, and 0 is allowed.
 */
const box = { type: 'rect', x: 0, y: 0, w: 120, h: 0 };

// An arrow without geometry and a kind that isn't known both pass, while the other kinds listed
// have their geometry checked.
test.each<[unknown, string | null]>([
  [{ type: 'line', x1: -10, y1: 0, x2: 110, y2: 100, size: 15, color: 'red', id: 'm1' }, null],
  [box, null],
  [{ type: 'arrow' }, null],
  [{ type: 'star' }, null],
  [[], ' is malformed'],
  [{ ...box, id: '' }, ': id must be a short string'],
  [{ ...box, color: 'constructor' }, ': color must be one of mint, red, amber, blue, charcoal'],
  [{ ...box, size: 16 }, ': size must be between 3 and 15'],
  [{ type: 'text', text: 5 }, ': text must be text'],
  [{ type: 'line', x1: 0, y1: 0, x2: 110.5, y2: 0 }, ': a line needs x1, y1, x2, y2 within the image'],
  [{ ...box, y: Number.NaN }, ': x and y must be within the image'],
  [{ ...box, w: -1 }, ': w and h must be sizes within the image'],
  [{ type: 'pen', points: [1, 2, 3, 4, 5] }, ': a pen mark needs at least two x, y points'],
  [{ type: 'pen', points: Array(2002).fill(1) }, ': a pen mark has too many points (at most 1000)'],
  [{ type: 'pen', points: [1, 2, 3, 111] }, ': pen points must be within the image'],
])('a mark is tested before saving (%#)', (mark, fault) => {
  // The valid box goes first, so the fault must be reported at index 1. A null fault stays null.
  expect(checkMarks([box, mark], 'step 1')).toBe(fault && `step 1[1]${fault}`);
});

test('what a newer release stored passes for as long as it is not changed', () => {
  // These are 201 marks, one above the normal cap, so the stored list's own length becomes the
  // limit.
  const stored = [{ ...box, color: 'violet', style: { dash: 1, cap: 2 } }, ...Array(200).fill(box)];
  // The same values in another key order, nested ones included, must still count as unchanged.
  const untouched = { style: { cap: 2, dash: 1 }, color: 'violet', ...box };
  expect(checkMarks([...stored.slice(1), untouched], 'marks', stored)).toBeNull();
  expect(checkMarks([{ ...untouched, x: 1 }], 'marks', stored)).toContain('color must be one of');
  expect(checkMarks([...stored, box], 'marks', stored)).toBe('marks: too many marks (at most 200 per step)');
  expect([checkMarks(null), checkMarks({})]).toEqual([null, 'annotations must be a list']);
});

// Each side of the default 9 is linear. Size 6 lies halfway from 3 to 9, so strokes get 1/3 + 1/2
// * 2/3 = 2/3; size 12 lies halfway to 15 and gets 1 + 1/2 * 5 = 3.5.
test.each([
  [1, 1 / 3, 0.6],
  [6, 2 / 3, 0.8],
  ['big', 1, 1],
  [12, 3.5, 1.75],
  [20, 6, 2.5],
])('size %j scales strokes by %d and text by %d', (size, stroke, text) => {
  expect(sizeFactor({ type: 'pen', size })).toBeCloseTo(stroke);
  expect(sizeFactor({ type: 'text', size })).toBeCloseTo(text);
});

test('marks keep their weight under a framing, and stay readable when small', () => {
  // Width 1200 gives 4, 24 and 24, which the framing of 0.5 halves. Width 300 would give 1, 6 and
  // 6, so the minimums apply.
  expect(markBaseSizes(1200, 0.5)).toEqual({ stroke: 2, head: 12, font: 12 });
  expect(markBaseSizes(300)).toEqual({ stroke: 1.5, head: 8, font: 10 });
});

test('only charcoal takes white text; an unknown colour falls back', () => {
  const takesWhite = Object.entries(MARK_COLORS).filter(([, hex]) => contrastText(hex) === '#FFFFFF');
  expect(takesWhite.map(([name]) => name)).toEqual(['charcoal']);
  // An inherited property name such as toString must not pass as a palette key.
  expect(colorHex('toString', 'amber')).toBe(MARK_COLORS.amber);
});
