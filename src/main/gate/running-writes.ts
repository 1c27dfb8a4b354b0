// The one register of what is being written to the library. A change of the library's place and the end of the program
// cut nothing off: they let nothing new begin and wait for what is under way. Counted here, because waiting on the
// lineage locks, which nest, would deadlock. What a write could do without, as a finer sentence from the model, passes
// `hurrySignal` on and ends when somebody waits.

import { AsyncLocalStorage } from 'node:async_hooks';
import { codedError } from '../../shared/errors.ts';
import { REFUSED_COPY } from '../../shared/write-refusal.ts';
import { cancelledError, unlessCancelled } from '../kit/cancelled.ts';
import type { LogLine } from '../kit/log-file.ts';

interface Write {
  name: string;
  ended: Promise<unknown>;
  isOver: boolean;
  /** Shared with its parts. */
  hurry: AbortController;
}

/**
 * Fails while the library is changing, unless the work is part of a write that runs. A patient one waits for the end of
 * the change instead, which nobody may do who holds a lock: the change may be waiting for a write that wants it.
 */
export type AsWrite = <T>(name: string, work: () => T | Promise<T>, how?: { patient?: boolean }) => Promise<T>;

export type RunningWrites = ReturnType<typeof createRunningWrites>;

const current = new AsyncLocalStorage<Write>();

/** What outlives the write that has started it is no part of it any more. */
function runningWrite(): Write | null {
  const write = current.getStore();
  return write && !write.isOver ? write : null;
}

/** Aborted once somebody waits for the write that runs: what it could do without, such as a fine sentence, ends then. */
export const hurrySignal = (): AbortSignal | undefined => runningWrite()?.hurry.signal;

export function createRunningWrites(log: LogLine) {
  const underWay = new Set<Write>();
  let closed = 0;
  let reopened = Promise.withResolvers<void>();

  const areRefused = (): boolean => closed > 0 && runningWrite() === null;

  async function run<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    const write = { name, ended, isOver: false, hurry: runningWrite()?.hurry ?? new AbortController() };
    underWay.add(write);
    try {
      return await current.run(write, work);
    } finally {
      write.isOver = true;
      underWay.delete(write);
      resolve();
    }
  }

  const asWrite: AsWrite = async (name, work, { patient = false } = {}) => {
    while (patient && areRefused()) await reopened.promise;
    if (areRefused()) throw codedError('ELIBRARYMOVING', REFUSED_COPY['library-moving']);
    return run(name, work);
  };

  async function allEnded(signal?: AbortSignal): Promise<void> {
    if (underWay.size > 0) log(`[writes] waiting for ${[...underWay].map(({ name }) => name).join(', ')}`);
    for (const { hurry } of underWay) hurry.abort(cancelledError('It was not waited for.'));
    while (underWay.size > 0) await unlessCancelled(signal, Promise.all([...underWay].map(({ ended }) => ended)));
  }

  return {
    asWrite,
    areRefused,
    /** For a change of the library's place. The signal only calls off the waiting. */
    async withoutWrites<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
      closed++;
      try {
        await allEnded(signal);
        return await run('the change of the library', work);
      } finally {
        closed--;
        if (closed === 0) {
          reopened.resolve();
          reopened = Promise.withResolvers();
        }
      }
    },
    /** For the end of the program, after which nothing is written. */
    async finishWrites(): Promise<void> {
      closed++;
      await allEnded();
    },
  };
}
