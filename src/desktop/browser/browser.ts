// One browser process: starting it, knowing when it has ended, and ending it.

import { spawn } from 'node:child_process';
import { lstatSync, readlinkSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { codedError } from '../../shared/errors.ts';
import { within } from '../within.ts';
import { connectDevTools, type Session } from './devtools.ts';
import { type BrowserSetup, startSwitches, writePreferences } from './switches.ts';
import { createTargets, type Targets } from './targets.ts';

export interface Browser extends Targets {
  session: Session;
  pid: number | undefined;
  /** Settles when the process has ended, with words on how. */
  ended: Promise<string>;
  /** Never settles unless the port was asked for. */
  devToolsPort: Promise<number>;
  /** Lets the browser write out page storage first. */
  close(): Promise<void>;
}

const LIMITS = Object.freeze({ startMs: 60_000, closeMs: 8000, tries: 12, pauseMs: 250 });
/** A browser that finds its profile in use hands over to the other one and ends in one of these ways. */
const PROFILE_IN_USE = ['exit code 0', 'exit code 21', 'exit code 24'];
/** Here the browser notes the titles of windows and what was typed in them. It cannot be told to keep no sessions. */
const DIARIES = ['Sessions', 'History', 'History-journal'];

export async function startBrowser(setup: BrowserSetup): Promise<Browser> {
  dropForeignLock(setup.folder);
  for (let attempt = 1; ; attempt++) {
    writePreferences(setup.folder);
    dropDiaries(setup.folder);
    const { browser, lastWords } = launch(setup);
    const listening = browser.session.send('Target.setDiscoverTargets', { discover: true });
    if ((await within(LIMITS.startMs, listening)) && (await listening.then(() => true).catch(() => false))) {
      return browser;
    }
    await browser.close();
    const how = await browser.ended;
    // The browser of a program that was killed a moment ago may still be leaving.
    if (attempt === LIMITS.tries || !PROFILE_IN_USE.includes(how)) {
      throw codedError('NO_BROWSER', `The browser ${setup.program} did not start (${how}). ${lastWords()}`.trim());
    }
    await sleep(LIMITS.pauseMs);
  }
}

/**
 * After a crash and a change of the computer's name, the browser would take its own old lock for another
 * computer's and never start again. The program's lock already says that the profile is ours.
 */
function dropForeignLock(folder: string): void {
  const lock = path.join(folder, 'SingletonLock');
  const holder = lstatSync(lock, { throwIfNoEntry: false })?.isSymbolicLink() && readlinkSync(lock);
  if (holder && holder.replace(/-\d+$/, '') !== os.hostname()) rmSync(lock, { force: true });
}

/** A page that crashes leaves a piece of its memory there, else among the reports of the user's own browser. */
const crashReports = (folder: string) => path.join(folder, 'Crash Reports');

function dropDiaries(folder: string): void {
  try {
    for (const name of DIARIES) rmSync(path.join(folder, 'Default', name), { recursive: true, force: true });
    rmSync(crashReports(folder), { recursive: true, force: true });
  } catch {
    // One is still in use: the next start finds it.
  }
}

function launch(setup: BrowserSetup): { browser: Browser; lastWords(): string } {
  // In a process group of its own, so that Ctrl+C in the terminal reaches only us and we end it in order.
  const child = spawn(setup.program, startSwitches(setup), {
    env: { ...setup.env, BREAKPAD_DUMP_LOCATION: crashReports(setup.folder) },
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  const ended = new Promise<string>((resolve) => {
    child.on('error', (error) => resolve(error.message));
    child.on('exit', (code, signal) => resolve(signal ? `signal ${signal}` : `exit code ${code}`));
  });
  const [, , stderr, toBrowser, fromBrowser] = child.stdio;
  if (!(toBrowser instanceof Writable && fromBrowser instanceof Readable)) throw new Error('The browser has no pipe.');
  void ended.then(() => fromBrowser.destroy());

  const port = Promise.withResolvers<number>();
  let said = '';
  stderr?.setEncoding('utf8').on('data', (text: string) => {
    said += text;
    const found = /DevTools listening on ws:\/\/[^/]+:(\d+)\//.exec(said);
    if (found) port.resolve(Number(found[1]));
    said = said.slice(-2000);
  });

  const devTools = connectDevTools(toBrowser, fromBrowser);
  const browser: Browser = {
    ...createTargets(setup, devTools, ended),
    session: devTools.browser,
    pid: child.pid,
    ended,
    devToolsPort: port.promise,
    async close() {
      devTools.browser.post('Browser.close');
      if (!(await within(LIMITS.closeMs, ended))) child.kill('SIGKILL');
      dropDiaries(setup.folder);
    },
  };
  return { browser, lastWords: () => said.trim().split('\n').slice(-2).join(' ') };
}
