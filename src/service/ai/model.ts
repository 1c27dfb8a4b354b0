// The AI model that the service asks, when whoever runs it has given it a key.

import { codedError } from '../../shared/errors.ts';
import { waitingFor } from '../../shared/patient-fetch.ts';
import { isRecord, type PlainRecord, parseJson } from '../../shared/plain.ts';
import { type Answer, refusal } from '../call.ts';

const PUBLIC_ADDRESS = 'https://api.anthropic.com';
const MESSAGES_PATH = '/v1/messages';
/** The program gives up after ten minutes, and then hangs up. */
const LONGEST_WAIT_MS = 11 * 60_000;
const VERSION = Object.freeze({ header: 'anthropic-version', usual: '2023-06-01' });

/** Not 401: that would ask the user to sign in again. */
const KEY_REFUSED = refusal(403, 'The AI model refused this service’s key. Tell whoever runs your Ostrel service.');
const OUT_OF_REACH = refusal(502, 'The AI model couldn’t be reached. Try again in a moment.');
const NOT_NOW = 'The AI model can’t answer just now. Try again in a few minutes.';

export interface ModelSetting {
  key: string;
  url?: string;
  /** Takes the place of the name that the program asks for. */
  name?: string;
}

/** Takes the key out of the environment, so that no child process inherits it. */
export function takeModelSetting(env: NodeJS.ProcessEnv): ModelSetting | undefined {
  const key = env.OSTREL_AI_KEY?.trim();
  delete env.OSTREL_AI_KEY;
  if (!key) return undefined;
  const url = env.OSTREL_AI_URL || undefined;
  if (url && !/^https?:$/.test(URL.parse(url)?.protocol ?? '')) {
    throw codedError('ESETUP', 'OSTREL_AI_URL must be an address that begins with https:// or http://.');
  }
  return { key, url, name: env.OSTREL_AI_MODEL || undefined };
}

/** The line with which a service starts: nobody should have to guess where their screenshots go. */
export function describeModel(model: ModelSetting | undefined): string {
  return model
    ? `Pictures and texts that the AI is to write about are sent to ${new URL(model.url ?? PUBLIC_ADDRESS).origin}.`
    : 'OSTREL_AI_KEY is not set, so the service writes steps by rule and sends nothing to an AI model.';
}

function endpointOf({ url = PUBLIC_ADDRESS }: ModelSetting): string {
  const base = url.replace(/\/+$/, '');
  return base.endsWith(MESSAGES_PATH) ? base : base + MESSAGES_PATH;
}

export interface Forwarded {
  body: PlainRecord;
  header(name: string): string | null;
  hungUp: AbortSignal;
}

/** Of the caller's headers only the protocol's version travels on. */
export async function askModel(model: ModelSetting, { body, header, hungUp }: Forwarded): Promise<Answer> {
  try {
    const response = await fetch(endpointOf(model), {
      ...waitingFor(LONGEST_WAIT_MS),
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        [VERSION.header]: header(VERSION.header) ?? VERSION.usual,
        'x-api-key': model.key,
      },
      body: JSON.stringify(model.name ? { ...body, model: model.name } : body),
      // The key must not follow a redirect to another host.
      redirect: 'error',
      signal: hungUp,
    });
    return passOn(response, parseJson(await response.text()));
  } catch {
    // Not logged: the reason may quote a header.
    return OUT_OF_REACH;
  }
}

/** What a model's server says of a failure is for programmers, and may quote the key. */
function passOn({ ok, status, headers }: Response, body: unknown): Answer {
  if (ok) return isRecord(body) ? { status, body } : refusal(502, 'The AI model gave an answer that couldn’t be read.');
  if (status === 401 || status === 403) return KEY_REFUSED;
  const isPassing = status === 408 || status === 429 || status >= 500;
  const refused = `The AI model did not accept this (${status}). Try with less at a time, or tell whoever runs your Ostrel service.`;
  const retryAfter = headers.get('retry-after');
  return {
    ...refusal(status, isPassing ? NOT_NOW : refused),
    ...(retryAfter && { headers: { 'retry-after': retryAfter } }),
  };
}
