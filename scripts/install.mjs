// The locked packages, the project's own Node.js among them: whether they are there, and how they get there. Whatever
// breaks an installation off, the next start mends it. Like setup.mjs, this must be understood by an old Node.js.

import { spawn } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
  utimes,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const onWindows = process.platform === 'win32';
export const root = fileURLToPath(new URL('..', import.meta.url));
export const system = `${onWindows ? 'win' : process.platform}-${process.arch}`;
export const nodePackage = `node_modules/${system === 'darwin-arm64' ? 'node-bin' : 'node'}-${system}`;
export const ownNode = path.join(root, nodePackage, 'bin', onWindows ? 'node.exe' : 'node');

export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

/** npm writes it as the last step of an install. */
const RECORD = 'node_modules/.package-lock.json';
/** Holds the number of the process that is installing, which touches it all the while. */
const TURN = path.join(root, 'dist', 'installing');
const TOUCH_MS = 1000;
const SILENT_MS = 20_000;

export function packagesIn(lockFile) {
  try {
    return JSON.parse(readFileSync(path.join(root, lockFile), 'utf8')).packages;
  } catch {
    return undefined;
  }
}

export function isInstalled(locked) {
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

/** Answers the exit code. */
function run(command, args, options) {
  return new Promise((resolve) => {
    spawn(command, args, options).on('exit', resolve).on('error', resolve);
  });
}

function removePackages() {
  const folder = path.join(root, 'node_modules');
  return rm(folder, { recursive: true, force: true }).catch(({ message }) =>
    giveUp(`The packages have to be installed anew, and ${folder} can’t be removed: ${message}`),
  );
}

async function fetchPackages() {
  // A broken-off install leaves half-unpacked packages, which npm would trust. A whole one is only brought up to date:
  // the Node.js that runs this may be in it.
  const isWhole = packagesIn(RECORD) !== undefined;
  if (!isWhole) await removePackages();
  demandSpace(root, isWhole ? 0.5 : 1.5);
  demandSpace(path.dirname(process.env.npm_config_cache ?? path.join(os.homedir(), 'cache')), 0.5);
  console.log('Installing the packages that Ostrel needs…');
  rmSync(path.join(root, RECORD), { force: true });
  // Every package comes ready-built, so none needs to run a script. npm's warnings are about the old Node.js.
  const how = isWhole ? ['install', '--no-save'] : ['ci'];
  const args = [...how, '--include=dev', '--include=optional', '--ignore-scripts', '--loglevel=error'];
  const options = { cwd: root, stdio: 'inherit', env: { ...process.env, OSTREL_AI_KEY: undefined } };
  const { npm_execpath: npm, npm_node_execpath: npmsNode = process.execPath } = process.env;
  const status = await (npm?.endsWith('npm-cli.js')
    ? run(npmsNode, [npm, ...args], options)
    : run(`npm ${args.join(' ')}`, [], { ...options, shell: true }));
  if (status !== 0 || !existsSync(ownNode)) {
    giveUp('The packages couldn’t be installed (npm says why above; most often it can’t reach its registry).');
  }
}

/** A number alone says little: once the computer or its container has started anew, it may be any program's. */
function isHeld() {
  try {
    const isTouched = Date.now() - statSync(TURN).mtimeMs < SILENT_MS;
    return isTouched && process.kill(Number(readFileSync(TURN, 'utf8')), 0);
  } catch (error) {
    return error.code === 'EPERM' || error.code === 'ENOENT';
  }
}

/** Two installations at once would delete each other's packages, and report success. */
async function takeTurn() {
  mkdirSync(path.dirname(TURN), { recursive: true });
  for (let told = false; ; told = true) {
    try {
      return writeFileSync(TURN, String(process.pid), { flag: 'wx' });
    } catch (error) {
      if (error.code !== 'EEXIST') giveUp(`${TURN} can’t be written: ${error.message}`);
    }
    if (isHeld()) {
      if (!told) console.log('Another start is installing the packages. This one waits for it…');
      await sleep(1000);
    } else rmSync(TURN, { force: true });
  }
}

export async function install(locked) {
  demandLeaveToWrite();
  await demandBrowser();
  await takeTurn();
  const touching = setInterval(() => utimes(TURN, new Date(), new Date(), () => {}), TOUCH_MS);
  if (!isInstalled(locked)) await fetchPackages();
  clearInterval(touching);
  rmSync(TURN, { force: true });
}
