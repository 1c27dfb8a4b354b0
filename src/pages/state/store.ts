// The pages' state lives in small stores, one per subject. A store always holds the newest value, so a command
// reads it again after every wait; components follow it through `useStore`.

import { useSyncExternalStore } from 'react';

export interface Store<State> {
  get(): State;
  /** Calls `listener` after every change, until the returned function is called. */
  subscribe(listener: () => void): () => void;
}

/** A store's factory keeps `set` to itself and hands out `get`, `subscribe` and functions with a meaning. */
export function createStore<State extends object>(initial: State) {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    /** Merges `change` in. Nobody is told when it changes nothing. */
    set(change: Partial<State>) {
      if (Object.entries(change).every(([key, value]) => Object.is(Reflect.get(state, key), value))) return;
      state = { ...state, ...change };
      for (const listener of [...listeners]) listener();
    },
  };
}

/** Draws again when the picked value changes. `pick` must return a stored or plain value, never a new record. */
export function useStore<State>(store: Store<State>): State;
export function useStore<State, Picked>(store: Store<State>, pick: (state: State) => Picked): Picked;
export function useStore<State, Picked>(store: Store<State>, pick?: (state: State) => Picked): State | Picked {
  return useSyncExternalStore(store.subscribe, () => (pick ? pick(store.get()) : store.get()));
}

/** Calls `react` whenever the picked value changes; not for the value it has now. */
export function watchStore<State, Picked>(
  store: Store<State>,
  pick: (state: State) => Picked,
  react: (value: Picked) => void,
): () => void {
  let last = pick(store.get());
  return store.subscribe(() => {
    const value = pick(store.get());
    if (Object.is(value, last)) return;
    last = value;
    react(value);
  });
}

/** Resolves as soon as the state passes the test, which may be at once. */
export function untilStore<State>(store: Store<State>, holds: (state: State) => boolean): Promise<void> {
  return new Promise((resolve) => {
    const stop = store.subscribe(test);
    function test() {
      if (!holds(store.get())) return;
      stop();
      resolve();
    }
    test();
  });
}
