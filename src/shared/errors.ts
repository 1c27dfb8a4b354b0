// Thrown errors are for the unexpected; callers tell them apart by their `code`.

import { fieldsOf, textOrNull } from './plain.ts';

export type CodedError = Error & { code: string };

export function codedError(code: string, message: string, cause?: unknown): CodedError {
  return Object.assign(new Error(message, cause === undefined ? undefined : { cause }), { code });
}

export function errorCode(error: unknown): string | null {
  return textOrNull(fieldsOf(error).code);
}

export function errorMessage(error: unknown): string {
  return textOrNull(fieldsOf(error).message) ?? String(error);
}
