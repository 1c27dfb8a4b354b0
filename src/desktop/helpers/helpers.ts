// Scripts that run as processes of their own: what may hang, crash or eat memory costs only that process.

import { type ChildProcess, fork } from 'node:child_process';
import path from 'node:path';
import type { Helper, Helpers, Plain } from '../desktop.ts';
import { createEmitter } from '../emitter.ts';

const HOST_SCRIPT = path.join(import.meta.dirname, 'helper-host.mjs');

export function createHelpers(env: NodeJS.ProcessEnv = process.env): Helpers & { killAll(): void } {
  const running = new Set<ChildProcess>();

  function start(script: string, { name }: { name: string }): Helper {
    const events = createEmitter<{ started: []; message: [Plain]; ended: [code: number | null] }>();
    const child = fork(HOST_SCRIPT, [script, name], { env, execArgv: [], serialization: 'advanced', stdio: 'ignore' });
    const end = (code: number | null) => running.delete(child) && events.emit('ended', code);
    running.add(child);
    child.on('spawn', () => events.emit('started'));
    child.on('message', (message) => events.emit('message', message));
    // "close" waits for the last message, which "exit" does not.
    child.on('close', end);
    child.on('error', () => child.pid === undefined && end(null));
    return {
      pid: child.pid,
      on: events.on,
      // A message to a helper that is gone is lost with it; "ended" tells.
      post: (message) => void (child.connected && child.send({ message }, () => {})),
      kill: () => void child.kill('SIGKILL'),
    };
  }

  return {
    start,
    killAll() {
      for (const child of running) child.kill('SIGKILL');
    },
  };
}
