import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { createReconcileSweep } from './reconcile-sweep.ts';

test('a burst leads to one sweep, and one that falls due during another waits for its end, even a failed one', async () => {
  const clock = fakeClock();
  const recheck = vi.fn(() => new Promise(() => {}));
  const step = vi.fn((_reason: string) => clock.sleep(100_000).then(() => Promise.reject(new Error('broken'))));
  const reasons = () => step.mock.calls.map(([reason]) => reason);
  const { schedule } = createReconcileSweep({ rechecks: [recheck], steps: [step], log() {}, clock });
  for (const reason of ['startup', 'watcher']) {
    schedule(reason);
    await clock.advance(20_000);
  }
  expect(step.mock.calls).toEqual([]);
  await clock.advance(10_000);
  schedule('meanwhile');
  await clock.advance(129_000);
  expect(reasons()).toEqual(['watcher']);
  await clock.advance(1_000_000);
  expect(reasons()).toEqual(['watcher', 'meanwhile']);
  expect(recheck).toHaveBeenCalledTimes(2);
});

test('work that wants no sweep beside it waits for the running one, and puts off the one that falls due', async () => {
  const clock = fakeClock();
  const story: string[] = [];
  const lasting = (name: string) => async () => {
    story.push(`${name} begins`);
    await clock.sleep(50_000);
    story.push(`${name} ends`);
  };
  const { schedule, withoutSweeps } = createReconcileSweep({
    rechecks: [],
    steps: [lasting('sweep')],
    log() {},
    clock,
  });
  schedule('startup');
  await clock.advance(70_000);
  void withoutSweeps(lasting('move'));
  schedule('watcher');
  await clock.advance(500_000);
  expect(story).toEqual(['sweep', 'move', 'sweep'].flatMap((name) => [`${name} begins`, `${name} ends`]));
});
