// Tells of a changed step only those who follow its place. Were every row to look for itself, a key would pay for all.

import { type Store, watchStore } from '../store.ts';
import type { EditorDoc, EditorStep } from './steps.ts';

/** The returned function subscribes to whatever step stands at `index`, as a store's `subscribe` does. */
export function watchSteps(openSop: Store<{ activeDoc: EditorDoc | null }>) {
  const listenersAt: Set<() => void>[] = [];
  let known: EditorStep[] = [];
  watchStore(
    openSop,
    (state) => state.activeDoc?.steps,
    (steps = []) => {
      const changed = listenersAt.filter((_, index) => steps[index] !== known[index]);
      known = steps;
      for (const listener of changed.flatMap((listeners) => [...listeners])) listener();
    },
  );

  return (index: number, listener: () => void): (() => void) => {
    listenersAt[index] ??= new Set();
    listenersAt[index].add(listener);
    return () => void listenersAt[index]?.delete(listener);
  };
}
