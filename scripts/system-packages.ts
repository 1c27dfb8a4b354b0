// What Ostrel needs of the system: a browser and, without a screen or for the tests, a virtual one.
// On Debian with root rights it is installed; everywhere else one sentence says what to do.

import { existsSync, readFileSync } from 'node:fs';
import { findBrowser } from '../src/desktop/find-browser.ts';
import { codedError } from '../src/shared/errors.ts';
import { isOnPath, runProgram } from './programs.ts';

const BROWSER_PACKAGES = ['chromium', 'chromium-sandbox', 'fonts-liberation', 'xdg-utils'];
const PACKAGE_OF = Object.freeze({ Xvfb: 'xvfb', openbox: 'openbox', xdotool: 'xdotool', xprop: 'x11-utils' });

export type X11Command = keyof typeof PACKAGE_OF;

export interface System {
  isDebian: boolean;
  isRoot: boolean;
  hasBrowser(): boolean;
  hasCommand(command: string): boolean;
  aptGet(args: string[]): Promise<unknown>;
  print(line: string): void;
}

const thisSystem = (): System => ({
  isDebian: existsSync('/etc/os-release') && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8')),
  isRoot: process.getuid?.() === 0,
  // A browser that the person has named is not ours to install; the program says so when it doesn't start.
  hasBrowser: () => Boolean(process.env.OSTREL_BROWSER || findBrowser()),
  hasCommand: isOnPath,
  aptGet: (args) =>
    runProgram('apt-get', ['-qq', ...args], {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    }),
  print: console.log,
});

export async function ensureSystemPackages(commands: X11Command[], system = thisSystem()): Promise<void> {
  const missingCommands = () => commands.filter((command) => !system.hasCommand(command));
  const missingPackages = () => [
    ...(system.hasBrowser() ? [] : BROWSER_PACKAGES),
    ...missingCommands().map((command) => PACKAGE_OF[command]),
  ];

  if (system.isDebian && system.isRoot && missingPackages().length > 0) {
    system.print(`Installing ${missingPackages().join(', ')}…`);
    await system.aptGet(['update']);
    await system.aptGet(['install', '--yes', '--no-install-recommends', ...missingPackages()]);
  }
  if (missingPackages().length === 0) return;

  const what = [...(system.hasBrowser() ? [] : ['a browser (Chromium, Chrome or Edge)']), ...missingCommands()];
  const how = system.isDebian
    ? `run \`sudo apt-get install ${missingPackages().join(' ')}\``
    : 'install what is missing';
  throw codedError('ESETUP', `This needs ${new Intl.ListFormat('en').format(what)}: ${how}, then try again.`);
}
