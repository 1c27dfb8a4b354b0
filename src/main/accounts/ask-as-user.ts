// A call in the signed-in user's name, with the token that is stored at that moment. Its callers turn the status into
// a word, so "no token" reads as the service's own 401 and "no answer" as status 0.

import type { PlainRecord } from '../../shared/plain.ts';
import type { CallService, ServiceCallOptions } from './service-client.ts';

export interface Answered {
  status: number;
  fields: PlainRecord;
}

export type AskAsUser = (
  method: 'GET' | 'POST',
  path: string,
  options?: Pick<ServiceCallOptions, 'body' | 'headers'>,
) => Promise<Answered>;

export function askingAsUser(call: CallService, getToken: () => string | null, timeoutMs = 8000): AskAsUser {
  return async (method, path, options) => {
    const token = getToken();
    if (!token) return { status: 401, fields: {} };
    return (await call(method, path, { ...options, token, timeoutMs })) ?? { status: 0, fields: {} };
  };
}

export const saysOk = ({ status, fields }: Answered): boolean => status === 200 && fields.ok === true;

export const saysUnverified = ({ status, fields }: Answered): boolean =>
  status === 403 && fields.error === 'email_verification_required';

export type Trouble = 'signed-out' | 'unverified' | 'offline';

/** For an answer that means nothing more particular to its caller. */
export function troubleOf(answer: Answered): Trouble {
  if (answer.status === 401) return 'signed-out';
  return saysUnverified(answer) ? 'unverified' : 'offline';
}
