/*
 * Checks the choice of cards for a layout change on stacks of equal, touching cards in a viewport
 * 800 pixels high.
 */
import { expect, test } from 'vitest';
import { anchorIndex, swapCellIndexes } from './swap-cells.ts';

const cards = (count: number, height: number, top = 0) =>
  Array.from({ length: count }, (_, index) => ({ top: top + index * height, bottom: top + (index + 1) * height }));
const VIEWPORT = { top: 0, bottom: 800 };

test('the card being read is the one a quarter of the way down, else the last in sight', () => {
  // The reading line is at 200. In the first stack card 3 spans 150 to 300 and is the first to end
  // below it.
  const anchors = [cards(9, 150, -300), cards(3, 100, -150), cards(2, 100, -900)].map((all) =>
    anchorIndex(all, VIEWPORT),
  );
  expect(anchors).toEqual([3, 1, -1]);
});

test('only the forty cards nearest the middle are animated, and none that is far away', () => {
  expect(swapCellIndexes(cards(100, 20, -600), VIEWPORT)).toEqual(Array.from({ length: 40 }, (_, index) => 30 + index));
  expect(swapCellIndexes(cards(100, 1000), VIEWPORT)).toEqual([0, 1, 2, 3]);
});
