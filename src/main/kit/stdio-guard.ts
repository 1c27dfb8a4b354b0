// A console that has gone away must not end the program; any other uncaught exception is logged once and does.

import { errorCode } from '../../shared/errors.ts';
import { fieldsOf, isOneOf, textOrNull } from '../../shared/plain.ts';
import type { LogLine } from './log-file.ts';

const BROKEN_PIPE_CODES = ['EPIPE', 'ERR_STREAM_DESTROYED', 'ERR_STREAM_WRITE_AFTER_END', 'EBADF'];
const MAX_FAULTS_LOGGED = 50;

export interface StdioGuard {
  consoleOk(): boolean;
  markBroken(): void;
}

/**
 * Listening for 'error' is itself what keeps the program alive, because an EventEmitter without
 * such a listener throws the error that it emits. The flag goes one way only: nothing here sets it
 * back.
 */
export function guardStdio(streams: NodeJS.EventEmitter[] = [process.stdout, process.stderr]): StdioGuard {
  let broken = false;
  const markBroken = () => {
    broken = true;
  };
  for (const stream of streams) stream.on('error', markBroken);
  return { consoleOk: () => !broken, markBroken };
}

export function mirrorToConsole(guard: StdioGuard, ...values: string[]): void {
  if (!guard.consoleOk()) return;
  // The first write that throws marks the guard, so later calls return before they touch stdout.
  try {
    process.stdout.write(`${values.join(' ')}\n`);
  } catch {
    guard.markBroken();
  }
}

export const isBrokenPipe = (error: unknown): boolean => isOneOf(BROKEN_PIPE_CODES, errorCode(error));

/** Writes each fault once, however often it comes back. */
export function logFaults(log: LogLine, kind: string) {
  const logged = new Set<string>();
  return (error: unknown): void => {
    // The stack tells faults apart; a thrown string such as 'boom' has none and stands for itself.
    const fault = textOrNull(fieldsOf(error).stack) ?? String(error);
    // Once 50 different faults are held, new ones are dropped, too.
    if (logged.has(fault) || logged.size === MAX_FAULTS_LOGGED) return;
    logged.add(fault);
    log(`${kind}: ${fault}`);
  };
}

export function makeFatalHandler(deps: { log: LogLine; dispose(): void; quit(): void; guard: StdioGuard }) {
  const logFault = logFaults(deps.log, '[fatal] uncaughtException');
  let quitting = false;

  return (error: unknown): void => {
    if (isBrokenPipe(error)) {
      deps.guard.markBroken();
      return;
    }
    logFault(error);
    if (quitting) return;
    // Set before the steps run, so a fault that arrives during them is logged but starts no second
    // round.
    quitting = true;
    // Both are called without their object, so neither may rely on `this`.
    for (const lastStep of [deps.dispose, deps.quit]) {
      try {
        lastStep();
      } catch {
        // Nothing is left that could handle it.
      }
    }
  };
}
