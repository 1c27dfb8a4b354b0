// The program's life: becoming ready, and the ways to end. However it ends (last window, quit, a signal, a dead
// browser), the order is the same: windows, unfinished work, the program's clean-up, the browsers, the lock, the process.

import { spawn } from 'node:child_process';
import type { Browser } from './browser/browser.ts';
import type { Lifecycle, LifeEvents } from './desktop.ts';
import type { Emitter } from './emitter.ts';
import type { SingleInstance } from './single-instance.ts';
import type { WindowsHost } from './windows/windows.ts';
import { within } from './within.ts';

export interface Life extends Pick<Lifecycle, 'loading' | 'ready' | 'quit' | 'endNow' | 'startAgainAfterEnd'> {
  /** The browser has answered. */
  readonly isReady: boolean;
  /** Quits, with `run` as the process's last act. False when a window objects; `run` is then never called. */
  quitThen(run: () => void): boolean;
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
const WAIT_MS = Object.freeze({ windows: 3000, finish: 60_000, cleanUp: 5000 });
/** A second signal after this long is another wish to quit. */
const SIGNALS_APART_MS = 10_000;

export function createLife(deps: {
  events: Emitter<LifeEvents>;
  windows: WindowsHost;
  lock: SingleInstance;
  start(): Promise<Browser>;
  stop(): Promise<void>;
  /** Starts the program afresh, with all that it needs around it. */
  command: readonly string[];
  exit(code: number): void;
  log(line: string): void;
}): Life {
  const { events, windows } = deps;
  let started: Promise<void> | undefined;
  let isReady = false;
  let ending = false;
  let exitCode = 0;
  let signalledAt = Number.NEGATIVE_INFINITY;

  async function start(): Promise<void> {
    for (const signal of SIGNALS) process.on(signal, onSignal);
    try {
      const browser = await deps.start();
      void browser.ended.then(onBrowserEnded);
      isReady = true;
      deps.lock.listen();
    } catch (error) {
      exitCode = 1;
      throw error;
    }
  }

  function onBrowserEnded(how: string): void {
    if (ending) return;
    exitCode = 1;
    deps.log(`the browser ended unasked (${how})`);
    events.emit('browserGone', how);
    void end();
  }

  /** The first signal asks like a quit; whoever sends a second one means it. */
  function onSignal(): void {
    const isRepeated = performance.now() - signalledAt < SIGNALS_APART_MS;
    signalledAt = performance.now();
    if (isRepeated) void end();
    else quit();
  }

  function quit(): void {
    for (const { window } of windows.all()) {
      window.close();
      if (!window.destroyed) return;
    }
    void end();
  }

  async function end(): Promise<void> {
    if (ending) return;
    ending = true;
    deps.lock.leaveStarts();
    const closed = windows.all().map(({ window }) => {
      window.destroy();
      return new Promise<void>((resolve) => window.on('closed', resolve));
    });
    await within(WAIT_MS.windows, Promise.all(closed));
    await within(WAIT_MS.finish, Promise.allSettled(events.emit('finishing')));
    await within(WAIT_MS.cleanUp, Promise.allSettled(events.emit('quitting')));
    await deps.stop();
    deps.lock.release();
    for (const signal of SIGNALS) process.off(signal, onSignal);
    deps.exit(exitCode);
  }

  windows.on('lastClosed', () => {
    if (ending) return;
    events.emit('allWindowsClosed');
    if (windows.all().length === 0) void end();
  });

  return {
    get loading() {
      return started === undefined;
    },
    get isReady() {
      return isReady;
    },
    ready() {
      started ??= start();
      return started;
    },
    quit,
    quitThen(run) {
      quit();
      if (ending) process.once('exit', run);
      return ending;
    },
    // The browsers end by themselves when their pipes close.
    endNow: (code) => process.exit(code),
    startAgainAfterEnd() {
      const [program = process.execPath, ...args] = deps.command;
      process.once('exit', () => spawn(program, args, { detached: true, stdio: 'ignore' }).unref());
    },
  };
}
