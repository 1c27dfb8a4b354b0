// A screen for a Linux computer that has none. Only programs that are given its `env` can see or type into it.

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codedError } from '../src/shared/errors.ts';

const LOCAL_FAMILY = 256;

export interface VirtualDisplay {
  env: { DISPLAY: string; XAUTHORITY: string };
  close(): void;
}

export function lacksDisplay({ DISPLAY, WAYLAND_DISPLAY, OSTREL_HEADLESS } = process.env): boolean {
  return process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && OSTREL_HEADLESS !== '1';
}

/** An entry of an X authority file: a family, then four fields, each behind its length. */
function authorityEntry(displayNumber: string, cookie: Buffer): Buffer {
  const twoBytes = (value: number) => Buffer.of(value >> 8, value & 0xff);
  const fields = [...[os.hostname(), displayNumber, 'MIT-MAGIC-COOKIE-1'].map((text) => Buffer.from(text)), cookie];
  return Buffer.concat([twoBytes(LOCAL_FAMILY), ...fields.flatMap((field) => [twoBytes(field.length), field])]);
}

export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-display-'));
  const XAUTHORITY = path.join(folder, 'authority');
  const cookie = randomBytes(16);
  // The server reads only the cookie; the clients also need the display's number, which the server picks.
  writeFileSync(XAUTHORITY, authorityEntry('', cookie));
  const args = ['-displayfd', '1', '-auth', XAUTHORITY, '-nolisten', 'tcp', '-noreset', '-screen', '0', '1440x900x24'];
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'pipe', 'ignore'] });

  function close(): void {
    server.kill();
    rmSync(folder, { recursive: true, force: true });
  }

  const [said] = await Promise.race([once(server.stdout, 'data'), once(server, 'exit')]).catch(() => []);
  if (!Buffer.isBuffer(said)) {
    close();
    throw codedError('ESETUP', 'There is no display, and a virtual one didn’t start: run Ostrel from a desktop.');
  }
  const displayNumber = said.toString().trim();
  writeFileSync(XAUTHORITY, authorityEntry(displayNumber, cookie));
  return { env: { DISPLAY: `:${displayNumber}`, XAUTHORITY }, close };
}
