// A piece of work that is driven by events and ends once. Its pages and timers hang on its signal and end with it.

import type { Clock } from '../../../shared/clock.ts';

export interface Task<T> {
  /** Fires when the task has ended, in whichever way. */
  signal: AbortSignal;
  finish(result: T): void;
  fail(error: unknown): void;
  /** What `step` throws fails the task. */
  attempt(step: () => void): void;
}

const WATCHDOG_MS = 2000;

/** Fails with the reason of `outer` when that fires. */
export function runTask<T>(outer: AbortSignal, start: (task: Task<T>) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    outer.throwIfAborted();
    const ended = new AbortController();
    const task: Task<T> = {
      signal: ended.signal,
      finish(result) {
        resolve(result);
        ended.abort();
      },
      fail(error) {
        reject(error);
        ended.abort(error);
      },
      attempt(step) {
        try {
          step();
        } catch (error) {
          task.fail(error);
        }
      },
    };
    outer.addEventListener('abort', () => task.fail(outer.reason), { signal: ended.signal });
    task.attempt(() => start(task));
  });
}

/** Runs `look` every two seconds for as long as the task lasts. */
export function watchOver<T>({ signal, attempt }: Task<T>, clock: Clock, look: () => void): void {
  let stop = () => {};
  function wait(): void {
    if (signal.aborted) return;
    stop = clock.after(WATCHDOG_MS, () => {
      attempt(look);
      wait();
    });
  }
  signal.addEventListener('abort', () => stop());
  wait();
}
