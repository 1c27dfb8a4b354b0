// The public board of feature requests. A post is unseen, and takes no votes, until whoever runs the service publishes it.

import { randomUUID } from 'node:crypto';
import { type BoardRequest, sortBoardRequests } from '../shared/requests/board.ts';
import type { Database } from './database.ts';

export type Board = ReturnType<typeof createBoard>;

const PUBLISHED = `
  SELECT id, text AS title, status, count(userId) AS vote_count, ifnull(max(userId = ?), 0) AS voted
  FROM boardRequest LEFT JOIN vote ON requestId = id WHERE published GROUP BY id`;

const wording = (text: string) => text.toLowerCase().replace(/\s/g, '');

export function createBoard(db: Database) {
  function published(userId: string | null): BoardRequest[] {
    const rows = db.all<Omit<BoardRequest, 'has_voted'> & { voted: number }>(PUBLISHED, userId);
    return sortBoardRequests(rows.map(({ voted, ...request }) => ({ ...request, has_voted: voted === 1 })));
  }

  const addVote = (id: string, userId: string) => db.run('INSERT OR IGNORE INTO vote VALUES (?, ?)', id, userId);

  return {
    published,
    /** What is on the board already gets the poster's vote instead. */
    post(text: string, userId: string): 'merged' | 'queued' {
      const same = published(userId).find(({ title }) => wording(title) === wording(text));
      if (same) addVote(same.id, userId);
      else db.run("INSERT INTO boardRequest VALUES (?, ?, 'open', 0)", randomUUID(), text);
      return same ? 'merged' : 'queued';
    },
    /** Null for a request that is not on the board. */
    toggleVote(id: string, userId: string): { vote_count: number; voted: boolean } | null {
      if (!db.one('SELECT id FROM boardRequest WHERE id = ? AND published', id)) return null;
      const voted = db.run('DELETE FROM vote WHERE requestId = ? AND userId = ?', id, userId) === 0;
      if (voted) addVote(id, userId);
      const votes = db.one<{ count: number }>('SELECT count(*) AS count FROM vote WHERE requestId = ?', id);
      return { vote_count: votes?.count ?? 0, voted };
    },
  };
}
