import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { createReconcileSweep } from './reconcile-sweep.ts';

test('a burst leads to one sweep, and one that falls due during another waits for its end, even a failed one', async () => {
  const clock = fakeClock();
  const recheck = vi.fn(() => new Promise(() => {}));
  const step = vi.fn((_reason: string) => clock.sleep(100_000).then(() => Promise.reject(new Error('broken'))));
  const { schedule } = createReconcileSweep({ rechecks: [recheck], steps: [step], log() {}, clock });
  for (const reason of ['startup', 'watcher']) {
    schedule(reason);
    await clock.advance(20_000);
  }
  expect(step.mock.calls).toEqual([]);
  await clock.advance(10_000);
  schedule('meanwhile');
  await clock.advance(129_000);
  expect(step.mock.calls).toEqual([['watcher']]);
  await clock.advance(1_000_000);
  expect(step.mock.calls).toEqual([['watcher'], ['meanwhile']]);
  expect(recheck).toHaveBeenCalledTimes(2);
});
