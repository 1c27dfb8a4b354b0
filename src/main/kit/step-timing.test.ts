/*
 * Runs three operations at once on a fake clock, so that their steps overlap, and checks that none
 * leaks into another's line.
 */
import { expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { noteBusy, run, setTimingLog, start, step } from './step-timing.ts';

test('only slow or held operations are logged, each with its own steps', async () => {
  const clock = fakeClock();
  const lines: string[] = [];
  setTimingLog((line) => lines.push(line));
  onTestFinished(() => setTimingLog(null));

  async function timed(what: string, ms: number, held = false) {
    const operation = start(what, { now: clock.elapsed });
    await run(operation, async () => {
      await step('pack', () => clock.sleep(ms));
      if (held) noteBusy('replacing a package', 'EBUSY', 120);
    });
    operation.done();
  }
  // With the limit at 500 ms, 300 stays silent, 200 is logged only for its busy wait, and 600 for
  // its length. The curly quotes are stripped from the name.
  await Promise.all([timed('quick', 300), timed('held', 200, true), timed('“slow”', 600), clock.advance(600)]);

  expect(lines).toEqual([
    '[timing] held: 200 ms ok (pack 200); busy waits: replacing a package EBUSY 120',
    '[timing] slow: 600 ms ok (pack 600)',
  ]);
});
