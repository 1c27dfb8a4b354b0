// Starts what the start and bridge lines compare, each in the same way: as a process with a home folder of its own,
// on a virtual screen where there is one, and with a DevTools port through which the bench reads its page.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { commonSwitches, QUIET } from '../../src/desktop/browser/switches.ts';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { userFolders } from '../../src/desktop/folders.ts';
import { canMakeScreen, startScreen } from '../../test/desktop/virtual-screen.ts';
import { skipWalkthrough } from '../../test/support/skip-walkthrough.ts';

/**
 * Opens a stage on which subjects are started, measured and stopped. openStage() sets up what they
 * share: a screen if possible, a temporary folder and a small server for the bare page. start()
 * then spawns a subject, learns its DevTools port from its output and connects to its page.
 * Callers stop each subject before they close the stage, since close() removes the folder with
 * their homes.
 */
export type Subject = 'bare' | 'runtime' | 'program';

export interface Running {
  page: Page;
  startedAt: number;
  /** The memory of all its processes, shared pages counted once. Linux only; elsewhere 0. */
  megabytes(): number;
  /** The processor time that its own main thread has had. Linux only. */
  busyMs(): number;
  stop(): Promise<void>;
}

const ROOT = path.join(import.meta.dirname, '..', '..');
const SCRIPTS = { runtime: 'test/desktop/program.ts', program: 'src/main/boot.mjs' };
/** The bench keeps away for this long, so that its looking does not slow the start it measures. */
const UNDISTURBED_MS = 2500;

export async function openStage() {
  const screen = canMakeScreen ? await startScreen() : null;
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-bench-'));
  const plain = createServer((request, response) => {
    const page = request.method === 'GET' ? '<!doctype html><h1>Ostrel</h1>' : '';
    request.resume().on('end', () => response.setHeader('content-type', 'text/html').end(page));
  });
  await once(plain.listen(0, '127.0.0.1'), 'listening');
  const address = plain.address();
  const plainUrl = `http://127.0.0.1:${typeof address === 'object' && address?.port}/index.html`;

  function commandOf(subject: Subject, home: string): string[] {
    if (subject !== 'bare') return [process.execPath, path.join(ROOT, SCRIPTS[subject])];
    // Port 0 lets the browser choose a free port and print it, which is where start() picks it up.
    const switches = [...commonSwitches({ folder: home, env: {} }), ...QUIET, '--remote-debugging-port=0'];
    return [findBrowser() ?? 'chromium', ...switches, ...(screen ? [`--app=${plainUrl}`] : ['--headless', plainUrl])];
  }

  async function start(subject: Subject, moreEnv: NodeJS.ProcessEnv = {}): Promise<Running> {
    // The home is named after the subject, so a second start finds the profile that the first one
    // made.
    const home = path.join(folder, subject);
    // This is the whole environment of the child; nothing else is inherited. moreEnv comes last
    // and so overrides the entries above it.
    const env = {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: folder,
      DISPLAY: screen?.display,
      DBUS_SESSION_BUS_ADDRESS: 'disabled:',
      OSTREL_BROWSER: process.env.OSTREL_BROWSER,
      HF_HUB_OFFLINE: '1',
      OSTREL_HOME: home,
      OSTREL_HEADLESS: screen ? '' : '1',
      OSTREL_DEVTOOLS: '1',
      // The whole program turns this cache on by itself.
      NODE_COMPILE_CACHE: subject === 'runtime' ? path.join(folder, 'compiled') : undefined,
      ...moreEnv,
    };
    // Has to happen before the program is spawned, as it prepares the user folder that the program
    // will read.
    if (subject === 'program') skipWalkthrough(userFolders('Ostrel', env).userData);
    const [command = '', ...args] = commandOf(subject, home);
    // Taken before the spawn, so that creating the process counts towards the start.
    const startedAt = Date.now();
    const child = spawn(command, args, { env });
    // Listened for from the beginning, so that an early exit is noticed and stop() can still await
    // one that has already happened.
    const ended = once(child, 'exit');
    const port = await new Promise<string>((resolve, reject) => {
      let said = '';
      const listen = (text: Buffer) => {
        said += text;
        // Output arrives in pieces, so all of it is searched each time. The \D at the end waits
        // for a character after the number: "port: 41" followed by "237" and a line end gives
        // 41237, not 41.
        const found = /DevTools (?:port: |listening on ws:\/\/.*:)(\d+)\D/.exec(said)?.[1];
        if (found) resolve(found);
      };
      for (const stream of [child.stdout, child.stderr]) stream.on('data', listen);
      void ended.then(() => reject(new Error(`The ${subject} subject ended before it showed a page:\n${said}`)));
    });
    await sleep(UNDISTURBED_MS);
    return {
      page: await findPage(port),
      startedAt,
      megabytes: () => megabytesOf(child.pid ?? 0),
      // The first number in schedstat is the time on the processor in nanoseconds: 2,500,000,000
      // becomes 2,500 ms.
      busyMs: () => Number.parseInt(readFileSync(`/proc/${child.pid}/schedstat`, 'utf8'), 10) / 1e6,
      async stop() {
        child.kill();
        await ended;
      },
    };
  }

  return {
    start,
    close() {
      // A browser may keep its connection open, which would hold the server up after close();
      // hence the second call.
      plain.close().closeAllConnections();
      screen?.stop();
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

async function findPage(port: string): Promise<Page> {
  const [context] = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts();
  // Playwright dismisses dialogs that nobody listens for. An empty listener leaves them open, as
  // they would be for a person.
  context?.on('dialog', () => {});
  // Looks every 100 ms, for about a minute in all, since the page may appear or reach its address
  // only after the connection.
  for (let look = 0; look < 600; look++) {
    const page = context?.pages().find((it) => it.url().includes('/index.html'));
    if (page) return page;
    await sleep(100);
  }
  throw new Error('No page appeared.');
}

function megabytesOf(pid: number): number {
  try {
    // Pss divides a shared page among its users: one shared by two processes counts half in each,
    // so the sum over the process tree counts it once. The file gives kB, so 204,800 becomes 200
    // MB.
    const own = Number(/^Pss: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0) / 1024;
    const children = readdirSync('/proc').filter((other) => parentOf(other) === pid);
    return children.reduce((sum, child) => sum + megabytesOf(Number(child)), own);
  } catch {
    // A process that ends while it is being looked at adds 0 and does not spoil the sum.
    return 0;
  }
}

function parentOf(pid: string): number | null {
  try {
    return Number(/^PPid:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]);
  } catch {
    // Many names in /proc are not processes and have no status file; null matches no pid, so they
    // drop out.
    return null;
  }
}
