// Builds the desktop runtime, our own small layer over an installed Chromium, on its foundation (foundation.ts).
//
//   browser/   the browser's process, the DevTools line to it, its pages
//   pages/     one page: where it loads from, where it may go, its bridge to the program
//   windows/   the window around a page, and its menus
//   dialogs/   questions and choosers
//   system/    what the operating system does for us, without the browser
//   hotkeys/   keys and the pointer while another program is in front
//   helpers/   scripts that run as processes of their own
//   updates/   finding, checking and handing over to a newer release
//   in-page/   the code that runs inside pages

import os from 'node:os';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '../shared/errors.ts';
import { SCREEN_BROWSER_FOLDER } from './browser/browsers.ts';
import type { Desktop, FolderName } from './desktop.ts';
import { createPrompts } from './dialogs/prompts.ts';
import { offerWayOut } from './dialogs/stuck-page.ts';
import type { Foundation } from './foundation.ts';
import { createHelpers } from './helpers/helpers.ts';
import { createInput } from './hotkeys/input.ts';
import { createLife } from './lifecycle.ts';
import { createChannels } from './pages/bridge.ts';
import { preparePageScripts } from './pages/page-scripts.ts';
import { prepareWebRequests } from './pages/page-server.ts';
import { createSystemActions } from './system/actions.ts';
import { createNetwork } from './system/network.ts';
import { createRegistration, type FileType } from './system/registration.ts';
import { createScreens } from './system/screens.ts';
import { createTool } from './system/tool.ts';
import { createVault, systemKeyEntry } from './system/vault.ts';
import { screenAccess } from './system/x11-server.ts';
import { readRelease } from './updates/release.ts';
import { createUpdates } from './updates/updates.ts';
import { createMenu } from './windows/menu.ts';
import { type PulseTimes, watchPulse } from './windows/pulse.ts';
import { createWindows } from './windows/windows.ts';

export interface DesktopOptions {
  version: string;
  /** The command with which the system starts the program, for a link or at login. Default: this process's own. */
  command?: string[];
  /** The files that the system is to open with the program, registered along with its links. */
  fileTypes?: FileType[];
  exit?: (code: number) => void;
  pulse?: PulseTimes;
}

const ownCommand = () => [process.execPath, ...process.argv.slice(1, 2)];

export function createDesktop(foundation: Foundation, options: DesktopOptions): Desktop {
  const { name, env, log, folders, events, profiles, browsers, lock } = foundation;
  const { screens, claimLinks, ...ofTheSystem } = reachSystem(foundation, options);
  const workArea = () => screens.primary().workArea;

  const helpers = createHelpers(env);
  const channels = createChannels();
  const windows = createWindows({ name, browsers, channels, profiles, workArea, isReady: () => life.isReady, log });
  const life = createLife({
    events,
    windows,
    lock,
    command: options.command ?? ownCommand(),
    exit: options.exit ?? process.exit,
    log,
    async start() {
      const meanwhile = nextTurn().then(preparePageScripts).then(prepareWebRequests);
      const [browser] = await Promise.all([browsers.onScreen(), meanwhile]);
      windows.ownerPid = browser.pid;
      await screens.follow(browser.session);
      void browser.devToolsPort.then((port) => console.log(`DevTools port: ${port}`));
      return browser;
    },
    async stop() {
      helpers.killAll();
      ofTheSystem.hotkeys.releaseAll();
      await browsers.close();
      profiles.close();
    },
  });

  const prompts = createPrompts({ windows, standard: profiles.standard, folders, workArea, ready: life.ready, log });
  windows.on('onStage', (host, isDialog) => {
    if (!isDialog) watchPulse(host, offerWayOut(name, host, prompts), options.pulse);
  });

  const release = readRelease(env.OSTREL_RELEASE || path.join(foundation.appFolder, 'release.json'), log);
  const forUpdates = {
    version: options.version,
    folder: path.join(folders.userData, 'updates'),
    quitThen: life.quitThen,
  };

  return {
    ...ofTheSystem,
    ...(release && { updates: createUpdates({ ...forUpdates, release, fetch: ofTheSystem.network.fetch }) }),
    life: Object.assign(life, {
      name,
      version: options.version,
      packaged: env.OSTREL_DEV !== '1',
      folder: (which: FolderName) => namedFolders(foundation)[which],
      on: events.on,
      takeLock: foundation.takeLock,
      isHandedOver: lock.isHandedOver,
      releaseLock: lock.release,
      claimLinks,
      // The windows belong to the browser's process, whose id we cannot set.
      setWindowsAppId() {},
      videoDecoding: () => 'unknown',
    }),
    windows,
    messages: channels,
    schemes: profiles,
    profiles,
    menu: createMenu(windows, life.quit),
    prompts,
    screens,
    helpers,
  };
}

/** The parts that talk to the operating system. */
function reachSystem({ name, icon, env, folders, log }: Foundation, options: DesktopOptions) {
  const { platform } = process;
  const { command = ownCommand(), fileTypes = [] } = options;
  const tool = createTool({
    ...env,
    HOME: folders.home,
    XDG_CONFIG_HOME: folders.config,
    XDG_DATA_HOME: folders.share,
  });
  const registration = createRegistration(platform, { name, command, icon, fileTypes, folders, tool });
  const access = screenAccess(env, platform);
  const input = createInput(access, env);
  const givenKey = env.OSTREL_VAULT_KEY;

  return {
    screens: createScreens({ access, input, platform, tool }),
    hotkeys: input.hotkeys,
    system: createSystemActions(platform, registration, tool),
    vault: createVault(() =>
      givenKey ? { getPassword: async () => givenKey, setPassword: async () => {} } : systemKeyEntry(name),
    ),
    network: createNetwork(env, platform, tool),
    claimLinks(scheme: string) {
      try {
        return registration.claimLinks(scheme);
      } catch (error) {
        log(`links could not be claimed: ${errorMessage(error)}`);
        return false;
      }
    },
  };
}

function namedFolders({ folders, appFolder }: Foundation): Record<FolderName, string> {
  return {
    ...folders,
    temp: os.tmpdir(),
    app: appFolder,
    resources: appFolder,
    unpacked: appFolder,
    pageProfile: path.join(folders.userData, SCREEN_BROWSER_FOLDER, 'Default'),
  };
}
