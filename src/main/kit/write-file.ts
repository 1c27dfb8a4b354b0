// The one way to write a file that somebody could miss: temporary name, flush, rename.
// Whatever is killed or held, the target holds the old bytes or the new ones, never a third thing.

import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { codedError, errorCode } from '../../shared/errors.ts';
import { type BusyOptions, isWritableTarget, retryBusy } from './busy-retry.ts';
import { diskFiles, type Files, pathExists } from './files.ts';

/** The bytes, or a function that writes them piece by piece; it may be called again after a busy failure. */
export type Content = string | Uint8Array | ((file: FileHandle) => Promise<void>);

export interface WriteOptions extends Omit<BusyOptions, 'target'> {
  /** By default that of the file which is replaced. */
  mode?: number;
  /** Where the bytes wait; must be on the target's device. By default beside the target. */
  temporary?: string;
  /** Fail with "EEXIST" instead of replacing a file. */
  createOnly?: boolean;
  /** Runs before every try to put the finished temporary in place; throw to give up and leave the target alone. */
  beforeRename?: (temporary: string) => void | Promise<void>;
  files?: Files;
}

const OWNER_ACCESS = 0o600;
const WRITE_BITS = 0o222;
const LONGEST_NAME_BYTES = 255;

/** The name of a file with more behind it. When that would be too long for the system, only its type is left of it. */
export function nameWith(file: string, ending: string): string {
  const whole = path.basename(file) + ending;
  return Buffer.byteLength(whole) <= LONGEST_NAME_BYTES ? whole : `long-name${path.extname(file)}${ending}`;
}

/** A name that the sweep of crash left-overs recognises. */
export const temporaryBeside = (target: string): string =>
  path.join(path.dirname(target), nameWith(target, `.tmp.${process.pid}.${randomBytes(4).toString('hex')}`));

/** Outside Windows a rename asks only the folder, so it would replace what somebody has protected. */
export const isReadOnlyFile = ({ mode }: { mode: number }): boolean => (mode & WRITE_BITS) === 0;

/** Never creates the target's folder: a folder that was renamed or deleted meanwhile must not come back. */
export async function writeFileSafely(target: string, content: Content, options: WriteOptions = {}): Promise<void> {
  const { files = diskFiles, temporary = temporaryBeside(target), isWritable = isWritableTarget } = options;
  let written = false;

  async function attempt(): Promise<void> {
    if (!written) await writeFlushed(temporary, content, await accessFor(target, options), files);
    written = true;
    await options.beforeRename?.(temporary);
    await (options.createOnly ? placeNew(temporary, target, files) : files.rename(temporary, target));
  }

  try {
    // A rename needs the folder, too: a writable file in a read-only folder cannot be replaced.
    const mayReplace = (file: string) => isWritable(file) && isWritable(path.dirname(file));
    await retryBusy(attempt, { ...options, target, isWritable: mayReplace });
  } catch (error) {
    await files.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** Who may read and write a file. With a `gid` it is that of the file which is being replaced. */
type Access = { mode: number; gid: number } | { mode: number | undefined; gid?: undefined };

async function accessFor(target: string, { mode, createOnly, files = diskFiles }: WriteOptions): Promise<Access> {
  const replaced = mode === undefined && !createOnly ? await files.stat(target).catch(() => null) : null;
  return replaced ? { mode: replaced.mode & 0o777, gid: replaced.gid } : { mode };
}

async function writeFlushed(file: string, content: Content, { mode, gid }: Access, files: Files): Promise<void> {
  const handle = await files.open(file, 'w', gid === undefined ? mode : mode | OWNER_ACCESS);
  try {
    if (gid !== undefined) {
      // Many shares know neither groups nor modes.
      await handle.chown(-1, gid).catch(() => {});
      await handle.chmod(mode | OWNER_ACCESS).catch(() => {});
    }
    await (typeof content === 'function' ? content(handle) : handle.writeFile(content));
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** Moves a file, or fails with "EEXIST": a hard link fails when the name is taken, which a rename does not. */
export async function placeNew(temporary: string, target: string, files: Files): Promise<void> {
  try {
    await files.link(temporary, target);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw error;
    // No hard links here (FAT, many shares and cloud drives): look at the last moment, then rename.
    if (await pathExists(target, files)) throw codedError('EEXIST', `${path.basename(target)} already exists`, error);
    return files.rename(temporary, target);
  }
  await files.rm(temporary, { force: true }).catch(() => {});
}

/** For the program's own small files where the caller cannot wait. A busy target fails at once. */
export function writeFileSafelySync(target: string, content: string | Uint8Array, { mode }: { mode?: number } = {}) {
  const temporary = temporaryBeside(target);
  try {
    writeFileSync(temporary, content, { mode, flag: 'wx', flush: true });
    renameSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
