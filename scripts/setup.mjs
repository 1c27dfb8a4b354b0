// Where `npm start`, `npm test` and the other commands begin, and the one file that an old Node.js must understand.
// It installs the locked packages, the project's own Node.js among them, and hands over to run.ts on that one.

import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import module from 'node:module';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const onWindows = process.platform === 'win32';
const root = fileURLToPath(new URL('..', import.meta.url));
const system = `${onWindows ? 'win' : process.platform}-${process.arch}`;
const nodePackage = `node_modules/${system === 'darwin-arm64' ? 'node-bin' : 'node'}-${system}`;
const ownNode = path.join(root, nodePackage, 'bin', onWindows ? 'node.exe' : 'node');

function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

function packagesIn(lockFile) {
  try {
    return JSON.parse(readFileSync(path.join(root, lockFile), 'utf8')).packages;
  } catch {
    return undefined;
  }
}

/** npm writes down what it has installed as the last step of an install, so a broken-off one does not count. */
function isInstalled(locked) {
  const installed = packagesIn('node_modules/.package-lock.json') ?? {};
  const isThere = ([place, { version, optional }]) =>
    place === '' || (installed[place] ? installed[place].version === version : optional);
  return existsSync(ownNode) && Object.entries(locked).every(isThere);
}

function install() {
  console.log('Installing the packages that Ostrel needs…');
  // `npm ci` begins by deleting node_modules, and with it the Node.js that may be running this.
  const how = existsSync(ownNode) ? ['install', '--no-save'] : ['ci'];
  // Every package comes ready-built, so none needs to run a script. npm's warnings are about the old Node.js.
  const args = [...how, '--include=dev', '--include=optional', '--ignore-scripts', '--loglevel=error'];
  const options = { cwd: root, stdio: 'inherit', env: { ...process.env, OSTREL_AI_KEY: undefined } };
  const { npm_execpath: npm, npm_node_execpath: npmsNode = process.execPath } = process.env;
  const { status } = npm?.endsWith('npm-cli.js')
    ? spawnSync(npmsNode, [npm, ...args], options)
    : spawnSync(`npm ${args.join(' ')}`, { ...options, shell: true });
  if (status !== 0 || !existsSync(ownNode)) {
    giveUp('The packages couldn’t be installed (npm says why above; most often it can’t reach its registry).');
  }
}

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
if (!wasInstalled) install();
if (process.env.npm_lifecycle_event) endWithShell();
// Once the packages are there, npm starts this file with the right Node.js by itself.
if (wasInstalled && realpathSync(process.execPath) === realpathSync(ownNode)) runHere();
else handOver();
