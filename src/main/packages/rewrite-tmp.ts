// Where a package's new bytes wait before they replace it: in the library's hidden folder, so that nobody sees
// a half-written file beside the SOPs. Several computers share that folder, so each name says whose it is.

import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { confinedRealDirAsync, isLexicallyUnder, safeMkdirpUnderAsync } from '../kit/path-confine.ts';
import { nameWith } from '../kit/write-file.ts';
import { WEEK_MS } from '../storage/crash-temp-sweep.ts';
import { TMP_SUBDIR } from '../storage/library-store.ts';

const TMP_SEGMENTS = [INTERNAL_PARENT, TMP_SUBDIR];
const OWN_MAX_AGE_MS = 60_000;
/** Older releases wrote the same name without the machine's tag. */
const TEMPORARY_NAME = /\.tmp\.(?:m(?<tag>[0-9a-f]{8})\.)?\d+\.\d+\.[0-9a-f]{8}$/;

let tag: string | undefined;

/** Eight hex digits for this user on this computer. */
export function machineTag(): string {
  tag ??= createHash('sha256').update(`${os.hostname()}\0${loginName()}`).digest('hex').slice(0, 8);
  return tag;
}

function loginName(): string {
  try {
    return os.userInfo().username;
  } catch {
    return '';
  }
}

/** In the library's temporary folder when that can serve the package, else beside the package. */
export async function rewriteTempPathFor(target: string, libraryRoot: string | null, byteLength = 0): Promise<string> {
  const ending = `.tmp.m${machineTag()}.${process.pid}.${byteLength}.${randomBytes(4).toString('hex')}`;
  const folder = libraryRoot && (await tmpFolderFor(target, libraryRoot).catch(() => null));
  return path.join(folder || path.dirname(target), nameWith(target, ending));
}

async function tmpFolderFor(target: string, libraryRoot: string): Promise<string | null> {
  const [root, beside] = await Promise.all([fs.realpath(libraryRoot), fs.realpath(path.dirname(target))]);
  const folder = isLexicallyUnder(beside, root) && (await safeMkdirpUnderAsync(root, TMP_SEGMENTS));
  if (!folder) return null;
  // A rename cannot cross from one device to another.
  const [here, there] = await Promise.all([fs.stat(folder), fs.stat(beside)]);
  return here.dev === there.dev ? folder : null;
}

export interface SweepResult {
  ok: boolean;
  removed: number;
  skipped: number;
  error?: string;
}

/** Removes what crashes left: our own after a minute, another computer's only after a week. */
export async function sweepRewriteTmp(libraryRoot: string, now = Date.now()): Promise<SweepResult> {
  const result = { ok: true, removed: 0, skipped: 0 };
  if (!libraryRoot) return { ...result, ok: false, error: 'no root' };
  const folder = path.join(libraryRoot, ...TMP_SEGMENTS);
  const [root, names] = await Promise.all([fs.realpath(libraryRoot), fs.readdir(folder)]).catch(() => []);
  if (!root || !names) return result;
  if (!(await confinedRealDirAsync(root, folder))) return { ...result, ok: false, error: 'tmp dir escaped root' };

  for (const name of names) {
    const removed = await removeWhenOld(path.join(folder, name), now).catch(() => false);
    result[removed ? 'removed' : 'skipped']++;
  }
  return result;
}

async function removeWhenOld(file: string, now: number): Promise<boolean> {
  const match = TEMPORARY_NAME.exec(file);
  if (!match) return false;
  const found = await fs.lstat(file);
  const maxAgeMs = match.groups?.tag === machineTag() ? OWN_MAX_AGE_MS : WEEK_MS;
  if (!found.isFile() || now - Math.max(found.mtimeMs, found.ctimeMs) < maxAgeMs) return false;
  await fs.unlink(file);
  return true;
}
