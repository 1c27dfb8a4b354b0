/*
 * Checks the order in which queued work starts, using promises and immediates in place of timed
 * delays. Work is held open while other work is asked for, so a missing wait would show as a wrong
 * winner, count or order.
 */
import { expect, test } from 'vitest';
import { createLocks } from './locks.ts';

const aMoment = () => new Promise((resolve) => setImmediate(resolve));

test('work of one key runs in order, a failure stops nobody, and other keys do not wait', async () => {
  const locks = createLocks();
  const held = Promise.withResolvers<void>();
  const first = locks.run('a', () => held.promise);
  const second = locks.run('a', () => 'second');
  expect(await Promise.race([second, locks.run('b', () => 'other')])).toBe('other');
  // The second piece of work is still queued behind the held one, so the key counts as taken.
  expect(await locks.tryRun('a', () => 1)).toEqual({ ran: false });

  held.reject(new Error('failed'));
  await expect(first).rejects.toThrow('failed');
  expect(await second).toBe('second');
  expect(await locks.tryRun('a', () => 1)).toEqual({ ran: true, value: 1 });
});

test('callers that name the same keys in another order, or one twice, do not wait for each other for good', async () => {
  const locks = createLocks();
  let inside = 0;
  const work = async () => {
    inside++;
    await aMoment();
    // Gives the number inside before this one leaves: 1 means it was alone, 2 that another had
    // entered during the pause.
    return inside--;
  };
  // Sorting turns "ba" into a, b. Without the removal of duplicates, "aa" would wait for a lock it
  // holds itself.
  const wanted = ['ab', 'ba', 'aa'].map((keys) => locks.runUnderAll([...keys], work));
  expect(await Promise.all(wanted)).toEqual([1, 1, 1]);
});

test('work that runs alone comes after what was asked before and before what is asked after', async () => {
  const locks = createLocks();
  const order: string[] = [];
  const slowly = (name: string) => () => aMoment().then(() => order.push(name));
  // Nothing else uses key b, so only the barrier set by the lone work can hold "after" back.
  await Promise.all([
    locks.run('a', slowly('first')),
    locks.run('a', slowly('second')),
    locks.runAlone(slowly('alone')),
    locks.run('b', () => order.push('after')),
  ]);
  expect(order).toEqual(['first', 'second', 'alone', 'after']);
});
