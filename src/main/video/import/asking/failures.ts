// Why a request to the model failed: whether another try may help, and how to say it.

import { errorMessage } from '../../../../shared/errors.ts';
import { fieldsOf, integerOrNull } from '../../../../shared/plain.ts';
import { isNoContact } from '../../../shell/ai/ai-client.ts';
import { type CallKind, cleanLine } from './request.ts';

const MAX_RETRY_AFTER_MS = 120_000;

export class AiCallError extends Error {
  readonly kind: CallKind;

  constructor(kind: CallKind, attempts: number, cause: unknown) {
    // The count is added only from the second try on, so a request refused outright reads "400
    // No." with no suffix.
    super(`${describeError(cause)}${attempts > 1 ? ` — still refused after ${attempts} tries` : ''}`, { cause });
    this.kind = kind;
  }
}

/** The import would cost, or has cost, more than one may. Trying again cannot help. */
export class CeilingError extends Error {}

export const httpStatusOf = (error: unknown): number | null => integerOrNull(fieldsOf(error).status);

/**
 * Reads the header as a number of seconds: "7" gives 7000 and "600" is cut to 120000. A missing,
 * blank, negative or non-numeric header gives null, because NaN >= 0 is false, and the pacer then
 * works out a wait itself.
 */
function retryAfterMs(error: unknown): number | null {
  const { headers } = fieldsOf(error);
  const header = headers instanceof Headers ? headers.get('retry-after')?.trim() : '';
  const seconds = header ? Number(header) : Number.NaN;
  return seconds >= 0 ? Math.min(MAX_RETRY_AFTER_MS, seconds * 1000) : null;
}

export type FailureClass = { retry: boolean; rate: false } | { retry: true; rate: true; retryAfterMs: number | null };

/**
 * Without a status, only a lack of contact is worth another try, so a programming error such as a
 * TypeError fails at once. With one, 408 and 500 upwards are tried again, while 400 or 401 is
 * final.
 */
export function classify(error: unknown): FailureClass {
  const status = httpStatusOf(error);
  if (status === 429) return { retry: true, rate: true, retryAfterMs: retryAfterMs(error) };
  return { retry: status === null ? isNoContact(error) : status === 408 || status >= 500, rate: false };
}

export function describeError(error: unknown): string {
  const status = httpStatusOf(error);
  if (status === 429) return 'the AI rate limit (429 Too many requests)';
  if (status === 401) return 'your sign-in has ended; sign in again, and then try again';
  if (isNoContact(error)) return 'the Ostrel service can’t be reached';
  // The message is flattened to one line of at most 160 characters, with the status before it if
  // there is one.
  return `${status === null ? '' : `${status} `}${cleanLine(errorMessage(error), 160) || 'unknown error'}`;
}
