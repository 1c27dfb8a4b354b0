// Builds the desktop runtime: our own small layer over an installed Chromium.
//
//   browser/   the browser's process, the DevTools line to it, its pages
//   pages/     one page: where it loads from, where it may go, its bridge to the program
//   windows/   the window around a page, and its menus
//   dialogs/   questions and choosers
//   system/    what the operating system does for us, without the browser
//   in-page/   the code that runs inside pages
//
// The environment can move the folders (folders.ts) and name the browser (OSTREL_BROWSER). For tests it can also
// ask for no screen (OSTREL_HEADLESS=1), for a DevTools port, which is then printed (OSTREL_DEVTOOLS=1), and hand
// in the vault's key (OSTREL_VAULT_KEY, 64 hex digits). OSTREL_DEV=1 makes it a development run.

import os from 'node:os';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '../shared/errors.ts';
import { createBrowsers, SCREEN_BROWSER_FOLDER } from './browser/browsers.ts';
import type { Desktop, FolderName, LifeEvents, SchemeGrant } from './desktop.ts';
import { createPrompts, DIALOG_SCHEME } from './dialogs/prompts.ts';
import { offerWayOut } from './dialogs/stuck-page.ts';
import { createEmitter } from './emitter.ts';
import { userFolders } from './folders.ts';
import { createLife } from './lifecycle.ts';
import { createChannels } from './pages/bridge.ts';
import { preparePageScripts } from './pages/page-scripts.ts';
import { prepareWebRequests } from './pages/page-server.ts';
import { createProfile, type ProfileHost } from './pages/profile.ts';
import { createSingleInstance } from './single-instance.ts';
import { createSystemActions } from './system/actions.ts';
import { createNetwork } from './system/network.ts';
import { createRegistration, type FileType } from './system/registration.ts';
import { createScreens } from './system/screens.ts';
import { createTool } from './system/tool.ts';
import { createVault, systemKeyEntry } from './system/vault.ts';
import { createMenu } from './windows/menu.ts';
import { type PulseTimes, watchPulse } from './windows/pulse.ts';
import { createWindows } from './windows/windows.ts';

export interface DesktopOptions {
  name: string;
  version: string;
  /** Holds assets/icon.png, the icon of every window. */
  appFolder: string;
  /** The command with which the system starts the program, for a link or at login. Default: this process's own. */
  command?: string[];
  /** The files that the system is to open with the program, registered along with its links. */
  fileTypes?: FileType[];
  log?: (line: string) => void;
  env?: NodeJS.ProcessEnv;
  exit?: (code: number) => void;
  pulse?: PulseTimes;
}

export function createDesktop(options: DesktopOptions): Desktop {
  const { name, appFolder, env = process.env, exit = process.exit, fileTypes = [] } = options;
  const { platform } = process;
  const log = (line: string) => (options.log ?? console.warn)(`[desktop] ${line}`);
  const icon = path.join(appFolder, 'assets', 'icon.png');
  const folders = userFolders(name, env);
  const events = createEmitter<LifeEvents>();

  const tool = createTool({
    ...env,
    HOME: folders.home,
    XDG_CONFIG_HOME: folders.config,
    XDG_DATA_HOME: folders.share,
  });
  const command = options.command ?? [process.execPath, ...process.argv.slice(1, 2)];
  const registration = createRegistration(platform, { name, command, icon, fileTypes, folders, tool });
  const screens = createScreens({ env, platform, tool });
  const workArea = () => screens.primary().workArea;

  let grants: SchemeGrant[] | undefined;
  const grantOf = (scheme: string) => [DIALOG_SCHEME, ...(grants ?? [])].find((grant) => grant.name === scheme);
  const standard = createProfile({ grantOf, icon, log });
  const temporaries = new Map<string, ProfileHost>();

  const channels = createChannels();
  const browsers = createBrowsers({ name, userData: folders.userData, env, standard });
  const windows = createWindows({
    name,
    browsers,
    channels,
    standard,
    profileOf: (rules) => temporaries.values().find((profile) => profile === rules.profile) ?? standard,
    workArea,
    isReady: () => life.isReady,
    log,
  });

  const lock = createSingleInstance({
    userData: folders.userData,
    thisStart: { args: process.argv.slice(2), workingFolder: process.cwd() },
    onSecondStart: ({ args, workingFolder }) => events.emit('secondStart', args, workingFolder),
    log,
  });
  const life = createLife({
    events,
    windows,
    lock,
    exit,
    log,
    async start() {
      const meanwhile = nextTurn().then(preparePageScripts).then(prepareWebRequests);
      const [browser] = await Promise.all([browsers.onScreen(), meanwhile]);
      await screens.follow(browser.session);
      void browser.devToolsPort.then((port) => console.log(`DevTools port: ${port}`));
      return browser;
    },
    async stop() {
      await browsers.close();
      for (const profile of [standard, ...temporaries.values()]) profile.close();
    },
  });

  const prompts = createPrompts({ windows, standard, folders, workArea, ready: life.ready, log });
  windows.on('onStage', (host, isDialog) => {
    if (!isDialog) watchPulse(host, offerWayOut(name, host, prompts), options.pulse);
  });

  const folder: Record<FolderName, string> = {
    ...folders,
    temp: os.tmpdir(),
    app: appFolder,
    resources: appFolder,
    unpacked: appFolder,
    pageProfile: path.join(folders.userData, SCREEN_BROWSER_FOLDER, 'Default'),
  };
  const givenKey = env.OSTREL_VAULT_KEY;

  return {
    life: Object.assign(life, {
      name,
      version: options.version,
      packaged: env.OSTREL_DEV !== '1',
      folder: (which: FolderName) => folder[which],
      on: events.on,
      takeLock() {
        const held = lock.take();
        // The browser takes longest, so it starts as soon as the profile is ours; `ready` tells of a failure.
        if (held) browsers.onScreen().catch(() => {});
        return held;
      },
      releaseLock: lock.release,
      claimLinks(scheme: string) {
        try {
          return registration.claimLinks(scheme);
        } catch (error) {
          log(`links could not be claimed: ${errorMessage(error)}`);
          return false;
        }
      },
      // The windows belong to the browser's process, whose id we cannot set.
      setWindowsAppId() {},
      videoDecoding: () => 'unknown',
    }),
    windows,
    messages: channels,
    schemes: {
      declare(declared) {
        grants ??= declared;
      },
    },
    profiles: {
      standard,
      temporary(profileName) {
        const profile = temporaries.get(profileName) ?? createProfile({ grantOf, icon, log });
        temporaries.set(profileName, profile);
        return profile;
      },
    },
    menu: createMenu(windows, life.quit),
    prompts,
    screens,
    system: createSystemActions(platform, registration),
    vault: createVault(() => (givenKey ? { getPassword: () => givenKey, setPassword() {} } : systemKeyEntry(name))),
    network: createNetwork(env, platform, tool),
  };
}
