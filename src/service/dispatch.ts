// From an HTTP request to its route's answer: the caller first, then the body, then the route.

import type { IncomingMessage } from 'node:http';
import { isRecord, type PlainRecord, parseJson, textOrNull } from '../shared/plain.ts';
import { type Answer, type Records, refusal, type UserCall } from './call.ts';
import type { FoundRoute, Route } from './route-table.ts';

/**
 * Holds for routes that set no maxBodyBytes of their own.
 */
const MAX_BODY_BYTES = 64 * 1024;

type Refused = { refused: Answer };

export async function dispatch(
  records: Records,
  { route, id }: FoundRoute,
  request: IncomingMessage,
  hungUp: AbortSignal,
): Promise<Answer> {
  // Callers who must sign in are checked before their body is read, so a refused one cannot make
  // the service collect it. The other two kinds need no session and cannot be refused here.
  const early = route.who === 'anybody' || route.who === 'visitor' ? null : callerOf(records, route, request);
  if (early && 'refused' in early) return early.refused;

  const read = await readBody(request, route.maxBodyBytes ?? MAX_BODY_BYTES);
  if ('refused' in read) return read.refused;
  const header = (name: string) => textOrNull(request.headers[name.toLowerCase()]);
  const call = { body: read.body, id, sender: request.socket.remoteAddress ?? 'unknown', header, hungUp };
  if (route.who === 'anybody') return route.answer(records, call);

  // Asked again: a body may be held back on purpose until after its session was ended.
  const caller = callerOf(records, route, request);
  // A visitor with a missing or ended sign-in is served as nobody instead of getting the 401.
  if (route.who === 'visitor')
    return route.answer(records, { ...call, user: 'refused' in caller ? null : caller.user });
  return 'refused' in caller ? caller.refused : route.answer(records, { ...call, ...caller });
}

function callerOf(
  { sessions, users }: Records,
  { who }: Route,
  { headers }: IncomingMessage,
): Pick<UserCall, 'user' | 'session'> | Refused {
  const token = /^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1];
  const session = token ? sessions.resume(token) : null;
  const user = session && users.byId(session.userId);
  // A missing header, an ended session and a user who no longer exists all get the same answer.
  if (!session || !user) return { refused: refusal(401, 'Your sign-in has ended. Sign in again.') };
  if (who === 'verified' && user.emailVerifiedAt === null) {
    return { refused: refusal(403, 'email_verification_required') };
  }
  return { user, session };
}

async function readBody(request: IncomingMessage, maxBytes: number): Promise<{ body: PlainRecord } | Refused> {
  const chunks: Buffer[] = [];
  let size = 0;
  // Leaving this loop early would by default destroy the request, and with it the connection that
  // the 413 has to go out on.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    // Checked before the chunk is kept, so no more than maxBytes are ever stored. With the
    // default, 65536 bytes pass and 65537 do not.
    if (size > maxBytes) return { refused: refusal(413, 'That is more than the service takes at once.') };
    chunks.push(chunk);
  }
  // An empty body needs no content type and counts as an empty record.
  if (size === 0) return { body: {} };

  const isJson = /^application\/json\s*(;|$)/i.test(request.headers['content-type'] ?? '');
  // The chunks are joined before decoding, because a character of several bytes may be split
  // between two of them.
  const body = isJson ? parseJson(Buffer.concat(chunks).toString()) : undefined;
  return isRecord(body) ? { body } : { refused: refusal(400, 'The service reads JSON records only.') };
}
