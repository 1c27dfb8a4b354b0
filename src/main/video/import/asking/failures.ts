// Why a request to the model failed: whether another try may help, and how to say it.

import { errorMessage } from '../../../../shared/errors.ts';
import { fieldsOf, integerOrNull, textOr } from '../../../../shared/plain.ts';
import { type CallKind, cleanLine } from './request.ts';

const MAX_RETRY_AFTER_MS = 120_000;
const BROKEN_LINE = /connection|timeout|timed out|socket|network|fetch failed|ECONNRESET|ETIMEDOUT|EAI_AGAIN/i;

export class AiCallError extends Error {
  readonly kind: CallKind;

  constructor(kind: CallKind, attempts: number, cause: unknown) {
    super(`${describeError(cause)}${attempts > 1 ? ` — still refused after ${attempts} tries` : ''}`, { cause });
    this.kind = kind;
  }
}

/** The import would cost, or has cost, more than one may. Trying again cannot help. */
export class CeilingError extends Error {}

export const httpStatusOf = (error: unknown): number | null => integerOrNull(fieldsOf(error).status);

/** `fetch` says only that it failed; the reason stands in the cause. */
function isBrokenLine(error: unknown): boolean {
  const words = [error, fieldsOf(error).cause].flatMap((each) => {
    const { name, code, message } = fieldsOf(each);
    return [textOr(name), textOr(code), textOr(message)];
  });
  return httpStatusOf(error) === null && BROKEN_LINE.test(words.join(' '));
}

function retryAfterMs(error: unknown): number | null {
  const { headers } = fieldsOf(error);
  const header = headers instanceof Headers ? headers.get('retry-after')?.trim() : '';
  const seconds = header ? Number(header) : Number.NaN;
  return seconds >= 0 ? Math.min(MAX_RETRY_AFTER_MS, seconds * 1000) : null;
}

export type FailureClass = { retry: boolean; rate: false } | { retry: true; rate: true; retryAfterMs: number | null };

export function classify(error: unknown): FailureClass {
  const status = httpStatusOf(error);
  if (status === 429) return { retry: true, rate: true, retryAfterMs: retryAfterMs(error) };
  return { retry: status === null ? isBrokenLine(error) : status === 408 || status >= 500, rate: false };
}

export function describeError(error: unknown): string {
  const status = httpStatusOf(error);
  if (status === 429) return 'the AI rate limit (429 Too many requests)';
  if (status === 401) return 'your sign-in has ended; sign in again, and then try again';
  if (isBrokenLine(error)) return 'the Ostrel service can’t be reached';
  return `${status === null ? '' : `${status} `}${cleanLine(errorMessage(error), 160) || 'unknown error'}`;
}
