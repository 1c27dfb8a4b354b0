/*
 * Checks how source pieces, counted from 1, are matched with steps, counted from 0, through the
 * numbers in `from`. `leftOut` reports the pieces that got lost and the step each follows;
 * `withNumbers` adds numbers that came in a separate answer.
 */
import { expect, test } from 'vitest';
import { readModelSop } from './model-sop.ts';
import { leftOut, withNumbers } from './named-pieces.ts';

const step = (instruction: string, from: number[], notes = '') => ({ instruction, notes, image_caption: '', from });

test('what nobody names is left out, and its place follows from the numbers around it', () => {
  const pieces = ['Ein Gruß', 'Strom aus', 'Deckel auf', 'Vorsicht', 'Filter raus', 'Danke', 'Deckel zu'];
  // The last step came from a second question.
  const steps = [step('Cut the power.', [2]), step('Close the lid.', [7]), step('Open the lid.', [3])];
  // Piece 4 follows piece 3, where the step at index 2 begins, so that step is its place, though
  // it comes last in the list. Piece 6 is named beside the steps.
  expect(leftOut(pieces, steps, { text: '', pieces: [6] })).toEqual([
    { piece: 1, step: -1, isNamed: false },
    { piece: 4, step: 2, isNamed: false },
    { piece: 5, step: 2, isNamed: false },
  ]);
});

// Figures are compared without separators and leading zeros: "09:30" and "9.30" both become "930",
// and "15:00" becomes "15".
test.each([
  ['Set 1,000 rpm for 3.5 min.', 'Stellen Sie 1.000 U/min für 3,5 min ein.', true],
  ['Tighten it to 7.5 Nm.', 'Ziehen Sie es fest.', false],
  ['Call Tom (ext 233).', 'Tom anrufen (233).', true],
  ['Look at http://a.example/b.', 'Siehe http://a.example/b', true],
  ['Write to ada@a.example!', 'Schreiben Sie Ada.', false],
  ['[SCREENSHOT 2]', '[SCREENSHOT 12]', false],
  ['At 09:30', 'Um 9.30 Uhr', true],
  ['Immer nach 15 Uhr', 'Always after 15:00', true],
])('of a piece that a step names, figures and addresses must stand there: %s', (piece, instruction, isKept) => {
  // It names no piece, so its "12" vouches for nothing; it also moves the tested step to index 1.
  const other = step('12', []);
  expect(leftOut([piece], [other, step(instruction, [1])])).toEqual(
    isKept ? [] : [{ piece: 1, step: 1, isNamed: true }],
  );
});

test('a step stands at the piece that it names first', () => {
  const steps = [step('A', [2, 1]), step('B', [4, 1]), step('C', [6])];
  // B names piece 1 too, but stands at piece 4, so the lost piece 3 still follows A.
  expect(leftOut(['For both:', 'a', 'lost', 'b', 'lost', 'c'], steps).map((one) => one.step)).toEqual([0, 1]);
});

test('numbers that were asked for by themselves join their steps', () => {
  const sop = readModelSop([{ instruction: 'Open' }, { instruction: 'Close' }]);
  const { steps, elsewhere } = withNumbers(sop, { steps: [{ step_number: 2, from: ['{3}'] }], elsewhere: [1] });
  expect([steps?.map(({ from }) => from), elsewhere]).toEqual([[[], [3]], [1]]);
});
