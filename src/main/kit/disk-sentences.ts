// The failures of a disk that a person can do something about, each in one sentence without codes or paths.

import { errorCode, errorMessage } from '../../shared/errors.ts';
import { isOneOf } from '../../shared/plain.ts';
import { BUSY_MESSAGE, isBusy, READONLY_MESSAGE } from './busy-retry.ts';

export const DISK_FULL_CODES = ['ENOSPC', 'EDQUOT'] as const;
export const DISK_FULL = 'There isn’t enough free space on the disk. Free some space and try again.';

/** Null for any other failure. */
export function diskSentenceFor(error: unknown): string | null {
  const code = errorCode(error);
  if (isOneOf(DISK_FULL_CODES, code)) return DISK_FULL;
  if (code === 'EREADONLY' || code === 'EROFS') return READONLY_MESSAGE;
  return isBusy(error) ? BUSY_MESSAGE : null;
}

/** For a failure of any kind. A system's own message names files and is nothing that a person could act on. */
export function plainSentenceFor(error: unknown): string {
  const [code, message] = [errorCode(error), errorMessage(error)];
  const isSystems = message.startsWith(`${code}: `);
  return (
    diskSentenceFor(error) ?? (isSystems ? `That couldn’t be done just now (${code}). Try again in a moment.` : message)
  );
}
