// Every request to the AI model goes through the service, in the name of the signed-in user and of the organisation
// that was active when the page asked. The page is told when the user has to sign in again or to slow down.

import type { Clock } from '../../../shared/clock.ts';
import { codedError, errorCode } from '../../../shared/errors.ts';
import { waitingFor } from '../../../shared/patient-fetch.ts';
import { fieldsOf, isRecord, parseJson, textOrNull } from '../../../shared/plain.ts';
import { PROMPT_HEADER, type PromptKind } from '../../../shared/prompt-kinds.ts';
import type { SendEvent } from '../../gate/handle.ts';
import { type ActiveOrg, requestOrg } from '../../gate/org-pin.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import type { MessageReply, MessageRequest } from './ai-messages.ts';
import { bodyOf } from './request-body.ts';

const LIMITS = Object.freeze({ firstPauseMs: 500, longestPauseMs: 15_000, timeoutMs: 600_000 });
/**
 * All pauses of a request together. Whoever waits for a long build can call it off, and would lose what is written of it;
 * but that they are offline, or that nothing answers there, they should hear soon.
 */
const PATIENCE = Object.freeze({ usualMs: 20_000, busyMs: 240_000 });
const BUSY = [429, 503, 529];
const ORG_ID = /^[A-Za-z0-9-]{1,64}$/;

const FIXED_HEADERS = {
  'content-type': 'application/json',
  'anthropic-version': '2023-06-01',
  // The protocol wants a key here; the service knows the user by the bearer token.
  'x-api-key': 'proxy',
};

export interface CallOptions {
  /** What the request is for. A service without a model answers only the kinds that it knows. */
  kind?: PromptKind;
  /** A failure tells the page nothing; the caller reports once for many calls, with `reportAuthError`. */
  suppressAuthEvents?: boolean;
  headers?: Record<string, string>;
  /** For how many milliseconds it may be tried again; when missing, the failure decides. */
  patience?: number;
  /** Milliseconds for each try. */
  timeout?: number;
  signal?: AbortSignal;
}

/** Without an answer of any kind: the code, and what the user reads. */
const NO_CONTACT = Object.freeze({
  EAIOFFLINE: 'The AI service couldn’t be reached. Check your connection and try again.',
  EAITIMEOUT: 'The AI took too long to answer. Try again.',
});

export const isNoContact = (error: unknown): boolean => Object.hasOwn(NO_CONTACT, errorCode(error) ?? '');

/** The service answered, but not with a message. */
export class AiServiceError extends Error {
  readonly status: number;
  readonly headers: Headers;
  /** The decoded body. */
  readonly error: unknown;

  constructor({ status, headers }: Response, body: unknown) {
    const { error } = fieldsOf(body);
    super(textOrNull(error) ?? `The AI service answered with status ${status}.`);
    this.status = status;
    this.headers = headers;
    this.error = body;
  }
}

export interface AiClientDeps {
  fetch: typeof fetch;
  /** The service's address without a final slash; null when none can be used. */
  serviceAddress(): string | null;
  activeOrg: ActiveOrg;
  send: SendEvent;
  clock: Clock;
}

/** How long to wait before the next try; infinite when that would not help. */
function pauseAfter(error: unknown, retries: number): number {
  const backOff = Math.min(LIMITS.longestPauseMs, LIMITS.firstPauseMs * 2 ** retries);
  if (errorCode(error) === 'EAIOFFLINE') return backOff;
  const isPassing = error instanceof AiServiceError && ([408, 429].includes(error.status) || error.status >= 500);
  return isPassing ? Number(error.headers.get('retry-after')) * 1000 || backOff : Infinity;
}

export type AiClient = ReturnType<typeof createAiClient>;

export function createAiClient(deps: AiClientDeps) {
  let token: string | null = null;
  // Kept beside the error, not on it: errors get logged.
  const tokenUsed = new WeakMap<AiServiceError, string | null>();

  function headersFor({ kind, headers: extra }: CallOptions): Headers {
    const headers = new Headers(FIXED_HEADERS);
    const orgId = requestOrg(deps.activeOrg);
    if (token) headers.set('Authorization', `Bearer ${token}`);
    if (orgId !== null && ORG_ID.test(orgId)) headers.set('X-Ostrel-Org', orgId);
    if (kind) headers.set(PROMPT_HEADER, kind);
    for (const [name, value] of Object.entries(extra ?? {})) headers.set(name, value);
    return headers;
  }

  /** Fails with one of the codes above, or as whoever calls it off wants. */
  async function exchange(address: string, request: MessageRequest, options: CallOptions) {
    const timeoutMs = options.timeout ?? LIMITS.timeoutMs;
    const timeout = AbortSignal.timeout(timeoutMs);
    const [headers, sent] = [headersFor(options), bodyOf(request)];
    try {
      const response = await deps.fetch(`${address}/v1/messages`, {
        // Longer than the time-out: that one ends the call, while a lost connection would make it ask again.
        ...waitingFor(2 * timeoutMs),
        method: 'POST',
        headers,
        body: sent,
        // Somebody's documents must not follow a redirect to another host.
        redirect: 'error',
        signal: options.signal ? AbortSignal.any([options.signal, timeout]) : timeout,
      });
      return { response, body: parseJson(await response.text()) };
    } catch (error) {
      if (options.signal?.aborted) throw error;
      const code = timeout.aborted ? 'EAITIMEOUT' : 'EAIOFFLINE';
      throw codedError(code, NO_CONTACT[code], error);
    }
  }

  async function post(request: MessageRequest, options: CallOptions): Promise<MessageReply> {
    const address = deps.serviceAddress();
    if (address === null) throw new Error('Ostrel has no usable address for its service.');
    const sentWith = token;
    const { response, body } = await exchange(address, request, options);
    if (response.ok && isRecord(body)) {
      return { content: body.content, stop_reason: textOrNull(body.stop_reason), usage: fieldsOf(body.usage) };
    }
    const error = new AiServiceError(response, body);
    tokenUsed.set(error, sentWith);
    throw error;
  }

  function reportAuthError(error: unknown): void {
    if (!(error instanceof AiServiceError)) return;
    if (error.status === 429) deps.send('auth-error', { code: 429 });
    // A late refusal of an old token says nothing about the sign-in that has replaced it.
    if (error.status === 401 && tokenUsed.get(error) === token) deps.send('auth-required', {});
  }

  async function create(request: MessageRequest, options: CallOptions = {}): Promise<MessageReply> {
    for (let retries = 0, waited = 0; ; retries++) {
      try {
        return await post(request, options);
      } catch (error) {
        const pause = pauseAfter(error, retries);
        waited += pause;
        const isBusy = error instanceof AiServiceError && BUSY.includes(error.status);
        if (waited > (options.patience ?? (isBusy ? PATIENCE.busyMs : PATIENCE.usualMs))) {
          if (!options.suppressAuthEvents) reportAuthError(error);
          throw error;
        }
        await unlessCancelled(options.signal, deps.clock.sleep(pause));
      }
    }
  }

  return {
    messages: { create },
    reportAuthError,
    setToken(next: string | null): void {
      token = next;
    },
  };
}
