// The program as a process among processes: second starts, signals, kills. It reads /proc, so it needs Linux.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, readlinkSync, symlinkSync } from 'node:fs';
import { request } from 'node:http';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { tempFolder } from '../support/temp-folder.ts';
import { testEnvironment } from './rig.ts';

/**
 * A process can end between being listed and being read, and other users' entries refuse the read.
 * Either error becomes the fallback, so one lost process doesn't fail the whole scan.
 */
function orElse<T>(fallback: T, read: () => T): T {
  try {
    return read();
  } catch {
    return fallback;
  }
}

/** The browser's processes for this home folder, the main one first. */
function browserOf(home: string): { pid: number; command: string }[] {
  // Names in /proc that are no process, such as `meminfo`, get NaN as pid and an empty command,
  // which the filter drops. The slash after the home folder keeps out a folder whose name only
  // begins the same. Child processes carry `--type=`, so they count 1 in the sort and the main
  // process, with 0, comes first.
  return readdirSync('/proc')
    .map((pid) => ({ pid: Number(pid), command: orElse('', () => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) }))
    .filter(({ command }) => command.includes(`--user-data-dir=${home}/`))
    .sort((a, b) => Number(a.command.includes('--type=')) - Number(b.command.includes('--type=')));
}

/**
 * Matches two views of the same socket: the links `socket:[inode]` among the open files of the
 * processes, and the inode column of the kernel's tables.
 */
function listeningAddresses(pids: number[]): string[] {
  const files = pids.flatMap((pid) =>
    orElse([], () => readdirSync(`/proc/${pid}/fd`)).map((fd) =>
      orElse('', () => readlinkSync(`/proc/${pid}/fd/${fd}`)),
    ),
  );
  // In a trimmed row, column 1 is the local address, 3 the state and 9 the inode. State 0A means
  // listening. The heading row drops out because its column 3 isn't a state.
  return ['tcp', 'tcp6']
    .flatMap((table) => orElse('', () => readFileSync(`/proc/net/${table}`, 'utf8')).split('\n'))
    .map((row) => row.trim().split(/\s+/))
    .filter((row) => row[3] === '0A' && files.includes(`socket:[${row[9]}]`))
    .map((row) => row[1] ?? '');
}

/**
 * Runs program.ts as a child and collects its output as parsed rows. Each line on stdout has to be
 * JSON, or the parse throws.
 */
function start(home: string, { args = [] as string[], cwd = home, env = {} } = {}) {
  const script = path.join(import.meta.dirname, 'program.ts');
  const child = spawn(process.execPath, [script, ...args], { cwd, env: testEnvironment(home, env) });
  const said: unknown[][] = [];
  let complaints = '';
  createInterface(child.stdout).on('line', (line) => said.push(JSON.parse(line)));
  child.stderr.on('data', (text) => (complaints += text));
  // `close` waits for the output streams to end, which `exit` doesn't. The code is null if a
  // signal ended the child.
  const exitCode = once(child, 'close').then(([code]) => code);
  onTestFinished(async () => {
    child.kill('SIGKILL');
    await vi.waitUntil(() => browserOf(home).length === 0);
  });
  // Searches all rows so far, so an event that came before the call is found too. It resolves to
  // the whole row, such as `['start', 1]`.
  const until = (word: string) => vi.waitUntil(() => said.find(([first]) => first === word));
  return { child, said, until, exitCode, complaints: () => complaints };
}

describe.runIf(process.platform === 'linux')('the program’s process', () => {
  test('a second start hands over its arguments and folder, once, and ends; page storage outlives a quit', async () => {
    const home = tempFolder({ 'elsewhere/plan.ostrel': '' });
    const first = start(home);
    await first.until('start');
    const cwd = path.join(home, 'elsewhere');
    const second = start(home, { args: ['plan.ostrel', 'two words'], cwd });
    // The exit is awaited first in the array, so `said` is read when the second program has ended.
    expect([await second.exitCode, second.said]).toEqual([0, [['refused']]]);
    await first.until('secondStart');

    first.child.kill('SIGTERM');
    expect(await first.exitCode).toBe(0);
    // The exact list also shows that the hand-over came once, though program.ts may try for the
    // lock three times.
    expect(first.said).toEqual([['start', 1], ['secondStart', ['plan.ostrel', 'two words'], cwd], ['quitting']]);
    expect([first.complaints(), browserOf(home)]).toEqual(['', []]);
    // The count lives in the page's localStorage: the first run stored 1, so this one can only say
    // 2 if that outlived the quit.
    expect(await start(home).until('start')).toEqual(['start', 2]);
  });

  test('a killed program leaves neither a browser nor its lock behind, even for a start right after', async () => {
    const home = tempFolder();
    const first = start(home);
    await first.until('start');
    // Noted before the kill, because the next start has a browser for the same home folder and
    // only these pids tell the two apart.
    const old = browserOf(home).map(({ pid }) => pid);
    expect(old.length).toBeGreaterThan(1);
    first.child.kill('SIGKILL');
    await start(home).until('start');
    await expect.poll(() => browserOf(home).filter(({ pid }) => old.includes(pid))).toEqual([]);
  });

  test('an old browser lock stops no start; a killed browser is reported, and the program ends in order', async () => {
    const home = tempFolder({ '.config/Ostrel/browser/First Run': '' });
    // What a crash under the computer's former name has left.
    symlinkSync('former-name-4242', path.join(home, '.config/Ostrel/browser/SingletonLock'));
    const program = start(home, { args: ['--unsaved'] });
    await program.until('start');
    // NaN makes `process.kill` throw when no browser was found, whereas 0 would signal the test's
    // own process group.
    process.kill(browserOf(home)[0]?.pid ?? Number.NaN, 'SIGKILL');
    expect(await program.exitCode).toBe(1);
    // The window opened with `--unsaved` stops each close it is asked about, yet no `stopped`
    // appears here: the end doesn't wait for its consent.
    expect(program.said.slice(1)).toEqual([['browserGone', 'signal SIGKILL'], ['quitting']]);
  });

  test('its only port wants a secret; a window can stop one signal, but not a second', async () => {
    const home = tempFolder();
    const program = start(home, { args: ['--unsaved'] });
    await program.until('start');
    const browser = browserOf(home);
    const addresses = listeningAddresses([program.child.pid ?? 0, ...browser.map(({ pid }) => pid)]);
    expect(addresses).toEqual([expect.stringMatching(/^0100007F:/)]);
    // The port is the four hex digits at the end: `0100007F:1F90` would give 8080.
    const port = Number.parseInt(addresses.join().slice(-4), 16);
    for (const headers of [{}, { 'proxy-authorization': `Basic ${btoa(`page:${'0'.repeat(48)}`)}` }]) {
      const asked = request({ host: '127.0.0.1', port, path: 'http://app.site.localhost/index.html', headers });
      const [response] = await once(asked.end(), 'response');
      expect(response.resume().statusCode).toBe(407);
    }
    // Chromium won't run its sandbox as root, so the flag is expected there and nowhere else.
    expect(browser[0]?.command.includes('--no-sandbox')).toBe(process.getuid?.() === 0);

    program.child.kill('SIGINT');
    // The second signal must not go out before the window has refused the first, or the two would
    // not be told apart.
    await program.until('stopped');
    program.child.kill('SIGINT');
    expect([await program.exitCode, program.said.at(-1)]).toEqual([0, ['quitting']]);
  });

  test.each([
    ['/nowhere/chromium', 'OSTREL_BROWSER names /nowhere/chromium, which is no program'],
    ['/bin/false', 'did not start (exit code 1)'],
  ])('with %s for a browser it says so and ends', async (browser, sentence) => {
    const program = start(tempFolder(), { env: { OSTREL_BROWSER: browser } });
    expect(await program.exitCode).toBe(1);
    expect(program.complaints()).toContain(sentence);
  });
});
