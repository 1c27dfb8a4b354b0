// The real program as a child process, on a computer that exists only for one test: its own home folder, the real
// service on a free port, and the real browser without a screen, with Playwright looking on.

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { onTestFailed, onTestFinished, vi } from 'vitest';
import { RENDERER_INDEX_URL } from '../../src/main/shell/pages/app-scheme.ts';
import { storageConfigPath } from '../../src/main/storage/storage-root.ts';
import type { AppBridge } from '../../src/shared/bridge-objects.ts';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { LONG, PATIENCE_MS } from '../support/patience.ts';
import { skipWalkthrough } from '../support/skip-walkthrough.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startTestService, type TestService } from '../support/test-service.ts';

const STARTING = { ...LONG, interval: 20 };
const MAIN_PAGE = loadableUrl(RENDERER_INDEX_URL);
const ENTRY = path.join(import.meta.dirname, '../../src/main/boot.mjs');

export interface ComputerOptions {
  /** Give two computers the same one, and they know the same accounts. */
  service?: TestService;
  /** A folder to use as the library in place of the default one; two computers may share it. */
  library?: string;
  /** False: no key store at all. Otherwise a key of its own stands in for the computer's key ring. */
  keyRing?: boolean;
  /** True: the walkthrough has not been seen here, and opens at the first sign-in. */
  walkthrough?: boolean;
  /** A script that starts the program in a way of its own. */
  entry?: string;
  env?: NodeJS.ProcessEnv;
}

export interface StartOptions {
  args?: string[];
  cwd?: string;
}

export type Computer = Awaited<ReturnType<typeof newComputer>>;
export type Program = Awaited<ReturnType<typeof withWindow>>;
type ProgramProcess = ReturnType<typeof spawnProgram>;

export async function newComputer(options: ComputerOptions = {}) {
  const service = options.service ?? (await startTestService());
  const home = tempFolder();
  const userData = path.join(home, '.config', 'Ostrel');
  const temp = path.join(home, 'tmp');
  const library = options.library ?? path.join(home, 'Documents', 'Ostrel');
  for (const folder of [userData, temp]) mkdirSync(folder, { recursive: true });
  if (options.library) writeFileSync(storageConfigPath(userData), JSON.stringify({ root: library }));
  if (!options.walkthrough) skipWalkthrough(userData);

  const env = {
    PATH: process.env.PATH,
    OSTREL_BROWSER: process.env.OSTREL_BROWSER,
    HOME: home,
    TMPDIR: temp,
    DBUS_SESSION_BUS_ADDRESS: 'disabled:',
    HF_HUB_OFFLINE: options.env?.HF_ENDPOINT ? undefined : '1',
    OSTREL_HOME: home,
    OSTREL_HEADLESS: '1',
    OSTREL_DEVTOOLS: '1',
    OSTREL_SERVICE_URL: service.url,
    OSTREL_VAULT_KEY: options.keyRing === false ? undefined : randomBytes(32).toString('hex'),
    ...options.env,
  };
  /** Only the process: for a start that is not meant to show the main window. */
  const launch = (start: StartOptions = {}) => spawnProgram(options.entry ?? ENTRY, env, { cwd: home, ...start });

  return { service, home, userData, library, launch, start: (start?: StartOptions) => withWindow(launch(start)) };
}

function spawnProgram(entry: string, env: NodeJS.ProcessEnv, { args = [], cwd }: StartOptions) {
  const child = spawn(process.execPath, [entry, ...args], { env, cwd, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }
  /** The exit code; null when the process was killed. */
  const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
  const isRunning = () => child.exitCode === null && child.signalCode === null;

  async function kill(): Promise<void> {
    child.kill('SIGKILL');
    await ended;
  }

  /** Waits until the program has printed this; its log lines are printed too. */
  async function printed(wanted: RegExp): Promise<RegExpExecArray> {
    await Promise.race([ended, vi.waitUntil(() => wanted.test(output) || !isRunning(), STARTING)]);
    const found = wanted.exec(output);
    if (!found) throw new Error(`the program ended without printing ${wanted}`);
    return found;
  }

  let connection: Promise<BrowserContext> | undefined;
  async function connect(): Promise<BrowserContext> {
    const [, port] = await printed(/DevTools port: (\d+)/);
    const [context] = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`, LONG)).contexts();
    if (!context) throw new Error('the browser has no profile');
    // With no listener, Playwright would answer the close question in the runtime's place.
    context.on('dialog', () => {});
    context.setDefaultTimeout(PATIENCE_MS);
    return context;
  }

  async function windowAt(address: string): Promise<Page> {
    connection ??= connect();
    const context = await connection;
    return vi.waitUntil(() => context.pages().find((page) => page.url().startsWith(address)), STARTING);
  }

  // A second signal ends the program without asking, but in order: its browser is gone before its folder is removed.
  onTestFinished(async () => {
    const lastResort = setTimeout(kill, 20_000);
    child.kill('SIGTERM');
    child.kill('SIGINT');
    await ended;
    clearTimeout(lastResort);
  });
  onTestFailed(() => console.error(`The program printed:\n${output}`));
  return {
    ended,
    isRunning,
    kill,
    printed,
    windowAt,
    /** The main window's page over a new connection. */
    reconnect(): Promise<Page> {
      connection = connect();
      return windowAt(MAIN_PAGE);
    },
    output: () => output,
    /** The native question or message that the program shows. */
    dialog: () => windowAt('http://dialog.desktop.localhost/'),
  };
}

async function withWindow(started: ProgramProcess) {
  const page = await started.windowAt(MAIN_PAGE);
  /** Errors that nothing in the page caught. */
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.stack ?? error.message));
  await page.waitForLoadState();
  await started.printed(/\[watcher\] (start|init failed)/);

  /** As a click on the window's close button: the program may stop it. */
  const askToClose = () => page.close({ runBeforeUnload: true });

  return {
    ...started,
    page,
    faults,
    askToClose,
    /** Closes the window and answers the exit code. */
    async quit(): Promise<number | null> {
      await askToClose();
      return started.ended;
    },
    /** Calls a member of the page's bridge object, past the screens. */
    bridge: <Name extends keyof AppBridge>(name: Name, ...args: Parameters<AppBridge[Name]>) =>
      page.evaluate<Awaited<ReturnType<AppBridge[Name]>>, { name: string; args: unknown[] }>(
        ({ name, args }) => Object(window).ostrelApp[name](...args),
        { name, args },
      ),
  };
}
