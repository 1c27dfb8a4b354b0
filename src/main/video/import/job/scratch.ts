// The folder in which an import keeps its sound and its stills, unblurred, and the sweep for those that a killed
// program has left behind.

import { lstat, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../../../shared/clock.ts';
import { errorCode } from '../../../../shared/errors.ts';
import type { LogLine } from '../../../kit/log-file.ts';

export const OWNER_FILE = 'owner.pid';
/**
 * Counted from the folder's own mtime; from this age on, a folder stays only if keep() names it or
 * its owner still runs.
 */
export const STALE_MS = 60 * 60_000;
export const SWEEP_EVERY_MS = 10 * 60_000;
const FIRST_SWEEP_MS = 15_000;
const PREFIX = 'ostrel-video-';
/**
 * mkdtemp puts six random characters after the prefix, so the sweep passes over entries of any
 * other shape.
 */
const NAME = /^ostrel-video-[A-Za-z0-9]{6}$/;

export const removeScratch = (dir: string): Promise<void> =>
  rm(dir, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });

export async function makeScratch(tempDir: string): Promise<string> {
  const dir = await mkdtemp(path.join(tempDir, PREFIX));
  // A folder without its marker would look ownerless to other programs, so it is taken away again
  // and the caller gets the error.
  await writeFile(path.join(dir, OWNER_FILE), String(process.pid)).catch(async (error) => {
    await removeScratch(dir);
    throw error;
  });
  return dir;
}

export function processAlive(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only tests whether the process exists. EPERM means that it
    // does, under another user.
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

async function anotherProgramOwns(dir: string): Promise<boolean> {
  const marker = path.join(dir, OWNER_FILE);
  // Anybody can put things into the temp folder, a pipe too.
  const isMarker = await lstat(marker).then(
    (facts) => facts.isFile() && facts.size < 100,
    () => false,
  );
  const pid = isMarker ? Number(await readFile(marker, 'utf8').catch(() => '')) : 0;
  // Our own pid proves nothing, since a dead program may have had the same number; keep() tells
  // which folders are ours.
  return Number.isInteger(pid) && pid > 0 && pid !== process.pid && processAlive(pid);
}

export interface Sweep {
  dir: string;
  /** This program's own folders that are in use. */
  keep(): string[];
  clock: Clock;
  log: LogLine;
}

export async function sweepStaleScratch({ dir, keep, clock, log }: Sweep) {
  const counts = { removed: 0, kept: 0, failed: 0 };
  const names = await readdir(dir).catch(() => []);
  for (const folder of names.filter((name) => NAME.test(name)).map((name) => path.resolve(dir, name))) {
    const facts = await lstat(folder).catch(() => null);
    // lstat does not follow links, so a link with a fitting name is skipped.
    if (!facts?.isDirectory()) continue;
    const isInUse = clock.now() - facts.mtimeMs < STALE_MS || (await anotherProgramOwns(folder));
    // keep() is asked anew for each folder, after the waits above, so that one taken into use
    // during the sweep is spared.
    if (isInUse || keep().some((own) => path.resolve(own) === folder)) counts.kept++;
    else
      await removeScratch(folder).then(
        () => counts.removed++,
        () => counts.failed++,
      );
  }
  const { removed, failed } = counts;
  const failures = failed > 0 ? `, ${failed} could not be` : '';
  if (removed + failed > 0) log(`[video] old import scratch folders: ${removed} removed${failures}`);
  return counts;
}

export function keepSweeping(sweep: Sweep, afterMs = FIRST_SWEEP_MS): void {
  // The next timer is set only when a sweep has ended, so two from this chain do not overlap.
  sweep.clock.after(afterMs, () => void sweepStaleScratch(sweep).then(() => keepSweeping(sweep, SWEEP_EVERY_MS)));
}
