// The least of the runtime that can start the browser: the folders, the lock and the profiles. The browser takes
// longest of all, so a program lays this first, takes the lock, and loads everything else meanwhile.
//
// The environment can move the folders (folders.ts) and name the browser (OSTREL_BROWSER). For tests it can also
// ask for no screen (OSTREL_HEADLESS=1), for a DevTools port, which is then printed (OSTREL_DEVTOOLS=1), and hand
// in the vault's key (OSTREL_VAULT_KEY, 64 hex digits). OSTREL_DEV=1 makes it a development run, and OSTREL_RELEASE
// names another release file (updates/release.ts).

import path from 'node:path';
import { errorMessage } from '../shared/errors.ts';
import { createBrowsers } from './browser/browsers.ts';
import type { LifeEvents } from './desktop.ts';
import { createEmitter } from './emitter.ts';
import { keepPrivate, userFolders } from './folders.ts';
import { createProfiles } from './pages/profiles.ts';
import { createSingleInstance } from './single-instance.ts';

export interface FoundationOptions {
  name: string;
  /** Holds assets/icon.png, the icon of every window. */
  appFolder: string;
  log?: (line: string) => void;
  env?: NodeJS.ProcessEnv;
}

export type Foundation = ReturnType<typeof layFoundation>;

export function layFoundation({ name, appFolder, env = process.env, log: write = console.warn }: FoundationOptions) {
  const log = (line: string) => write(`[desktop] ${line}`);
  const icon = path.join(appFolder, 'assets', 'icon.png');
  const folders = userFolders(name, env);
  const events = createEmitter<LifeEvents>();
  const profiles = createProfiles({ icon, log });
  const browsers = createBrowsers({ name, userData: folders.userData, env, standard: profiles.standard });
  const lock = createSingleInstance({
    userData: folders.userData,
    thisStart: { args: process.argv.slice(2), workingFolder: process.cwd() },
    onSecondStart: ({ args, workingFolder }) => events.emit('secondStart', args, workingFolder),
    log,
  });

  function takeLock(): boolean {
    try {
      keepPrivate(folders.userData);
    } catch (error) {
      log(`the user data folder could not be closed to others: ${errorMessage(error)}`);
    }
    const held = lock.take();
    // Whoever waits for the browser hears of a failure.
    if (held) browsers.onScreen().catch(() => {});
    return held;
  }

  return { name, appFolder, env, log, icon, folders, events, profiles, browsers, lock, takeLock };
}
