// What the program asks the operating system to do. The libraries load on first use, which keeps the start quick.

import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import type { SystemActions } from '../desktop.ts';
import { within } from '../within.ts';
import { createMacPermissions } from './mac-permissions.ts';
import type { Registration } from './registration.ts';
import { createTool } from './tool.ts';

const OPENER_MS = 5000;

export function createSystemActions(
  platform: NodeJS.Platform,
  registration: Registration,
  tool = createTool(process.env),
): SystemActions {
  return {
    openUrl: openWithSystem,
    toTrash,
    showInFolder: (file) => showInFolder(platform, path.resolve(file)),
    get openAtLogin() {
      return registration.opensAtLogin();
    },
    set openAtLogin(on) {
      registration.setOpenAtLogin(on);
    },
    ...createMacPermissions(platform, tool),
  };
}

/** Fails when nothing here opens it. A browser may run in the opener until it is closed, so only its first moments count. */
async function openWithSystem(target: string): Promise<void> {
  const { default: open } = await import('open');
  const opener = await open(target);
  if (opener.exitCode === null) await within(OPENER_MS, once(opener, 'exit'));
  if (opener.exitCode) throw new Error(`The system’s opener failed (${opener.exitCode}).`);
}

async function toTrash(file: string): Promise<void> {
  // The library takes a missing file for a success.
  await lstat(file);
  const { default: trash } = await import('trash');
  try {
    await trash(file, { glob: false });
  } catch (error) {
    // The helper programs of macOS and Windows fail without a code; "UNKNOWN" makes callers try again.
    throw codedError(errorCode(error) ?? 'UNKNOWN', errorMessage(error), error);
  }
}

function showInFolder(platform: NodeJS.Platform, file: string): void {
  if (platform === 'darwin') return void execFile('open', ['-R', file], () => {});
  if (platform === 'win32') return void execFile('explorer.exe', ['/select,', file], () => {});
  // A comma would end the list's first item.
  const item = pathToFileURL(file).href.replaceAll(',', '%2C');
  const manager = 'org.freedesktop.FileManager1';
  const call = [`--dest=${manager}`, '/org/freedesktop/FileManager1', `${manager}.ShowItems`, `array:string:${item}`];
  execFile('dbus-send', ['--session', '--print-reply', ...call, 'string:'], (failure) => {
    if (failure) openWithSystem(path.dirname(file)).catch(() => {});
  });
}
