/*
 * Drives the gate on a clock that moves only when told to, so the edge of the interval is met to
 * the millisecond.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { createRefreshGate } from './index-refresh-gate.ts';

test('callers share one refresh, also a failing one, and the next waits two seconds', async () => {
  const clock = fakeClock();
  let refreshes = 0;
  const gate = createRefreshGate({ now: clock.elapsed, refresh: () => Promise.reject(refreshes++) });
  expect(await Promise.all([gate.run(), gate.run()])).toEqual([true, true]);
  await clock.advance(1999);
  expect(await gate.run()).toBe(false);
  await clock.advance(1);
  // The count is read after the await, so it includes the second refresh.
  expect([await gate.run(), refreshes]).toEqual([true, 2]);
});
