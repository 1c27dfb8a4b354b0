/*
 * Drives five `watch` calls on a fake clock and checks the answers, the one landing and that no
 * timer is left.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { createMaterializationWatches } from './materialization-watch.ts';

test('a package is reported once when it lands; one that never does is given up', async () => {
  const clock = fakeClock();
  const landed: string[] = [];
  const watches = createMaterializationWatches({
    clock,
    max: 3,
    detect: async (file) => ({ materialized: file !== 'never' && clock.elapsed() >= 12_000 }),
    onLanded: (file) => landed.push(`${file} at ${clock.elapsed()}`),
  });
  const armed = ['soon', 'soon', 'never', 'stopped', 'extra'].map((file) => watches.watch(file, {}));
  expect(armed).toEqual(['armed', 'already', 'armed', 'armed', 'full']);
  watches.stop('stopped');
  // The bytes are there from 12000, and the next poll falls at 15000. Sixteen minutes also outlast
  // the default life of fifteen, which ends `never`.
  await clock.advance(16 * 60_000);
  expect([landed, watches.size(), clock.pending()]).toEqual([['soon at 15000'], 0, 0]);
});
