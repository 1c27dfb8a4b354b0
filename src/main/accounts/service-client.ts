// One call to the account service. It never throws, never waits for ever, and never follows a redirect,
// which would send the password or the token on to whoever is named in it.

import type { Clock } from '../../shared/clock.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { fieldsOf, isRecord, type PlainRecord, parseJson } from '../../shared/plain.ts';

const DEFAULT_TIMEOUT_MS = 20_000;

export interface ServiceCallOptions {
  token?: string;
  body?: PlainRecord;
  headers?: Record<string, string>;
  timeoutMs?: number;
}

export interface ServiceAnswer {
  ok: boolean;
  status: number;
  /** Empty when the body is no JSON record. */
  fields: PlainRecord;
  isJson: boolean;
}

/** Null when no whole answer came in time. */
export type CallService = (
  method: 'GET' | 'POST' | 'PATCH',
  path: string,
  options?: ServiceCallOptions,
) => Promise<ServiceAnswer | null>;

export interface ServiceClientDeps {
  fetch: typeof fetch;
  base(): string | null;
  clock: Clock;
  log?(line: string): void;
}

/** Node.js puts the reason, such as a certificate that nobody vouches for, behind "fetch failed". */
const reasonOf = (error: unknown) => errorCode(fieldsOf(error).cause) ?? errorCode(error) ?? errorMessage(error);

export function createServiceClient(deps: ServiceClientDeps): CallService {
  let trouble: string | null = null;

  /** Once for each reason: without a network every call fails. */
  function noteTrouble(reason: string | null): void {
    if (reason !== null && reason !== trouble) deps.log?.(`[auth] the service can’t be reached: ${reason}`);
    trouble = reason;
  }

  return async (method, path, { token, body, headers, timeoutMs = DEFAULT_TIMEOUT_MS } = {}) => {
    const base = deps.base();
    if (!base) return null;
    const timeout = new AbortController();
    const cancelTimeout = deps.clock.after(timeoutMs, () => timeout.abort());
    try {
      const response = await deps.fetch(base + path, {
        method,
        headers: {
          ...headers,
          ...(token && { Authorization: `Bearer ${token}` }),
          ...(body && { 'Content-Type': 'application/json' }),
        },
        body: body && JSON.stringify(body),
        redirect: 'error',
        signal: timeout.signal,
      });
      const json = parseJson(await response.text());
      noteTrouble(null);
      return { ok: response.ok, status: response.status, fields: isRecord(json) ? json : {}, isJson: isRecord(json) };
    } catch (error) {
      noteTrouble(timeout.signal.aborted ? 'it took too long to answer' : reasonOf(error));
      return null;
    } finally {
      cancelTimeout();
    }
  };
}
