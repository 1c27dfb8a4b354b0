// What Ostrel needs of the system: a browser and, without a screen or for the tests, a virtual one.
// On Debian with root rights it is installed; everywhere else one sentence says what to do.

import { existsSync, readFileSync } from 'node:fs';
import { findBrowser } from '../src/desktop/find-browser.ts';
import { systemClock } from '../src/shared/clock.ts';
import { codedError } from '../src/shared/errors.ts';
import { isOnPath, runProgram, runStep } from './programs.ts';

const BROWSER_PACKAGES = ['chromium', 'chromium-sandbox', 'fonts-liberation', 'xdg-utils'];
const PACKAGE_OF = Object.freeze({ Xvfb: 'xvfb', openbox: 'openbox', xdotool: 'xdotool', xprop: 'x11-utils' });

/** A new computer updates itself in its first minutes, and nothing else can be installed meanwhile. */
const PATIENCE = Object.freeze({ tries: 120, pauseMs: 5000 });

export type X11Command = keyof typeof PACKAGE_OF;

export interface System {
  isDebian: boolean;
  isRoot: boolean;
  hasBrowser(): boolean;
  hasCommand(command: string): boolean;
  /** Answers what the program complained of. */
  run(command: string, args: string[]): Promise<string>;
  print(line: string): void;
  sleep(ms: number): Promise<void>;
}

async function runQuietly(command: string, args: string[]): Promise<string> {
  let complaint = '';
  await runStep(() =>
    runProgram(command, args, {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C.UTF-8' },
      stdio: ['ignore', 'ignore', 'pipe'],
      onComplaint: (text) => {
        complaint += text;
      },
    }),
  );
  return complaint;
}

const thisSystem = (): System => ({
  isDebian: existsSync('/etc/os-release') && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8')),
  isRoot: process.getuid?.() === 0,
  // A browser that the person has named is not ours to install; the program says so when it doesn't start.
  hasBrowser: () => Boolean(process.env.OSTREL_BROWSER || findBrowser()),
  hasCommand: isOnPath,
  run: runQuietly,
  print: console.log,
  sleep: systemClock.sleep,
});

function aptGetOf({ run, print, sleep }: System) {
  let toldToWait = false;
  let isMended = false;

  return async (...args: string[]): Promise<void> => {
    let complaint = '';
    for (let tries = 0; tries < PATIENCE.tries; tries++) {
      complaint = await run('apt-get', ['-qq', ...args]);
      if (complaint.includes('Could not get lock')) {
        if (!toldToWait) print('Another program is installing software. Ostrel waits for it, for up to ten minutes…');
        toldToWait = true;
        await sleep(PATIENCE.pauseMs);
      } else if (!isMended && complaint.includes('dpkg --configure -a')) {
        // An installation was broken off, perhaps this one.
        isMended = true;
        await run('dpkg', ['--configure', '-a']);
      } else break;
    }
    if (complaint) print(complaint.trim());
  };
}

export async function ensureSystemPackages(commands: X11Command[], system = thisSystem()): Promise<void> {
  const missingCommands = () => commands.filter((command) => !system.hasCommand(command));
  const missingPackages = () => [
    ...(system.hasBrowser() ? [] : BROWSER_PACKAGES),
    ...missingCommands().map((command) => PACKAGE_OF[command]),
  ];

  if (system.isDebian && system.isRoot && missingPackages().length > 0) {
    system.print(`Installing ${missingPackages().join(', ')}…`);
    const aptGet = aptGetOf(system);
    await aptGet('update');
    await aptGet('install', '--yes', '--no-install-recommends', ...missingPackages());
  }
  if (missingPackages().length === 0) return;

  const what = [...(system.hasBrowser() ? [] : ['a browser (Chromium, Chrome or Edge)']), ...missingCommands()];
  const how = system.isDebian
    ? `run \`sudo apt-get install ${missingPackages().join(' ')}\``
    : 'install what is missing';
  throw codedError('ESETUP', `This needs ${new Intl.ListFormat('en').format(what)}: ${how}, then try again.`);
}
