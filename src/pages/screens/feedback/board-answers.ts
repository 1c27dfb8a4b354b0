// Reads the board's answers, and words them.

import { fieldsOf, finiteOrNull, textOr } from '../../../shared/plain.ts';
import { type BoardReply, type BoardRequest, sortBoardRequests } from '../../../shared/requests/board.ts';

/**
 * Turns the board's replies into what the request tab can show: a short list of requests, or a
 * worded message about a post or a vote. List entries arrive as unknown data and are rebuilt field
 * by field before they are sorted and cut. Messages are chosen by success, then by status, then
 * from the reply's own error text, with a fixed sentence as the last resort.
 */
const REQUESTS_SHOWN = 5;

/**
 * Status 0 matches none of the statuses tested below and error is null, so a failed call ends in
 * the fixed sentence. Frozen because callers share this one object.
 */
export const NO_ANSWER: BoardReply = Object.freeze({ ok: false, status: 0, data: null, error: null });

export interface FeedbackMessage {
  type: 'ok' | 'info' | 'err';
  text: string;
}

function readRequest(sent: unknown): BoardRequest {
  const { id, title, status, vote_count, has_voted } = fieldsOf<BoardRequest>(sent);
  // A count that cannot be read becomes 0, and has_voted must be exactly true, so a value such as
  // 1 counts as not voted.
  return {
    id: String(id),
    title: textOr(title),
    status: textOr(status),
    vote_count: finiteOrNull(vote_count) ?? 0,
    has_voted: has_voted === true,
  };
}

/** Null when the reply holds no list. */
export function topRequests({ ok, data }: BoardReply): BoardRequest[] | null {
  const sent: unknown = data?.requests;
  // Sorting comes before cutting: of eight requests, the first five in board order remain, not the
  // first five sent.
  return ok && Array.isArray(sent) ? sortBoardRequests(sent.map(readRequest)).slice(0, REQUESTS_SHOWN) : null;
}

export function submitMessage({ ok, status, data, error }: BoardReply): FeedbackMessage {
  // Tested before the plain ok, which would otherwise catch merged posts too.
  if (ok && data?.outcome === 'merged') {
    return { type: 'ok', text: 'Thanks! Someone already requested this, so we added your vote to it.' };
  }
  if (ok) return { type: 'ok', text: "Thanks — your request is in. We'll review it before it appears on the board." };
  if (status === 401) return { type: 'info', text: 'Sign in to send a feature request.' };
  if (status === 403) return { type: 'info', text: 'Please verify your email to send a request.' };
  if (status === 429) return { type: 'err', text: "You've sent a few already — please try again a little later." };
  return { type: 'err', text: error || 'Could not submit right now.' };
}

export function voteRefusal({ status, error }: BoardReply): FeedbackMessage {
  if (status === 401) return { type: 'info', text: 'Sign in to upvote a request.' };
  if (status === 403) return { type: 'info', text: 'Verify your email to upvote.' };
  // Also reached by an ok reply that carried no usable count.
  return { type: 'err', text: error || 'Could not record your vote.' };
}
