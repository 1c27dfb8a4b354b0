/*
 * Runs the real setup.mjs and install.mjs as a child process in a temporary clone, where small
 * fakes stand for npm, the system packages and run.ts. The fakes print a line or fail on request,
 * and `start` boils a run down to its exit code and those lines. Tests call `start` repeatedly on
 * one clone, so each call builds on what the last one left on disk. The final test needs no clone
 * and compares the project's real manifest and lock.
 */
import { execFile } from 'node:child_process';
import { readFileSync, utimesSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import manifest from '../package.json' with { type: 'json' };
import lock from '../package-lock.json' with { type: 'json' };
import { putFiles, tempFolder } from '../test/support/temp-folder.ts';

const NODE_PACKAGE = `node_modules/node-linux-${process.arch}`;

/** Installs what the lock names, except what is for another system; or fails, as npm does without a network. */
const NPM = `
  const fs = require('node:fs');
  console.log('npm', process.argv[2]);
  if (process.env.OFFLINE) process.exit(1);
  const { packages } = JSON.parse(fs.readFileSync('package-lock.json'));
  delete packages['node_modules/for-another-system'];
  if (fs.mkdirSync('${NODE_PACKAGE}/bin', { recursive: true })) fs.symlinkSync(process.execPath, '${NODE_PACKAGE}/bin/node');
  fs.writeFileSync('node_modules/.package-lock.json', JSON.stringify({ packages }));`;

/**
 * The fake npm leaves out the optional package for another system, so its absence must not count
 * as a missing installation. Another `version` makes the lock differ from what is installed.
 */
const lockWith = (version: string) => ({
  'package-lock.json': JSON.stringify({
    packages: {
      '': {},
      [NODE_PACKAGE]: { version: '24.0.0', optional: true },
      'node_modules/for-another-system': { version: '1.0.0', optional: true },
      'node_modules/library': { version },
    },
  }),
});

function newClone() {
  const clone = tempFolder({
    ...lockWith('1.0.0'),
    'npm-cli.js': NPM,
    'scripts/setup.mjs': readFileSync(path.join(import.meta.dirname, 'setup.mjs')),
    'scripts/install.mjs': readFileSync(path.join(import.meta.dirname, 'install.mjs')),
    'scripts/system-packages.ts': `
      export async function ensureSystemPackages() {
        if (process.env.NO_BROWSER) throw new Error('This needs a browser');
      }`,
    'scripts/run.ts': `console.log('run', process.argv.slice(2).join('|')); process.exitCode = 7;`,
  });
  /** Answers the exit code and what was done. */
  function start(more = {}) {
    // This replaces the whole environment, so `npm_lifecycle_event` is unset and `endWithShell`
    // stays out of these runs.
    const env = { npm_execpath: path.join(clone, 'npm-cli.js'), ...more };
    const args = [path.join(clone, 'scripts/setup.mjs'), 'start', 'a file.ostrel'];
    return new Promise((resolve) => {
      execFile(process.execPath, args, { env }, (error, stdout, stderr) => {
        const steps = /^(npm .*|run .*|The packages couldn’t be installed|This needs a browser)/gm;
        // Output is joined by stream, not by time: lines from stderr come last. The fake run.ts
        // ends with 7, which shows that its exit code gets through.
        resolve([error?.code, ...((stdout + stderr).match(steps) ?? [])]);
      });
    });
  }
  return { clone, start };
}

const RAN = 'run start|a file.ostrel';

test.runIf(process.platform === 'linux')('packages are installed when missing or changed, and only then', async () => {
  const { clone, start } = newClone();
  // No `npm ci` in the answer: the system packages are seen to before npm is called.
  expect(await start({ NO_BROWSER: '1' })).toEqual([1, 'This needs a browser']);
  expect(await start({ OFFLINE: '1' })).toEqual([1, 'npm ci', 'The packages couldn’t be installed']);
  expect(await start()).toEqual([7, 'npm ci', RAN]);
  // The installed Node.js is a link to the one running the tests, so both real paths agree and
  // setup.mjs goes on in its own process instead of handing over.
  expect(await start()).toEqual([7, RAN]);
  putFiles(clone, lockWith('1.0.1'));
  expect(await start()).toEqual([7, 'npm install', RAN]);
});

test.runIf(process.platform === 'linux')('what a broken-off installation leaves behind is not built upon', async () => {
  const { clone, start } = newClone();
  const halfUnpacked = { [`${NODE_PACKAGE}/bin/node`]: 'half a Node.js', 'node_modules/library/index.js': '' };
  putFiles(clone, { ...halfUnpacked, 'dist/installing': '999999999' });
  // The fake npm links a Node.js only if it had to create the `bin` folder, so reaching run.ts
  // also proves that the half-unpacked one was removed first.
  expect(await start()).toEqual([7, 'npm ci', RAN]);
  // By now the number of whoever was installing is another program's.
  putFiles(clone, { ...lockWith('1.0.1'), 'dist/installing': `${process.pid}` });
  // The process with this number is alive, so only the file's age can tell that the mark is stale.
  utimesSync(path.join(clone, 'dist/installing'), 0, 0);
  expect(await start({ OFFLINE: '1' })).toEqual([1, 'npm install', 'The packages couldn’t be installed']);
  const twoAtOnce = await Promise.all([start(), start()]);
  // Sorting makes the result independent of who wins. A single `npm ci` for two starts means that
  // one waited for the other's installation.
  expect(twoAtOnce.flat().sort()).toEqual([7, 7, 'npm ci', RAN, RAN]);
});

test('the lock holds every package that package.json names, or a fresh clone cannot be installed', () => {
  // npm drops an optional package that it cannot find without a word, and then refuses its own lock.
  const named = { ...manifest.dependencies, ...manifest.devDependencies, ...manifest.optionalDependencies };
  expect(Object.keys(named).filter((name) => !(`node_modules/${name}` in lock.packages))).toEqual([]);
});
