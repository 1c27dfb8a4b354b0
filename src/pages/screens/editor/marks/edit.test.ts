/*
 * Checks the mark operations, the stroke thinning and the history together, on plain data without
 * a page. Tables of cases pin exact results, and a property test sends random drags through
 * making, moving, dragging and turning and asks `checkMarks` about the outcome. The marks declared
 * first are shared by the tests, which works because the operations return new objects and leave
 * their input alone.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { checkMarks, type Mark } from '../../../../shared/marks.ts';
import {
  addMark,
  dragMarkHandle,
  hitTestMarks,
  makeDragMark,
  makePenMark,
  makeTextMark,
  moveMark,
  nextMarkId,
  recolorMark,
  replaceMarkAt,
  setMarkSize,
  turnMarkQuarter,
} from './edit.ts';
import { markHistoryPush, markHistoryRedo, markHistoryStart, markHistoryUndo } from './history.ts';
import { simplifyPenPoints } from './pen.ts';
import { DRAG_MARKS } from './tools.ts';

const at = (x: number, y: number) => ({ x, y });
const box: Mark = { type: 'rect', x: 10, y: 20, w: 30, h: 10 };
const line: Mark = { type: 'line', x1: 0, y1: 80, x2: 100, y2: 80 };
const pen: Mark = { type: 'pen', points: [60, 10, 70, 10, 70, 30] };
const label: Mark = { type: 'text', x: 20, y: 25, text: 'Here' };

// The drag from 40,30 to 10,20 must equal `box`, whichever corner came first. For the corner case,
// the fixed corner of `box` is 40,30, so dragging to 50,35 leaves a box 10 wide and 5 high.
// Turned, its bottom edge at 30 becomes a left edge at 70.
test.for([
  ['a drag below one percent', makeDragMark('rect', at(5, 5), at(5.9, 5)), null],
  ['a box drawn backwards', makeDragMark('rect', at(40, 30), at(10, 20)), box],
  ['a box drawn out of the picture', makeDragMark('rect', at(50, 20), at(-30, 30)), { ...box, x: -10, w: 60 }],
  [
    'a highlight has no size',
    makeDragMark('highlight', at(10, 20), at(40, 30), { size: 5, color: 'pink' }),
    { ...box, type: 'highlight' },
  ],
  ['a corner dragged past the other', dragMarkHandle(box, 'nw', at(50, 35)), { ...box, x: 40, y: 30, w: 10, h: 5 }],
  ['a turned box', turnMarkQuarter(box), { ...box, x: 70, y: 10, w: 10, h: 30 }],
  ['a turned label', turnMarkQuarter(label), { ...label, x: 75, y: 20 }],
  ['a label of blanks', makeTextMark(at(1, 1), '  '), null],
  ['a stroke on one spot', makePenMark([5, 5, 5, 5, 5, 5]), null],
  [
    'a straight stroke',
    makePenMark(Array.from({ length: 6000 }, (_, n) => Math.floor(n / 2) / 29.99)),
    { type: 'pen', points: [0, 0, 100, 100] },
  ],
] as const)('%s', ([, made, wanted]) => {
  expect(made).toEqual(wanted);
});

test('wherever the pointer goes, the mark can be saved', async () => {
  const point = fc.record({
    x: fc.integer({ min: -400, max: 400 }),
    y: fc.double({ min: -400, max: 400, noNaN: true }),
  });
  // Handles are drawn without regard to the kind of mark; one that does not fit must give the mark
  // back unchanged.
  const handle = fc.constantFrom('start', 'end', 'nw', 'ne', 'sw', 'se');
  await fc.assert(
    fc.property(fc.constantFrom(...DRAG_MARKS), point, point, point, handle, (type, a, b, c, grip) => {
      // Drags under one percent and strokes on one spot give null and are dropped before the next
      // steps.
      const made = [makeDragMark(type, a, b), makePenMark([a.x, a.y, b.x, b.y, c.x, c.y])].filter(
        (mark) => mark !== null,
      );
      // The third point doubles as an offset here, so a mark can be pushed far beyond the picture.
      const moved = made.map((mark) => moveMark(mark, c.x, c.y));
      const dragged = moved.map((mark) => dragMarkHandle(mark, grip, a));
      expect(checkMarks([...made, ...moved, ...dragged, ...moved.map(turnMarkQuarter)])).toBeNull();
    }),
  );
});

test.for([box, line, pen, label])('four turns give a $type back', (mark) => {
  // The numbers just set how often `reduce` calls; `turnMarkQuarter` takes the mark and ignores
  // them.
  expect([1, 2, 3, 4].reduce(turnMarkQuarter, mark)).toEqual(mark);
});

test('a stroke that cannot be thinned is resampled, and keeps its ends', () => {
  // The corners lie ten million apart, far above the coarsest tolerance, so no round of thinning
  // can remove enough of the 50 points.
  const zigzag = Array.from({ length: 50 }, (_, n) => [n * 1e7, (n % 2) * 1e7]).flat();
  const points = simplifyPenPoints(zigzag, 10);
  expect([points.length, points.slice(0, 2), points.slice(-2)]).toEqual([20, [0, 0], [49e7, 1e7]]);
});

test('ids count on from the highest, up to 200 marks', () => {
  // Of these, `m0012` counts as 12, while `x70` and the one with ten digits do not count, so 13 is
  // next.
  expect(nextMarkId(['m3', 'm10', 'x70', 'm0012', 'm1234567890'].map((id) => ({ ...box, id })))).toBe('m13');
  const { marks } = addMark(Array(199).fill(box), line);
  expect(marks.at(-1)).toEqual({ ...line, id: 'm1' });
  expect(addMark(marks, line)).toEqual({ marks, ok: false, reason: 'A step can carry at most 200 marks.' });
});

// With the default aspect of 16/9, 2.5 percent of the height is about 1.41 of the width and within
// the reach of 1.5; 3 percent is about 1.69 and misses.
test.for([
  ['inside a box, under a label', at(20, 25), 0],
  ['where two boxes overlap', at(38, 25), 1],
  ['near a line, in percent of the width', at(50, 82.5), 2],
  ['too far from it', at(50, 83), -1],
  ['on the second leg of a stroke', at(71, 20), 3],
] as const)('a click %s', ([, point, index]) => {
  expect(hitTestMarks([box, { ...box, x: 35 }, line, pen, label], point)).toBe(index);
});

test('the history takes only real changes, a hundred of them, and a change ends redo', () => {
  const start = markHistoryStart([{ ...box, type: 'highlight' }]);
  // Neither step changes a highlight: `purple` is no mark colour and the kind has no size. So the
  // very same array comes back, which `toBe` on the next line relies on.
  const unchanged = replaceMarkAt(start.present, 0, (mark) => setMarkSize(recolorMark(mark, 'purple'), 5));
  expect(markHistoryPush(start, unchanged)).toBe(start);

  // The 101 pushes would leave 101 past states, the start among them; the limit drops the start,
  // and the box at x 0 becomes the oldest.
  const long = Array.from({ length: 101 }, (_, x) => [{ ...box, x }]).reduce(markHistoryPush, start);
  expect([long.past.length, long.past[0]]).toEqual([100, [{ ...box, x: 0 }]]);
  expect(markHistoryRedo(markHistoryUndo(long))).toEqual(long);
  expect(markHistoryPush(markHistoryUndo(long), []).future).toEqual([]);
});
