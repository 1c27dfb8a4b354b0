/*
 * Runs a generator that holds the thread for 60 ms while a chain of immediates counts the turns
 * the event loop gets in between.
 */
import { expect, test } from 'vitest';
import { inTurns } from './in-turns.ts';

test('others are answered while it computes', async () => {
  let [clicks, isDone] = [0, false];
  function click(): void {
    clicks++;
    if (!isDone) setImmediate(click);
  }
  function* computing() {
    for (const start = performance.now(); performance.now() - start < 60; ) yield;
    return 'result';
  }
  setImmediate(click);
  expect(await inTurns(computing())).toBe('result');
  isDone = true;
  // More than one click means that the work paused repeatedly, not just once.
  expect(clicks).toBeGreaterThan(1);
});
