/*
 * Runs the retry helpers on work that fails with a chosen error code, and compares the outcome
 * with the pauses and the elapsed time that the clock passed in reports.
 */
import { describe, expect, onTestFinished, test } from 'vitest';
import { hastyClock } from '../../../test/support/fake-clock.ts';
import { codedError } from '../../shared/errors.ts';
import { BUSY_MESSAGE, READONLY_MESSAGE, retryBusy, retryBusyResult, setBusyLog } from './busy-retry.ts';

/**
 * `left` is compared before it is lowered, so 3 gives exactly three failures and then `done`.
 * `Infinity` never runs down.
 */
function failing(code: string, times = Infinity) {
  let left = times;
  return async () => {
    if (left-- > 0) throw codedError(code, code);
    return 'done';
  };
}

describe('retryBusy', () => {
  test('outlasts a busy moment and says so in the log', async () => {
    const clock = hastyClock();
    const lines: string[] = [];
    setBusyLog((line) => lines.push(line));
    // Runs even if an expectation fails, so the log does not stay set for later tests.
    onTestFinished(() => setBusyLog(null));
    expect(await retryBusy(failing('EBUSY', 3), { clock, what: 'saving' })).toBe('done');
    expect(clock.pauses).toEqual([50, 100, 200]);
    expect(lines).toEqual(['[busy] saving: went through after 3 retries, 350 ms (EBUSY)']);
  });

  test('gives up after exactly 15 s, with a sentence and the cause', async () => {
    const clock = hastyClock();
    await expect(retryBusy(failing('EPERM'), { clock, what: 'saving' })).rejects.toMatchObject({
      code: 'EBUSY_TIMEOUT',
      message: `Couldn’t finish saving. ${BUSY_MESSAGE}`,
      cause: { code: 'EPERM' },
    });
    expect(clock.elapsed()).toBe(15_000);
    // Doubling from 50 ms would go from 1600 to 3200, so a longest pause of 2000 shows the cap.
    expect(Math.max(...clock.pauses)).toBe(2000);
  });

  // `EACCES` is retried only if the target is writable. `EROFS` ends at once even then, `EBUSY` is
  // retried regardless, and `ENOENT` passes through unchanged.
  test.each([
    ['EACCES', false, 'EREADONLY', 0],
    ['EROFS', true, 'EREADONLY', 0],
    ['EACCES', true, 'EBUSY_TIMEOUT', 15_000],
    ['EBUSY', false, 'EBUSY_TIMEOUT', 15_000],
    ['ENOENT', true, 'ENOENT', 0],
  ])('%s on a target that is writable: %s ends as %s after %i ms', async (code, writable, ending, waited) => {
    const clock = hastyClock();
    const attempt = retryBusy(failing(code), { clock, target: '/library/a', isWritable: () => writable });
    await expect(attempt).rejects.toMatchObject({
      code: ending,
      ...(ending === 'EREADONLY' && { message: READONLY_MESSAGE }),
    });
    expect(clock.elapsed()).toBe(waited);
  });
});

test.each([
  ['EBUSY', { retryable: false, error: BUSY_MESSAGE }],
  ['ENOSPC', { retryable: true, error: 'no' }],
])('retryBusyResult hands back a record that stays %s', async (code, expected) => {
  // The work reports failure by its result instead of throwing. A lasting `EBUSY` has `retryable`
  // turned off and its text replaced, while `ENOSPC` comes back as it was.
  const result = await retryBusyResult(async () => ({ ok: false, retryable: true, code, error: 'no' }), {
    clock: hastyClock(),
  });
  expect(result).toEqual({ ok: false, code, ...expected });
});
