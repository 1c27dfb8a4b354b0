// A screen of its own with a window manager, on which a test has a real mouse and keyboard.

import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

/**
 * Needs Linux and all four tools; tests that ask for this value are skipped elsewhere.
 */
export const canMakeScreen =
  process.platform === 'linux' &&
  ['Xvfb', 'openbox', 'xdotool', 'xprop'].every((tool) => spawnSync('which', [tool]).status === 0);

export interface VirtualScreen {
  display: string;
  run(tool: string, ...args: (string | number)[]): Promise<string>;
  stop(): void;
}

export async function startScreen(): Promise<VirtualScreen> {
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-nolisten', 'tcp', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // With `-displayfd 1` Xvfb picks a free display itself and writes its number to stdout once it
  // accepts clients. Output of `99` becomes `:99`.
  const display = `:${String(await once(server.stdout, 'data')).trim()}`;
  const env = { ...process.env, DISPLAY: display };
  const manager = spawn('openbox', { env, stdio: 'ignore' });
  const run: VirtualScreen['run'] = async (tool, ...args) =>
    (await promisify(execFile)(tool, args.map(String), { env })).stdout.trim();
  // A window manager sets this property on the root window when it has taken over. Windows opened
  // earlier could miss its handling of focus and placement.
  while (!(await run('xprop', '-root', '_NET_SUPPORTING_WM_CHECK')).includes('window id')) await sleep(20);
  return {
    display,
    run,
    stop() {
      // The window manager is a client of the server, so it is stopped first.
      manager.kill();
      server.kill();
    },
  };
}
