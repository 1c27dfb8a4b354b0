// Typed events. A listener that throws is reported as an uncaught error, but only after the others have run
// and the runtime has finished its own step, so that no window is left half closed.

import type { Off, Stoppable } from './desktop.ts';

type EventMap<Events> = { [K in keyof Events]: unknown[] };

export interface Emitter<Events extends EventMap<Events>> {
  on<K extends keyof Events>(event: K, run: (...args: Events[K]) => unknown): Off;
  /** Returns what the listeners returned. */
  emit<K extends keyof Events>(event: K, ...args: Events[K]): unknown[];
}

export function createEmitter<Events extends EventMap<Events>>(): Emitter<Events> {
  const listeners: { [K in keyof Events]?: Set<{ run: (...args: Events[K]) => unknown }> } = {};
  return {
    on(event, run) {
      const entry = { run };
      const entries = listeners[event] ?? new Set();
      listeners[event] = entries.add(entry);
      return () => void entries.delete(entry);
    },
    emit: (event, ...args) => [...(listeners[event] ?? [])].map(({ run }) => apart(() => run(...args))),
  };
}

/** Runs the program's code; its failure surfaces on its own and not in the caller. */
export function apart(run: () => unknown): unknown {
  try {
    return run();
  } catch (error) {
    queueMicrotask(() => {
      throw error;
    });
  }
}

export function isStopped(ask: (stoppable: Stoppable) => void): boolean {
  let stopped = false;
  ask({
    stop() {
      stopped = true;
    },
  });
  return stopped;
}
