// Tells a command whether a newer run of its kind has begun, so that a late answer to an old question is dropped.

/** Begins a run of `key`. The returned test holds until the next run of that key begins. */
export type Latest = (key: string) => () => boolean;

export function createLatest(): Latest {
  const runs = new Map<string, symbol>();
  return (key) => {
    const run = Symbol(key);
    runs.set(key, run);
    return () => runs.get(key) === run;
  };
}
