// Where `npm start`, `npm test` and the other commands begin, and the one file that an old Node.js must understand.
// It installs the locked packages, the project's own Node.js among them, and hands over to run.ts on that one.

import { spawn, spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, realpathSync, rmSync, statfsSync } from 'node:fs';
import module from 'node:module';
import os from 'node:os';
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

/** npm writes it as the last step of an install. */
const RECORD = 'node_modules/.package-lock.json';
function packagesIn(lockFile) {
  try {
    return JSON.parse(readFileSync(path.join(root, lockFile), 'utf8')).packages;
  } catch {
    return undefined;
  }
}

function isInstalled(locked) {
  const installed = packagesIn(RECORD) ?? {};
  const isThere = ([place, { version, optional }]) =>
    place === '' || (installed[place] ? installed[place].version === version : optional);
  return existsSync(ownNode) && Object.entries(locked).every(isThere);
}

/** Where space runs out, npm leaves files short and reports success. */
function demandSpace(folder, gigabytes) {
  if (!existsSync(folder)) return;
  const { blocks, bavail, bsize } = statfsSync(folder);
  const free = (bavail * bsize) / 1e9;
  // Some file systems don't count their blocks.
  if (blocks === 0 || free >= gigabytes) return;
  giveUp(
    `Installing takes about ${gigabytes} GB, and ${folder} has ${free.toFixed(1)} GB left. Make room, then try again.`,
  );
}

function demandLeaveToWrite() {
  try {
    accessSync(root, constants.W_OK);
  } catch {
    giveUp(`The packages have to be installed, and ${root} can’t be written.`);
  }
}

/** Whoever lacks a browser hears of it before the download. An older Node.js can't read the file, and comes to it later. */
async function demandBrowser() {
  if (!process.features.typescript || !['start', 'test', 'bench'].includes(process.argv[2])) return;
  const { ensureSystemPackages } = await import('./system-packages.ts');
  await ensureSystemPackages([]).catch((error) => giveUp(error.message));
}

function install() {
  demandLeaveToWrite();
  // A broken-off install leaves half-unpacked packages, which npm would trust. A whole one is only brought up to date:
  // the Node.js that runs this may be in it.
  const isWhole = packagesIn(RECORD) !== undefined;
  if (!isWhole) rmSync(path.join(root, 'node_modules'), { recursive: true, force: true });
  demandSpace(root, isWhole ? 0.5 : 1.5);
  demandSpace(path.dirname(process.env.npm_config_cache ?? path.join(os.homedir(), 'cache')), 0.5);
  console.log('Installing the packages that Ostrel needs…');
  rmSync(path.join(root, RECORD), { force: true });
  // Every package comes ready-built, so none needs to run a script. npm's warnings are about the old Node.js.
  const how = isWhole ? ['install', '--no-save'] : ['ci'];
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
if (!wasInstalled) {
  await demandBrowser();
  install();
}
if (process.env.npm_lifecycle_event) endWithShell();
// Once the packages are there, npm starts this file with the right Node.js by itself.
if (wasInstalled && realpathSync(process.execPath) === realpathSync(ownNode)) runHere();
else handOver();
