/*
 * Drives the sweep's schedule with a fake clock and checks when its steps run. Steps sleep on that
 * same clock, so each advance decides whether a sweep is waiting, running or over. The real
 * running-writes gate is used, because it refuses sweeps and hurries them.
 */
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { createRunningWrites } from '../gate/running-writes.ts';
import { createReconcileSweep } from './reconcile-sweep.ts';

test('a burst leads to one sweep, and one that falls due during another waits for its end, even a failed one', async () => {
  const clock = fakeClock();
  const { asWrite } = createRunningWrites(() => {});
  // Never settles, so a sweep that waited for its rechecks would never reach the step.
  const recheck = vi.fn(() => new Promise(() => {}));
  const step = vi.fn((_reason: string) => clock.sleep(100_000).then(() => Promise.reject(new Error('broken'))));
  const reasons = () => step.mock.calls.map(([reason]) => reason);
  const { schedule } = createReconcileSweep({ rechecks: [recheck], steps: [step], asWrite, log() {}, clock });
  for (const reason of ['startup', 'watcher']) {
    schedule(reason);
    await clock.advance(20_000);
  }
  expect(step.mock.calls).toEqual([]);
  await clock.advance(10_000);
  schedule('meanwhile');
  // The sweep began at 50 s and fails at 150 s. Only then does the wait for "meanwhile" start, so
  // it is due at 180 s, and this stops at 179 s.
  await clock.advance(129_000);
  expect(reasons()).toEqual(['watcher']);
  await clock.advance(1_000_000);
  expect(reasons()).toEqual(['watcher', 'meanwhile']);
  expect(recheck).toHaveBeenCalledTimes(2);
});

test('a sweep that falls due while the library changes is put off, and one that is waited for ends early', async () => {
  const clock = fakeClock();
  const { asWrite, withoutWrites } = createRunningWrites(() => {});
  const story: string[] = [];
  const lasting = (name: string) => async () => {
    story.push(`${name} begins`);
    await clock.sleep(50_000);
    story.push(`${name} ends`);
  };
  const steps = [lasting('first'), lasting('second')];
  const { schedule } = createReconcileSweep({ rechecks: [], steps, asWrite, log() {}, clock });
  schedule('startup');
  await clock.advance(40_000);
  // Asked for at 40 s, while the first step runs until 80 s. The sweep then gives up its second
  // step and later starts over from the first.
  void withoutWrites(lasting('move'));
  await clock.advance(500_000);
  expect(story).toEqual(['first', 'move', 'first', 'second'].flatMap((name) => [`${name} begins`, `${name} ends`]));
});
