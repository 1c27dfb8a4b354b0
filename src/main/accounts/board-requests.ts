// Passes the pages' requests about the board of feature requests on to the service, which judges them.

import { fieldsOf, textOr, textOrNull } from '../../shared/plain.ts';
import type { BoardReply } from '../../shared/requests/board.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import type { CallService, ServiceAnswer } from './service-client.ts';

/**
 * Frozen because this one object is handed out for each post without a token, so a caller cannot
 * alter it for the next.
 */
const NOT_SIGNED_IN: BoardReply = Object.freeze({ ok: false, status: 401, data: null, error: 'Not signed in' });

/**
 * A null answer becomes status 0. Otherwise a failed answer is worded by its error field, then its
 * message field, then the number, such as “Error 503”. Data stays null for an answer that is not
 * JSON, even a successful one.
 */
function boardReply(answer: ServiceAnswer | null): BoardReply {
  if (!answer) return { ok: false, status: 0, data: null, error: 'Network error' };
  const { ok, status, fields, isJson } = answer;
  const error = ok ? null : (textOrNull(fields.error) ?? textOrNull(fields.message) ?? `Error ${status}`);
  return { ok, status, data: isJson ? fields : null, error };
}

export function registerBoardRequests(guardedHandle: GuardedHandle, call: CallService, loadToken: () => string | null) {
  // Reads the token anew for each request and sends nothing without one. The public list differs:
  // it goes out with or without a token.
  async function post(path: string, body?: { text: unknown }): Promise<BoardReply> {
    const token = loadToken();
    return token ? boardReply(await call('POST', path, { token, body })) : NOT_SIGNED_IN;
  }

  guardedHandle('board-list-public', () =>
    call('GET', '/requests/public', { token: loadToken() ?? undefined }).then(boardReply),
  );
  guardedHandle('board-submit', (_, payload) => post('/requests', { text: fieldsOf(payload).text }));
  guardedHandle('board-vote', (_, payload) => {
    // The pattern matches the empty string too, so an empty id is refused here along with “.” and
    // “..”, while “a.b” passes.
    const id = textOr(fieldsOf(payload).id);
    // Dots are not encoded, and alone they would lead to another route.
    if (/^\.*$/.test(id)) return { ok: false, status: 400, data: null, error: 'That request isn’t on the board.' };
    return post(`/requests/${encodeURIComponent(id)}/vote`);
  });
}
