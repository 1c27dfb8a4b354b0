/*
 * Runs the scanner against a fake reader that notes which times each call got, and so checks
 * order, grouping, failure and stopping. A still's path is simply its time as text, which lets the
 * calls be compared as numbers, and a negative time stands for a still that can't be made.
 */
import { expect, test } from 'vitest';
import type { ScreenReading } from '../../../shared/reading.ts';
import { cancelledError } from '../../kit/cancelled.ts';
import { createFrameScanner } from './frame-scanner.ts';

const READ: ScreenReading = { lines: [], clarity: { clear: true } };
const TEN = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10];

function start(batch: number, answer = async (files: readonly string[]) => files.map(() => READ)) {
  const calls: number[][] = [];
  const scanner = createFrameScanner({
    ocr: {
      batch,
      read(files) {
        calls.push(files.map(Number));
        return answer(files);
      },
    },
    stillPath: async (t) => (t < 0 ? Promise.reject(new Error('no picture')) : String(t)),
  });
  return { scanner, calls };
}

// The batch of 8 is held to 4, and 1 to 4 are under way when the needs arrive. So 3 only waits,
// while 7 goes ahead of 10 because the latest need comes first.
test('a screen that somebody waits for is read next, alone, and once', async () => {
  const { scanner, calls } = start(8);
  scanner.add(TEN);
  await Promise.all([scanner.need([10]), scanner.need([7]), scanner.need([3])]);
  await expect.poll(() => scanner.screens()).toHaveLength(10);
  expect(calls).toEqual([
    [1, 2, 3, 4],
    [7, 10],
    [5, 6, 8, 9],
  ]);
});

// The pairs are 1 and 2, 3 and 4, -1 and 5. The first answer has one reading for two files, so 2
// is "not read"; the last call gets 5 alone.
test('a screen that fails is recorded with its reason, and the others are read', async () => {
  const { scanner, calls } = start(2, async ([first]) =>
    first === '3' ? Promise.reject(new Error('jammed')) : [READ],
  );
  const screens = await scanner.need([1, 2, 3, 4, -1, 5]);
  expect([...screens.values()].map(({ error }) => error)).toEqual([
    undefined,
    'not read',
    'jammed',
    'jammed',
    'the screen could not be made (no picture)',
    undefined,
  ]);
  expect(calls).toHaveLength(3);
});

test('a cancelled reading ends the scanner for all who wait or come later', async () => {
  const { scanner, calls } = start(1, () => Promise.reject(cancelledError()));
  await expect(scanner.need([1, 2])).rejects.toMatchObject({ cancelled: true });
  await expect(scanner.need([3])).rejects.toMatchObject({ cancelled: true });
  expect(calls).toEqual([[1]]);
});

// The expectation is attached before the stop, so the rejection finds a handler. The chunk with 1
// was already taken and is still read.
test('nobody waits for ever after a stop', async () => {
  const { scanner, calls } = start(1);
  const waiting = expect(scanner.need(TEN)).rejects.toMatchObject({ cancelled: true });
  await scanner.stop();
  await waiting;
  expect(calls).toEqual([[1]]);
});
