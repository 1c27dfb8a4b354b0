// Appends one line to a log file that may lie in a folder other users can write: never through a link,
// a hard link or a pipe, owner-only, and rotated before it grows large.

import fs, { constants, type Stats } from 'node:fs';
import path from 'node:path';
import { lstatOrNull } from './path-confine.ts';

export const MAX_BYTES = 4 * 2 ** 20;
export const KEEP = 2;
export const MAX_LINE = 16_384;
const OWNER_ONLY = 0o600;

export interface LogLimits {
  max?: number;
  keep?: number;
  maxLine?: number;
  platform?: NodeJS.Platform;
}

const isPlainFile = (found: Stats) => found.isFile() && found.nlink === 1;

/** Opens the very file that was `seen` (or creates one where nothing was), uses it and closes it. */
function withLogFile(
  file: string,
  seen: Stats | null,
  access: number,
  platform: NodeJS.Platform,
  use: (descriptor: number) => void,
): void {
  const creation = seen ? 0 : constants.O_CREAT | constants.O_EXCL;
  const caution = (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  const descriptor = fs.openSync(file, access | creation | caution, OWNER_ONLY);
  try {
    const opened = fs.fstatSync(descriptor);
    const now = platform === 'win32' ? fs.lstatSync(file) : opened;
    const swapped = seen !== null && (now.dev !== seen.dev || now.ino !== seen.ino);
    if (swapped || !isPlainFile(opened)) throw new Error('not the log file');
    if (platform !== 'win32' && (opened.mode & 0o777) !== OWNER_ONLY) fs.fchmodSync(descriptor, OWNER_ONLY);
    use(descriptor);
  } finally {
    fs.closeSync(descriptor);
  }
}

function lastLines(descriptor: number, size: number, max: number): Buffer {
  const tail = Buffer.alloc(max);
  fs.readSync(descriptor, tail, 0, max, size - max);
  return tail.subarray(tail.subarray(0, -1).indexOf('\n') + 1);
}

/** A refused or failed rotation costs the live file's contents, never an unbounded file. */
function rotate(file: string, seen: Stats, max: number, keep: number, platform: NodeJS.Platform): void {
  const older = (age: number) => `${file}.${age}`;
  withLogFile(file, seen, constants.O_RDWR, platform, (descriptor) => {
    try {
      const olderFiles = Array.from({ length: keep }, (_, index) => lstatOrNull(older(index + 1)));
      if (olderFiles.some((found) => found && !isPlainFile(found))) throw new Error('not an older log');
      for (let age = keep - 1; age >= 1; age--) if (olderFiles[age - 1]) fs.renameSync(older(age), older(age + 1));
      if (seen.size <= 2 * max) return fs.renameSync(file, older(1));
      fs.writeFileSync(older(1), lastLines(descriptor, seen.size, max), { flag: 'wx', mode: OWNER_ONLY });
    } catch {
      // Emptied below.
    }
    fs.ftruncateSync(descriptor, 0);
  });
}

/** `line` comes with its newline. Never throws; false when the line was dropped. */
export function appendLine(file: string, line: string, limits: LogLimits = {}): boolean {
  const { max = MAX_BYTES, keep = KEEP, maxLine = MAX_LINE, platform = process.platform } = limits;
  const text = line.length > maxLine ? `${line.slice(0, maxLine)}… (${line.length} characters)\n` : line;
  try {
    let seen = lstatOrNull(file);
    if (!seen) fs.mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    else if (!isPlainFile(seen)) return false;
    else if (seen.size > 0 && seen.size + Buffer.byteLength(text) > max) {
      rotate(file, seen, max, keep, platform);
      seen = lstatOrNull(file);
    }
    withLogFile(file, seen, constants.O_WRONLY | constants.O_APPEND, platform, (descriptor) => {
      fs.writeSync(descriptor, text);
    });
    return true;
  } catch {
    return false;
  }
}
