// Reading, posting to and voting on the board of feature requests, and its page for a browser.

import { counted } from '../../shared/counted.ts';
import { textOr } from '../../shared/plain.ts';
import { BOARD_STATUS_LABELS, REQUEST_LENGTH } from '../../shared/requests/board.ts';
import { type Answer, done, type Records, refusal, tooOften, type UserCall, type VisitorCall } from '../call.ts';
import { escaped, webPage } from '../web-page.ts';

/**
 * A visitor without an account is passed as null, for whom no entry is marked as voted.
 */
export const listRequests = ({ board }: Records, { user }: VisitorCall): Answer =>
  done({ requests: board.published(user?.id ?? null) });

export function postRequest({ board, limits, atomically }: Records, { body, user }: UserCall): Answer {
  const text = textOr(body.text).trim();
  const { min, max } = REQUEST_LENGTH;
  // Measured after trimming and before `take`, so a text of the wrong length does not use up one
  // of the five posts an hour.
  if (text.length < min || text.length > max) return refusal(400, `A request has ${min} to ${max} characters.`);
  const waitMs = limits.boardPosts.take(user.id);
  // A post that is merged into an existing request has been counted as well, since the limit comes
  // before the board is asked.
  return waitMs > 0 ? tooOften('requests', waitMs) : done({ outcome: atomically(() => board.post(text, user.id)) });
}

export function voteOnRequest({ board, atomically }: Records, { id, user }: UserCall): Answer {
  const votes = atomically(() => board.toggleVote(id, user.id));
  // No votes means that nothing was toggled, because the id is not that of a published request.
  return votes ? done(votes) : refusal(404, 'That request isn’t on the board.');
}

export function requestsPage({ board }: Records): Answer {
  // Read as nobody in particular, so the page is the same for everyone.
  const entries = board.published(null).map(({ title, status, vote_count }) => {
    const facts = `${BOARD_STATUS_LABELS[status]} · ${counted(vote_count, 'vote')}`;
    return `<p>${escaped(facts)}</p><pre>${escaped(title)}</pre>`;
  });
  const opening = '<p>Post and vote under Feedback in Ostrel.</p>';
  // Without entries the joined text is empty and gives way to the notice.
  return webPage('Feature requests', opening + (entries.join('') || '<p>No requests yet.</p>'));
}
