/*
 * Feeds flat shades through the collector and its selector, and checks the times that come out.
 */
import { expect, test } from 'vitest';
import { createCollector } from './collector.ts';
import { SAMPLE_SIZE } from './grey.ts';

const shade = (luma: number) => new Uint8Array(SAMPLE_SIZE.width * SAMPLE_SIZE.height).fill(luma);

test.for([
  ['half a second', 9.7, [0, 10.19]],
  ['a moment', 10.1, [0, 10.19]],
] as const)('what a recording ends with is a state of its own, though it stood only for %s', ([, changes, times]) => {
  // Marks go on to 11, and those past 10.2 are given as 10.19. A change at 10.1 is thus sampled at
  // 10.5 and 11 only.
  const collector = createCollector({ from: 0, to: 10.2, isLast: true });
  collector.fillUntil(changes, shade(200));
  collector.fillUntil(Infinity, shade(90));
  expect(collector.result({}).record.keyframes.map(({ t }) => t)).toEqual(times);
});

test('a slice tells how long the screen still stood with which it began', () => {
  // Sampling starts at 7, so the first shade has a keyframe from before 10; only its `done` is
  // kept, as heldUntil.
  const collector = createCollector({ from: 10, to: 20, isLast: false });
  collector.fillUntil(14, shade(200));
  collector.fillUntil(20, shade(90));
  const { heldUntil, keyframes } = collector.result({}).record;
  expect([heldUntil, keyframes.map(({ t, done }) => [t, done])]).toEqual([13, [[14.5, 19.5]]]);
});
