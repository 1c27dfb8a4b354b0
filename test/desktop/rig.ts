// Runs the real runtime and the real browser inside the test's own process.

import { mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { vi } from 'vitest';
import { createDesktop, type DesktopOptions } from '../../src/desktop/create-desktop.ts';
import type { Desktop, SchemeGrant } from '../../src/desktop/desktop.ts';
import { layFoundation } from '../../src/desktop/foundation.ts';
import { PATIENCE_MS } from '../support/patience.ts';
import { APP, type Pages, serveSite } from './site.ts';

export interface Rig {
  desktop: Desktop;
  home: string;
  /**
   * Resolves with the code that the desktop hands to its `exit` option.
   */
  exitCode: Promise<number>;
  /** The open page whose address holds `part`, to click in as a person would. Needs OSTREL_DEVTOOLS. */
  hands(part: string): Promise<Page>;
  stop(): Promise<void>;
}

interface RigOptions extends Pick<DesktopOptions, 'pulse'> {
  env?: NodeJS.ProcessEnv;
  /** Beside the site's own. */
  schemes?: SchemeGrant[];
}

/**
 * `more` is spread last, so a caller can override everything, the home folders included. The
 * browser runs headless unless `more` itself names a DISPLAY; one inherited from the surrounding
 * process doesn't count.
 */
export function testEnvironment(home: string, more: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const apart = { HOME: home, OSTREL_HOME: home, DBUS_SESSION_BUS_ADDRESS: 'disabled:', WAYLAND_DISPLAY: undefined };
  return { ...process.env, ...apart, OSTREL_HEADLESS: more.DISPLAY ? '' : '1', ...more };
}

export async function startRig(pages: Pages, { env, pulse, schemes }: RigOptions = {}): Promise<Rig> {
  // The system's temp folder can be a symlink, as on macOS. The resolved path is the one that
  // shows up in command lines and can be compared.
  const home = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'ostrel-test-')));
  const exit = Promise.withResolvers<number>();
  const foundation = layFoundation({ ...APP, env: testEnvironment(home, env) });
  // The program would end its process here, which is the test runner's own, so its exit only
  // resolves a promise.
  const desktop = createDesktop(foundation, { ...APP, pulse, exit: exit.resolve });
  serveSite(desktop, pages, schemes);
  await desktop.life.ready();

  const opened: { destroy(): void }[] = [];
  const { open } = desktop.windows;
  // Remembers each window opened through this property, so that `stop` can destroy those a test
  // left open.
  desktop.windows.open = (spec) => {
    const window = open(spec);
    opened.push(window);
    return window;
  };

  let context: BrowserContext | undefined;
  async function connect(): Promise<BrowserContext | undefined> {
    // Chromium writes this file into its user data folder, one level above the page profile, with
    // the port on the first line.
    const file = path.join(desktop.life.folder('pageProfile'), '..', 'DevToolsActivePort');
    const [port] = readFileSync(file, 'utf8').split('\n');
    const [first] = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts();
    first?.setDefaultTimeout(PATIENCE_MS);
    // Without a listener Playwright would answer the close question in the runtime's place.
    return first?.on('dialog', () => {});
  }

  return {
    desktop,
    home,
    exitCode: exit.promise,
    async hands(part) {
      // The connection is made on first use and then shared. `find` asks for the pages anew on
      // each poll, so a page that opens later is found too.
      context ??= await connect();
      const find = () => context?.pages().find((page) => page.url().includes(part));
      return vi.waitUntil(find);
    },
    async stop() {
      // A window can stop a quit, as program.ts does in `closeAsked`, and the wait for the exit
      // would then never end. So the windows go first, and the home folder only after the exit.
      for (const window of opened) window.destroy();
      desktop.life.quit();
      await exit.promise;
      rmSync(home, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** The arguments of the next such event. */
export function next<Args extends unknown[]>(listen: (run: (...args: Args) => void) => unknown): Promise<Args> {
  // Call it before setting off the event, since earlier events are not seen. The listener stays
  // on, but later calls can't change a settled promise.
  return new Promise((resolve) => listen((...args) => resolve(args)));
}
