/*
 * Plays several programs within one process, each with its own instance on a shared temporary
 * folder. The first takes the lock, the second is refused and leaves a note, and the tests follow
 * that note through the inbox as the first one ends.
 */
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tempFolder } from '../../test/support/temp-folder.ts';
import { createSingleInstance, type Start } from './single-instance.ts';

function computer() {
  const userData = tempFolder();
  return function program(name: string) {
    const heard: Start[] = [];
    const thisStart = { args: [name], workingFolder: '/' };
    const instance = createSingleInstance({
      userData,
      thisStart,
      onSecondStart: (start) => heard.push(start),
      log() {},
    });
    // Releasing twice does no harm, so a test may also release by itself.
    onTestFinished(instance.release);
    return { ...instance, heard, notes: () => readdirSync(path.join(userData, 'starts')) };
  };
}

test('a program that ends takes no second start, which then begins with its own arguments', () => {
  const program = computer();
  const [ending, next] = [program('first'), program('second')];
  expect(ending.take()).toBe(true);
  ending.listen();
  ending.leaveStarts();
  // The note is written but stays in the inbox, because the holder no longer listens. So the
  // second start is refused without being handed over.
  expect([next.take(), next.isHandedOver(), ending.heard]).toEqual([false, false, []]);
  ending.release();
  expect([next.take(), next.notes()]).toEqual([true, []]);
});

test('nor does it keep one that it heard just before', async () => {
  const program = computer();
  const [ending, next] = [program('first'), program('second')];
  ending.take();
  ending.listen();
  next.take();
  await vi.waitUntil(() => next.isHandedOver());
  expect(ending.heard).toEqual([{ args: ['second'], workingFolder: '/' }]);
  // The note was taken less than two seconds ago, so it is written back and the second start finds
  // its file again.
  ending.leaveStarts();
  expect(next.isHandedOver()).toBe(false);
});
