/*
 * Checks the motion of the cards by calling the physics directly on plain bodies, with no elements
 * or frames. Time is passed in as numbers, so two seconds of drifting or a throw of 100 ms run at
 * once. The laid out cards start at random, so their test checks only what holds for every start.
 */
import { expect, test } from 'vitest';
import { type CardBody, cardsAtRest, dragCard, grabCard, layoutCards, releaseCard, stepCards } from './card-physics.ts';

const AREA = { w: 900, h: 500 };
const cardAt = (x: number, y: number, vx = 0): CardBody => ({ x, y, vx, vy: 0, rot: 0, held: null });

test('cards stay on the stage and come to rest; with reduced motion they never move', () => {
  const cards = layoutCards(8, AREA);
  expect(cardsAtRest(cards)).toBe(false);
  // These are 2 seconds. Even the fastest start, 140 pixels a second, falls below the rest speed
  // of 6 after about 1.4.
  for (let frame = 0; frame < 120; frame++) stepCards(cards, 1 / 60, AREA);
  expect(cardsAtRest(cards)).toBe(true);
  expect(cards.filter(({ x, y }) => x < 0 || y < 0 || x > 900 - 172 || y > 500 - 112)).toEqual([]);
  expect(layoutCards(8, AREA, { reduced: true })).toMatchObject(Array(8).fill({ vx: 0, vy: 0, rot: 0 }));
});

test('a wall takes most of the speed, and two cards in one place part vertically', () => {
  const cards = [cardAt(-5, 0, -500), cardAt(400, 200), cardAt(400, 200)];
  // No time passes, yet the wall still acts: 500 times 0.42 leaves 210.
  stepCards(cards, 0, AREA);
  expect(cards[0]).toMatchObject({ x: 0, vx: 210 });
  stepCards(cards, 0.02, AREA);
  expect(cards.slice(1).map(({ x, y }) => [x, Math.sign(y - 200)])).toEqual([
    [400, -1],
    [400, 1],
  ]);
});

test.each([
  ['a short press is a click', [[3, 200]], false, true, 0],
  ['a long one is not', [[4, 400]], false, false, 10],
  [
    'a throw has the recent speed',
    [
      [0, 900],
      [0, 1000],
      [25, 1050],
      [50, 1100],
    ],
    false,
    false,
    500,
  ],
  ['a flick has a limit', [[500, 10]], false, false, 1600],
  ['reduced motion never throws', [[500, 10]], true, false, 0],
] as const)('%s', (_, way, reduced, click, speed) => {
  const card = cardAt(0, 0);
  const samples = way.map(([x, t]) => ({ x, y: 0, t }));
  grabCard(card, { x: 0, y: 0, t: 0 });
  for (const sample of samples) dragCard(card, sample, AREA);
  // The throw counts from the sample at 1000 ms: 50 pixels in 0.1 seconds are 500.
  expect(releaseCard(card, samples.at(-1) ?? { x: 0, y: 0, t: 0 }, { reduced })).toEqual({ click });
  expect(card.vx).toBeCloseTo(speed);
});
