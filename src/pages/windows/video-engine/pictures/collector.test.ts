import { expect, test } from 'vitest';
import { createCollector } from './collector.ts';
import { SAMPLE_SIZE } from './grey.ts';

test('a slice tells how long the screen still stood with which it began', () => {
  const shade = (luma: number) => new Uint8Array(SAMPLE_SIZE.width * SAMPLE_SIZE.height).fill(luma);
  const collector = createCollector({ from: 10, to: 20 });
  collector.fillUntil(14, shade(200));
  collector.fillUntil(20, shade(90));
  const { heldUntil, keyframes } = collector.result({}).record;
  expect([heldUntil, keyframes.map(({ t, done }) => [t, done])]).toEqual([13, [[14.5, 19.5]]]);
});
