// Makes an online-only file come down, by reading it through once.

import fs, { constants, type FileHandle } from 'node:fs/promises';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { confinedRealFile } from '../../kit/path-confine.ts';
import { hasZipEnd, readJsonFile } from './sync-state.ts';

/**
 * One buffer of `chunkBytes` serves every read of a file, as the bytes themselves are thrown away.
 */
const HYDRATE = Object.freeze({ timeoutMs: 120_000, chunkBytes: 2 ** 20 });

export type HydrateAnswer =
  | { ok: true; reason: 'ready' }
  | {
      ok: false;
      reason: 'incomplete' | 'cancelled' | 'timeout' | 'symlink' | 'missing' | 'confinement';
      code?: string;
    };

export interface HydrateOptions {
  root: string;
  timeoutMs?: number;
  signal?: AbortSignal;
  log?: LogLine;
  clock?: Clock;
  open?: typeof fs.open;
}

/**
 * Takes the open as a promise, so that an open which hangs is raced along with the reads.
 */
async function readThrough(opening: Promise<FileHandle>, signal: AbortSignal): Promise<void> {
  const handle = await opening;
  const chunk = Buffer.allocUnsafe(HYDRATE.chunkBytes);
  // The signal is looked at between reads, so an abort does not break off a read that is under
  // way. Zero bytes read means the end of the file.
  while (!signal.aborted && (await handle.read(chunk)).bytesRead > 0);
}

/**
 * Refusals, aborts and read errors come back as answers, but a rejection of `verify` reaches the
 * caller, as it runs outside the `try`.
 */
export async function hydrateFile(
  file: string,
  options: HydrateOptions & { verify(file: string): Promise<boolean> },
): Promise<HydrateAnswer> {
  const { root, timeoutMs = HYDRATE.timeoutMs, signal, clock = systemClock, open = fs.open } = options;
  const found = confinedRealFile(file, root);
  if (!found.ok) return found;
  // A signal that is already aborted fires no further event, so the race below could wait on it
  // for good.
  if (signal?.aborted) return { ok: false, reason: 'cancelled' };

  const timeLimit = new AbortController();
  const cancelTimer = clock.after(timeoutMs, () => timeLimit.abort());
  const stop = AbortSignal.any(signal ? [signal, timeLimit.signal] : [timeLimit.signal]);
  // Platforms without `O_NOFOLLOW` leave it undefined, hence the zero. Where it exists, a link put
  // in the file's place fails with ELOOP.
  const opening = open(found.safePath, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    // A read of a placeholder can hang for good, so it is raced, not awaited.
    await Promise.race([readThrough(opening, stop), new Promise((stopped) => stop.addEventListener('abort', stopped))]);
    // `readThrough` also returns quietly after an abort, so the signals tell what happened, not
    // the winner of the race.
    if (stop.aborted) return { ok: false, reason: timeLimit.signal.aborted ? 'timeout' : 'cancelled' };
  } catch (error) {
    const code = errorCode(error);
    return code === 'ELOOP'
      ? { ok: false, reason: 'symlink' }
      : { ok: false, reason: 'incomplete', ...(code && { code }) };
  } finally {
    // After a timeout the open may still be pending. Closing is therefore chained to it, not
    // awaited, and a handle that arrives late is closed too. A failed open has nothing to close.
    cancelTimer();
    opening
      .then(
        (handle) => handle.close(),
        () => {},
      )
      .catch((error: unknown) => options.log?.(`hydrate: fh.close failed: ${errorMessage(error)}`));
  }
  // Reading to the end does not prove that the file is whole, so `verify` has the last word.
  return (await options.verify(found.safePath)) ? { ok: true, reason: 'ready' } : { ok: false, reason: 'incomplete' };
}

export function hydratePackage(file: string, options: HydrateOptions): Promise<HydrateAnswer> {
  return hydrateFile(file, { ...options, verify: (here) => hasZipEnd(here).catch(() => false) });
}

/** Also serves any other small JSON record. */
export function hydrateProcessFile(file: string, options: HydrateOptions): Promise<HydrateAnswer> {
  return hydrateFile(file, { ...options, verify: async (here) => (await readJsonFile(here)) !== undefined });
}
