// Sync clients, scanners and indexers hold files for moments at a time. This outlasts such moments,
// and tells a folder that cannot be written at all from one that is only busy.

import { accessSync, constants, existsSync } from 'node:fs';
import path from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import { isOneOf } from '../../shared/plain.ts';
import type { LogLine } from './log-file.ts';
import { noteBusy } from './step-timing.ts';

export const BUSY_CODES = Object.freeze(['EBUSY', 'EPERM', 'EACCES', 'UNKNOWN']);
export const DEFAULT_TOTAL_MS = 15_000;
export const BUSY_MESSAGE =
  'The file is in use by another program (often OneDrive or SharePoint syncing it, or an antivirus scan), or this computer is not allowed to change it. Wait a moment and try again.';
export const READONLY_MESSAGE =
  'This folder is read-only on this computer, so Ostrel can’t change it. Ask whoever manages it for edit access, or choose another folder.';

const PAUSE = Object.freeze({ firstMs: 50, longestMs: 2000 });
const UNNAMED = 'a file change';

export interface BusyOptions {
  /** Completes the sentence "Couldn’t finish …". */
  what?: string;
  /** The path that is written. Without it a read-only folder cannot be told from a busy one. */
  target?: string | (() => string | null);
  totalMs?: number;
  onRetry?: (error: unknown, attempt: number) => void;
  clock?: Pick<Clock, 'elapsed' | 'sleep'>;
  isWritable?: (path: string) => boolean;
}

let busyLog: LogLine | null = null;

export function setBusyLog(log: LogLine | null): void {
  busyLog = log;
}

export const isBusy = (error: unknown): boolean => isOneOf(BUSY_CODES, errorCode(error));

/** These two codes mean "held" on Windows and "not allowed" elsewhere; only a look at the target tells which. */
export const mayBeReadOnly = (error: unknown): boolean => isOneOf(['EPERM', 'EACCES'], errorCode(error));

/** Whether this process may write the path or, when nothing is there yet, its folder. */
export function isWritableTarget(target: string): boolean {
  try {
    accessSync(existsSync(target) ? target : path.dirname(target), constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

function noteWait(what: string | undefined, outcome: string, ms: number, code: string | null): void {
  busyLog?.(`[busy] ${what ?? UNNAMED}: ${outcome} ${Math.round(ms)} ms (${code ?? '?'})`);
  noteBusy(what ?? UNNAMED, code, ms);
}

export function logGaveUp(what: string | undefined, ms: number, code: string | null): void {
  noteWait(what, 'gave up after', ms, code);
}

/** Repeats the operation while it fails as busy; ends with "EREADONLY" or "EBUSY_TIMEOUT" when it never works. */
export async function retryBusy<T>(operation: () => Promise<T>, options: BusyOptions = {}): Promise<T> {
  const { what, target, totalMs = DEFAULT_TOTAL_MS, clock = systemClock, isWritable = isWritableTarget } = options;
  const opening = what ? `Couldn’t finish ${what}. ` : '';
  const startedAt = clock.elapsed();
  let lastCode: string | null = null;

  for (let retries = 0; ; retries++) {
    try {
      const result = await operation();
      if (retries > 0) {
        const outcome = `went through after ${retries} ${retries === 1 ? 'retry' : 'retries'},`;
        noteWait(what, outcome, clock.elapsed() - startedAt, lastCode);
      }
      return result;
    } catch (error) {
      if (!isBusy(error) && errorCode(error) !== 'EROFS') throw error;
      lastCode = errorCode(error);
      const written = typeof target === 'function' ? target() : target;
      if (lastCode === 'EROFS' || (mayBeReadOnly(error) && written && !isWritable(written))) {
        throw Object.assign(codedError('EREADONLY', opening + READONLY_MESSAGE, error), { readOnly: true });
      }
      const waited = clock.elapsed() - startedAt;
      if (waited >= totalMs) {
        logGaveUp(what, waited, lastCode);
        throw Object.assign(codedError('EBUSY_TIMEOUT', opening + BUSY_MESSAGE, error), { busy: true });
      }
      options.onRetry?.(error, retries + 1);
      await clock.sleep(Math.min(PAUSE.firstMs * 2 ** retries, PAUSE.longestMs, totalMs - waited));
    }
  }
}

interface BusyResult {
  ok: boolean;
  retryable?: boolean;
  code?: string;
  error?: string;
}

/** `retryBusy` for operations that report a busy file in their result instead of throwing. */
export async function retryBusyResult<T extends BusyResult>(
  operation: () => Promise<T>,
  options: BusyOptions = {},
): Promise<T> {
  let lastBusy: T | undefined;
  try {
    return await retryBusy(async () => {
      const result = await operation();
      if (result.ok || !result.retryable || !isOneOf(BUSY_CODES, result.code)) return result;
      lastBusy = result;
      throw codedError(result.code, result.error ?? result.code);
    }, options);
  } catch (error) {
    if (!lastBusy || errorCode(error) !== 'EBUSY_TIMEOUT') throw error;
    return { ...lastBusy, retryable: false, error: errorMessage(error) };
  }
}
