// DevTools opens windows only with tabs and an address bar. A bare one comes from a second start of the browser,
// which passes its command line to the running one and ends.

import { type StdioOptions, spawn } from 'node:child_process';
import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { type BrowserSetup, commonSwitches } from './switches.ts';

/** Asks for the window, and returns the way to call it off. */
export async function askForBareWindow(setup: BrowserSetup, url: string): Promise<() => void> {
  const switches = [...commonSwitches(setup), `--app=${url}`];
  if (await passOnDirectly(setup, switches).catch(() => false)) return () => {};
  // Should our browser die at this moment, the messenger becomes a browser itself: the pipe ties it to our life.
  const stdio: StdioOptions = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
  const messenger = spawn(setup.program, [...switches, '--remote-debugging-pipe'], { env: setup.env, stdio });
  messenger.on('error', () => {});
  return () => messenger.kill();
}

/** Where the browser listens on a socket, we say what that second start would, and save a third of a second. */
async function passOnDirectly({ folder, program }: BrowserSetup, switches: string[]): Promise<boolean> {
  const socket = connect(await readlink(path.join(folder, 'SingletonSocket')));
  socket.end(['START', folder, program, ...switches].join('\0'));
  return (await text(socket)).startsWith('ACK');
}
