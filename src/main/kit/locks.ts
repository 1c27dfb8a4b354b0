// One piece of work at a time for each key, in the order of asking. A lock is not re-entrant.

export type Locks = ReturnType<typeof createLocks>;

const ignore = () => {};

export function createLocks() {
  const tails = new Map<string, Promise<void>>();
  let barrier: Promise<void> = Promise.resolve();

  function run<T>(key: string, work: () => T | Promise<T>): Promise<T> {
    const result: Promise<T> = Promise.all([barrier, tails.get(key)])
      .then(() => work())
      .finally(() => {
        if (tails.get(key) === tail) tails.delete(key);
      });
    const tail = result.then(ignore, ignore);
    tails.set(key, tail);
    return result;
  }

  /** For background work that would rather come back later than wait. */
  async function tryRun<T>(key: string, work: () => T | Promise<T>): Promise<{ ran: true; value: T } | { ran: false }> {
    return tails.has(key) ? { ran: false } : { ran: true, value: await run(key, work) };
  }

  /** Takes the keys in ascending order, so that two callers who want the same ones cannot wait for each other. */
  function runUnderAll<T>(keys: readonly string[], work: () => Promise<T>): Promise<T> {
    const [first, ...rest] = [...new Set(keys)].sort();
    return first === undefined ? work() : run(first, () => runUnderAll(rest, work));
  }

  /** After all that was asked for so far and before all that comes. Not for a table whose keys are nested. */
  function runAlone<T>(work: () => Promise<T>): Promise<T> {
    const result = Promise.all([barrier, ...tails.values()]).then(() => work());
    barrier = result.then(ignore, ignore);
    return result;
  }

  return { run, tryRun, runUnderAll, runAlone };
}
