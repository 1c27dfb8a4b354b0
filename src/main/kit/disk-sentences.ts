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

const FAULTS_OF_CODE = [TypeError, ReferenceError, RangeError];

/** For a failure of any kind: neither a system's own message nor that of a fault in the code was worded for people. */
export function plainSentenceFor(error: unknown): string {
  const [code, message] = [errorCode(error), errorMessage(error)];
  const unexpected = (which = '') => `That couldn’t be done just now${which}. Try again in a moment.`;
  if (FAULTS_OF_CODE.some((Fault) => error instanceof Fault)) return unexpected();
  return diskSentenceFor(error) ?? (message.startsWith(`${code}: `) ? unexpected(` (${code})`) : message);
}
