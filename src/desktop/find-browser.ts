// Finds an installed Chromium, Chrome or Edge. It imports nothing but Node, so that the set-up can use it.

import { accessSync, constants, statSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export interface BrowserSearch {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  isProgram?: (file: string) => boolean;
}

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge'];
const LINUX_PLACES = ['/usr/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'];
const MAC_NAMES = ['Chromium', 'Google Chrome', 'Microsoft Edge'];
const WINDOWS_PLACES = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The browser's path, or null. A browser named by OSTREL_BROWSER is the only one considered. */
export function findBrowser(search: BrowserSearch = {}): string | null {
  const { env = process.env, platform = process.platform, isProgram = isExecutableFile } = search;
  const candidates = env.OSTREL_BROWSER ? [env.OSTREL_BROWSER] : usualPlaces(env, platform);
  return candidates.find((file) => isProgram(file)) ?? null;
}

function usualPlaces(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'win32') {
    const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].flatMap((root) => root || []);
    return WINDOWS_PLACES.flatMap((place) => roots.map((root) => path.win32.join(root, place)));
  }
  // A relative entry of PATH would run whatever lies in the working folder.
  const folders = (env.PATH ?? '').split(':').filter((folder) => folder.startsWith('/'));
  const onPath = COMMANDS.flatMap((command) => folders.map((folder) => `${folder}/${command}`));
  if (platform !== 'darwin') return [...onPath, ...LINUX_PLACES];
  const roots = ['/Applications', `${env.HOME ?? os.homedir()}/Applications`];
  return [...MAC_NAMES.flatMap((name) => roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`)), ...onPath];
}

function isExecutableFile(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
