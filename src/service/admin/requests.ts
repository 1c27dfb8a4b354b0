// What waits for the board of feature requests, publishing it, and taking it away.

import { isOneOf } from '../../shared/plain.ts';
import { BOARD_STATUSES } from '../../shared/requests/board.ts';
import { shortId } from '../../shared/service-ids.ts';
import { refused } from './named.ts';
import type { Command } from './order.ts';

interface Posted {
  id: string;
  text: string;
  status: string;
  published: number;
}

function listed(heading: string, posts: Posted[]): string[] {
  // Line breaks in a request become single spaces, so each request takes one line of the list. The
  // status is shown only for published ones.
  const line = ({ id, text, status, published }: Posted) =>
    `  ${shortId(id)}  ${published ? `[${status}] ` : ''}${text.replace(/\s+/g, ' ')}`;
  return [heading, ...(posts.length > 0 ? posts.map(line) : ['  nothing'])];
}

export const reviewRequests: Command = ({ db }, given?: string, status?: string) => {
  const posts = db.all<Posted>('SELECT id, text, status, published FROM boardRequest ORDER BY rowid');
  if (given === undefined) {
    // `groupBy` turns the numbers 0 and 1 into keys, and makes no key for a group without
    // requests, hence the empty defaults. Both groups keep the order of the query.
    const { 0: waiting = [], 1: published = [] } = Object.groupBy(posts, ({ published }) => published);
    return [...listed('Waiting:', waiting), ...listed('Published:', published)];
  }
  // A short id that two requests share matches both and is refused, so nothing is removed or
  // published on a guess.
  const [post, ...others] = posts.filter(({ id }) => id === given || shortId(id) === given);
  if (!post || others.length > 0) throw refused(`“${given}” is not the id of one request. See “requests”.`);
  if (status === 'remove') {
    db.run('DELETE FROM boardRequest WHERE id = ?', post.id);
    return [`Request ${shortId(post.id)} is gone, with its votes.`];
  }
  // An id without a status ends here too, and the refusal lists the words to choose from.
  if (!isOneOf(BOARD_STATUSES, status)) throw refused(`Say ${BOARD_STATUSES.join(', ')} or remove.`);
  db.run('UPDATE boardRequest SET status = ?, published = 1 WHERE id = ?', status, post.id);
  return [`Request ${shortId(post.id)} is on the board as ${status}.`];
};
