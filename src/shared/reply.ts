// The shape of every answer to a request. Expected failures are answers, not thrown errors.

/** `error` is one sentence that a person understands. Programs tell failures apart by their `code`, never by that. */
export interface Failure {
  ok: false;
  error: string;
  code?: string;
}

/** Success with the fields of `Good`, or a failure that may carry the flags of `Bad`. */
export type Reply<Good = unknown, Bad = unknown> = ({ ok: true } & Good) | (Failure & Bad);

export function failure(error: string, code?: string | null): Failure {
  return { ok: false, error, ...(code && { code }) };
}

/** For a failure that brings no sentence of its own. */
export const DID_NOT_WORK = 'That didn’t work. Try again.';
