// Work that must not overlap. In the main process, `createLocks` does the same for each of many keys.

/** Each piece begins when the one before it has ended, however that went. */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(work: () => Promise<Result>): Promise<Result> => {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
}
