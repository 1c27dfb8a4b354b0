// Swaps a freshly unpacked folder into a working folder's place: the old one aside, the new one in, the old one away.
// Whenever the process is killed, one whole folder stands under its own name or under its backup's.

import { randomBytes } from 'node:crypto';
import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { isOneOf } from '../../shared/plain.ts';
import { diskFiles, type Files, pathExists } from '../kit/files.ts';

const BOOKKEEPING_NAME = /^(?<owner>.*)\.(?<kind>backup|extract)-\d+-(?<ms>\d+)-[0-9a-f]{8}$/s;
const PROMOTE_BACKOFF_MS = [0, 50, 150, 400];
const PERMANENT_RENAME_CODES = ['ENOTEMPTY', 'EEXIST', 'EXDEV', 'ENOENT', 'ENOTDIR', 'EISDIR', 'EINVAL'];

export const isBookkeepingName = (name: string): boolean => BOOKKEEPING_NAME.test(name);

export const siblingOf = (workingDir: string, kind: 'backup' | 'extract'): string =>
  `${workingDir}.${kind}-${process.pid}-${Date.now()}-${randomBytes(4).toString('hex')}`;

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

export const removeFolder = (folder: string, files: Files): Promise<boolean> =>
  succeeds(files.rm(folder, { recursive: true, force: true }));

export async function promoteWorkingDir(
  staging: string,
  workingDir: string,
  { files, clock }: { files: Files; clock: Clock },
): Promise<void> {
  const backups: string[] = [];
  let stagingTried = false;

  async function attempt(): Promise<void> {
    const backup = siblingOf(workingDir, 'backup');
    try {
      await files.rename(workingDir, backup);
      backups.push(backup);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    stagingTried = true;
    try {
      await files.rename(staging, workingDir);
    } catch (error) {
      const latest = backups.at(-1);
      if (latest && (await succeeds(files.rename(latest, workingDir)))) backups.pop();
      throw error;
    }
  }

  let failure: unknown;
  for (const wait of PROMOTE_BACKOFF_MS) {
    if (wait > 0) await clock.sleep(wait);
    try {
      await attempt();
      await Promise.all(backups.map((backup) => removeFolder(backup, files)));
      return;
    } catch (error) {
      failure = error;
      if (isOneOf(PERMANENT_RENAME_CODES, errorCode(error))) break;
    }
  }
  if (!stagingTried) {
    await removeFolder(staging, files);
    throw failure;
  }
  const message = `${errorMessage(failure)} (the new extract was kept at ${staging})`;
  throw Object.assign(new Error(message, { cause: failure }), { code: errorCode(failure), stagingKept: staging });
}

/** Clears up after interrupted opens of one folder; when the folder itself is missing, its newest backup returns. */
export async function recoverWorkingDir(workingDir: string, files: Files = diskFiles) {
  const parent = path.dirname(workingDir);
  const leftovers = (await files.readdir(parent).catch(() => []))
    .flatMap((name) => {
      const { owner, kind, ms } = BOOKKEEPING_NAME.exec(name)?.groups ?? {};
      return owner === path.basename(workingDir) ? [{ folder: path.join(parent, name), kind, ms: Number(ms) }] : [];
    })
    .sort((a, b) => b.ms - a.ms);

  const newest = leftovers.find(({ kind }) => kind === 'backup')?.folder;
  const missing = newest !== undefined && !(await pathExists(workingDir, files));
  const restored = missing && (await succeeds(files.rename(newest, workingDir))) ? newest : null;
  // A backup that could not be put back may be the only copy of somebody's edits.
  const keepBackups = missing && restored === null;

  let removed = 0;
  for (const { folder, kind } of leftovers) {
    if (folder === restored || (kind === 'backup' && keepBackups)) continue;
    if (await removeFolder(folder, files)) removed++;
  }
  return { restored, removed };
}

/** The staging and backup folders that interrupted opens left in the working area and its direct subfolders. */
export async function findWorkingOrphans(area: string, files: Files = diskFiles): Promise<string[]> {
  async function foldersIn(parent: string): Promise<string[]> {
    const entries = await files.readdir(parent, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(parent, name));
  }
  const top = await foldersIn(area);
  const below = await Promise.all(top.filter((folder) => !isBookkeepingName(folder)).map(foldersIn));
  return [...top, ...below.flat()].filter(isBookkeepingName);
}
