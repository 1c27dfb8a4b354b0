/*
 * Drives the scheduler with made-up times in milliseconds, which works because it is handed the
 * time in each call. Slice ids count up from 0 in the order in which `take` gives them out.
 */
import { expect, test } from 'vitest';
import { createDecodeScheduler } from './decode-scheduler.ts';

// A quarter of the duration, held between 60 and 600 s, is the length: 250 / 4 = 62.5, while 30 /
// 4 is raised to 60 and 3000 / 4 = 750 is lowered to 600.
test.for([
  [30, [30]],
  [100, [60, 100]],
  [250, [62.5, 125, 187.5, 250]],
  [3000, [600, 1200, 1800, 2400, 3000]],
] as const)('a recording of %d s is cut at %j', ([duration, ends]) => {
  const slices = createDecodeScheduler({ duration, concurrency: 9 }).take(0);
  expect(slices.map(({ to }) => to)).toEqual(ends);
});

test('a stalled slice goes first again, under a new id and with one page fewer', () => {
  const scheduler = createDecodeScheduler({ duration: 240, concurrency: 2 });
  scheduler.take(0);
  scheduler.progress(0, 10, 0);
  // The same position again is no movement, so slice 0 has stood still since 0.
  scheduler.progress(0, 10, 14_000);
  scheduler.progress(1, 90, 1000);
  scheduler.preparing(1, 14_000);
  // 10 s of slice 0 and 90 - 60 = 30 s of slice 1.
  expect(scheduler.readSeconds()).toBe(40);
  expect(scheduler.checkStalls(15_000)).toEqual([{ id: 0, from: 0, to: 60, at: 10 }]);
  // The limit fell from 2 to 1, and slice 1 takes up that one place.
  expect(scheduler.take(15_000)).toEqual([]);

  expect([scheduler.complete(0), scheduler.complete(1)]).toEqual([false, true]);
  expect(scheduler.take(15_000)).toEqual([{ id: 2, from: 0, to: 60 }]);
  scheduler.complete(2);
  expect([scheduler.readSeconds(), scheduler.finished()]).toEqual([120, false]);
});

test('slices that stall together cost one page, and go on in their order', () => {
  const scheduler = createDecodeScheduler({ duration: 240, concurrency: 4 });
  scheduler.take(0);
  for (const id of [0, 1, 2, 3]) scheduler.preparing(id, 0);
  expect(scheduler.checkStalls(15_000)).toHaveLength(4);
  expect(scheduler.take(15_000).map(({ from }) => from)).toEqual([0, 60, 120]);
});

test('a page that starts over may report earlier times again', () => {
  const scheduler = createDecodeScheduler({ duration: 60, concurrency: 1 });
  scheduler.take(0);
  scheduler.progress(0, 50, 0);
  scheduler.startOver(0, 1000);
  scheduler.progress(0, 5, 14_000);
  expect(scheduler.checkStalls(20_000)).toEqual([]);
});

test('a page that has read nothing yet has a minute from the last sign that pages open', () => {
  const scheduler = createDecodeScheduler({ duration: 180, concurrency: 3 });
  scheduler.take(0);
  // Renews slices 1 and 2 but not 0, which is therefore alone in passing 60 s at 61,000.
  scheduler.pageStarted(1, 10_000);
  expect(scheduler.checkStalls(59_000)).toEqual([]);
  expect(scheduler.checkStalls(61_000)).toMatchObject([{ id: 0 }]);
});
