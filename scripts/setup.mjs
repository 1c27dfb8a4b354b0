// Where `npm start`, `npm test` and the other commands begin. It sees to the locked packages, the project's own Node.js
// among them, and hands over to run.ts on that one. An old Node.js must understand this file and install.mjs.

import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import module from 'node:module';
import path from 'node:path';
import { giveUp, install, isInstalled, nodePackage, ownNode, packagesIn, root, system } from './install.mjs';

function runHere() {
  // The program's own cache (src/main/boot.mjs says why).
  module.enableCompileCache(path.join(root, 'node_modules', '.cache', 'compiled'));
  import('./run.ts');
}

function handOver() {
  const child = spawn(ownNode, [path.join(root, 'scripts', 'run.ts'), ...process.argv.slice(2)], { stdio: 'inherit' });
  // Ctrl+C reaches the child from the terminal.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => child.kill('SIGTERM'));
  child.on('error', () => giveUp(`${ownNode} doesn’t run on this computer; on Linux it needs glibc 2.28 or newer.`));
  child.on('exit', (code) => process.exit(code ?? 1));
}

/** npm passes SIGTERM on to the shell between us, and some shells just die of it. */
function endWithShell() {
  const shell = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === shell) return;
    clearInterval(watch);
    process.kill(process.pid, 'SIGTERM');
  }, 500).unref();
  // Ctrl+C may end the shell as well, but then everybody has heard it already.
  process.once('SIGINT', () => clearInterval(watch));
}

if (Number.parseInt(process.versions.node, 10) < 20) {
  giveUp(`Ostrel needs Node.js 20 or newer to set itself up, and this is ${process.versions.node}.`);
}
const locked = packagesIn('package-lock.json');
if (!locked) giveUp('package-lock.json can’t be read: restore it with `git restore package-lock.json`.');
if (!locked[nodePackage]) giveUp(`Ostrel brings no Node.js for this system (${system}).`);

const wasInstalled = isInstalled(locked);
if (!wasInstalled) await install(locked);
if (process.env.npm_lifecycle_event) endWithShell();
// Once the packages are there, npm starts this file with the right Node.js by itself.
if (wasInstalled && realpathSync(process.execPath) === realpathSync(ownNode)) runHere();
else handOver();
