// What a person is told when something cannot be done. System codes and paths go to the log, never to the page.

import { errorCode, errorMessage } from '../../shared/errors.ts';
import { isOneOf } from '../../shared/plain.ts';
import { diskSentenceFor } from '../kit/disk-sentences.ts';
import { DAMAGED_PACKAGE_MESSAGE } from '../packages/package-limits.ts';
import { FOLDER_GONE } from '../storage/storage-root.ts';

export const INVALID_ID = 'Invalid document id';
export const NOT_FOUND = 'Document not found.';
export const NOT_READABLE = 'You don’t have permission to read this SOP’s file.';
export const NOT_FROM_HERE = 'This SOP can’t be opened from its current location.';

/** These errors were worded for people where they arose. */
const WORDED_CODES = ['EBUSY_TIMEOUT', 'EPKGDAMAGED', 'EPKGCHANGED', 'EPKGREADONLY', 'EPKGFORBIDDEN', 'ENGINE_REFUSED'];

const UNEXPECTED = Object.freeze({
  open: 'This SOP couldn’t be opened. Try again in a moment.',
  save: 'The SOP’s file couldn’t be written. Your edits are still on screen.',
  create: 'The new SOP couldn’t be written to the library.',
  finalize: 'The version could not be finished.',
  versions: 'The SOP’s versions couldn’t be changed. Try again in a moment.',
  history: 'The SOP’s versions couldn’t be read. Try again in a moment.',
  delete: 'The SOP couldn’t be deleted.',
});

export function sentenceFor(error: unknown, doing: keyof typeof UNEXPECTED): string {
  const code = errorCode(error);
  if (isOneOf(WORDED_CODES, code)) return errorMessage(error);
  if (code === 'EPKGTOOLARGE') return doing === 'open' ? 'This SOP’s file is too large to open.' : errorMessage(error);
  if (code === 'ENOENT' && doing === 'create') return FOLDER_GONE;
  // Nesting that no program writes ends in a RangeError.
  const isDamaged = error instanceof SyntaxError || error instanceof RangeError;
  return diskSentenceFor(error) ?? (isDamaged ? DAMAGED_PACKAGE_MESSAGE : UNEXPECTED[doing]);
}

/** A failure in a log line that must not name files. */
export const codeOf = (error: unknown): string => errorCode(error) ?? 'error';
