// Running other programs from the scripts: the project's own files, its packages' tools, the system's commands.

import { type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { systemClock } from '../src/shared/clock.ts';
import { codedError } from '../src/shared/errors.ts';
import { fieldsOf, parseJson, textOr } from '../src/shared/plain.ts';

export const ROOT = path.dirname(import.meta.dirname);
const PASS_ON_AFTER_MS = 2000;

/** Where the person stood when they typed the command; npm itself moves to the project's root. */
export const callersFolder = (): string => process.env.INIT_CWD ?? process.cwd();

export function isOnPath(command: string): boolean {
  return (process.env.PATH ?? '').split(path.delimiter).some((folder) => existsSync(path.join(folder, command)));
}

export interface RunOptions extends SpawnOptions {
  /** Gets what the program complains of, in place of the terminal. */
  onComplaint?(text: string): void;
}

/** Answers the exit code. Whoever is asked to end meanwhile waits for the program, which may have work to save. */
export async function runProgram(file: string, args: string[], options: RunOptions = {}): Promise<number> {
  const { onComplaint, ...spawnOptions } = options;
  const child = spawn(file, args, { cwd: ROOT, stdio: 'inherit', ...spawnOptions });
  child.stderr?.setEncoding('utf8').on('data', (text) => onComplaint?.(text));
  // A second signal tells Ostrel to end without saving. So Ctrl+C, which the child hears from the terminal, is not
  // passed on; and SIGTERM, which it may have been sent too, only after it has had time to end by itself.
  const wait = () => {};
  let cancelPassingOn = () => {};
  function passOn(): void {
    cancelPassingOn();
    cancelPassingOn = systemClock.after(PASS_ON_AFTER_MS, () => child.kill('SIGTERM'));
  }
  process.on('SIGINT', wait).on('SIGTERM', passOn);
  try {
    const [code] = await once(child, onComplaint ? 'close' : 'exit');
    return code ?? 1;
  } finally {
    process.off('SIGINT', wait).off('SIGTERM', passOn);
  }
}

/**
 * For a step that others follow. Whoever presses Ctrl+C during it wants none of them, also where the program itself
 * takes no notice or reports success.
 */
export async function runStep(step: () => Promise<number>): Promise<number> {
  let wasInterrupted = false;
  const note = () => {
    // apt-get first finishes what it is unpacking.
    if (!wasInterrupted) console.log('Stopping…');
    wasInterrupted = true;
  };
  process.on('SIGINT', note).on('SIGTERM', note);
  try {
    const code = await step();
    if (wasInterrupted) throw codedError('ECANCELED', 'The set-up was broken off. The next start goes on with it.');
    return code;
  } finally {
    process.off('SIGINT', note).off('SIGTERM', note);
  }
}

export function runScript(script: string, args: string[], options?: SpawnOptions): Promise<number> {
  return runProgram(process.execPath, [path.join(ROOT, script), ...args], options);
}

/** By its file and not by its name, so that it runs on this Node.js and needs no shell on Windows. */
export function runTool(packageName: string, command: string, args: string[], options?: SpawnOptions): Promise<number> {
  const folder = path.join('node_modules', packageName);
  const { bin } = fieldsOf(parseJson(readFileSync(path.join(ROOT, folder, 'package.json'), 'utf8')));
  return runScript(path.join(folder, textOr(fieldsOf(bin)[command])), args, options);
}
