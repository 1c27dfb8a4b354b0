// Times a long operation and its steps across awaits, and writes one line only when it was slow
// or had to wait for a busy file.

import { AsyncLocalStorage } from 'node:async_hooks';
import type { LogLine } from './log-file.ts';

export const SLOW_MS = 500;
const MAX_NOTES = 24;

export interface TimedOperation {
  readonly what: string;
  now(): number;
  add(name: string, ms: number): void;
  busy(name: string, code: string | null, ms: number): void;
  done(outcome?: string): void;
}

const current = new AsyncLocalStorage<TimedOperation>();
let timingLog: LogLine | null = null;

export function setTimingLog(log: LogLine | null): void {
  timingLog = log;
}

// Names may be built from titles; only plain words reach the log.
const clean = (name: string) => name.replace(/[^A-Za-z0-9 .-]/g, '').slice(0, 40) || 'step';

export function start(what: string, { now = () => performance.now(), slowMs = SLOW_MS } = {}): TimedOperation {
  const startedAt = now();
  const steps: { name: string; ms: number }[] = [];
  const waits: string[] = [];
  let ended = false;

  return {
    what: clean(what),
    now,
    add(name, ms) {
      if (steps.length < MAX_NOTES) steps.push({ name: clean(name), ms });
    },
    busy(name, code, ms) {
      if (waits.length < MAX_NOTES) waits.push(`${clean(name)} ${code ? clean(code) : '?'} ${Math.round(ms)}`);
    },
    done(outcome = 'ok') {
      if (ended) return;
      ended = true;
      const total = now() - startedAt;
      if (total <= slowMs && waits.length === 0 && steps.every(({ ms }) => ms <= slowMs)) return;
      const stepList = steps.map(({ name, ms }) => `${name} ${Math.round(ms)}`).join(', ') || 'no steps';
      const waitList = waits.length > 0 ? `; busy waits: ${waits.join(', ')}` : '';
      timingLog?.(`[timing] ${clean(what)}: ${Math.round(total)} ms ${clean(outcome)} (${stepList})${waitList}`);
    },
  };
}

/** Runs the work with `operation` as the current one for everything it starts. */
export function run<T>(operation: TimedOperation | null, work: () => T): T {
  return operation ? current.run(operation, work) : work();
}

/** Times the work as one step of the current operation, if there is one. */
export async function step<T>(name: string, work: () => T | Promise<T>): Promise<T> {
  const operation = current.getStore();
  if (!operation) return work();
  const startedAt = operation.now();
  try {
    return await work();
  } finally {
    operation.add(name, operation.now() - startedAt);
  }
}

export function noteBusy(what: string, code: string | null, ms: number): void {
  current.getStore()?.busy(what, code, ms);
}
