// Who is signed in. Only a token's hash is stored, so a copy of the database signs nobody in.

import { createHash, randomBytes } from 'node:crypto';
import type { Database } from './database.ts';

const HOUR_MS = 3_600_000;
const IDLE_LIFE_MS = 90 * 24 * HOUR_MS;
/** Every window focus uses the session; noting each use would cost a flush to disk. */
const NOTE_USE_EVERY_MS = HOUR_MS;

export interface Session {
  tokenHash: string;
  userId: string;
  lastUsedAt: number;
}

export type Sessions = ReturnType<typeof createSessions>;

export const randomToken = (): string => randomBytes(32).toString('base64url');
const hashOf = (token: string) => createHash('sha256').update(token).digest('hex');

export function createSessions(db: Database, now: () => number) {
  return {
    begin(userId: string): { token: string; expiresAt: number } {
      const token = randomToken();
      const insert = 'INSERT INTO session (tokenHash, userId, createdAt, lastUsedAt) VALUES (?, ?, ?, ?)';
      db.run(insert, hashOf(token), userId, now(), now());
      return { token, expiresAt: now() + IDLE_LIFE_MS };
    },

    /** The living session of a token; using it keeps it alive. */
    resume(token: string): Session | null {
      const living = 'SELECT * FROM session WHERE tokenHash = ? AND lastUsedAt > ?';
      const session = db.one<Session>(living, hashOf(token), now() - IDLE_LIFE_MS);
      if (session && now() - session.lastUsedAt >= NOTE_USE_EVERY_MS) {
        db.run('UPDATE session SET lastUsedAt = ? WHERE tokenHash = ?', now(), session.tokenHash);
      }
      return session;
    },

    end: ({ tokenHash }: Session) => db.run('DELETE FROM session WHERE tokenHash = ?', tokenHash),
    endOthers: ({ userId, tokenHash }: Session) =>
      db.run('DELETE FROM session WHERE userId = ? AND tokenHash != ?', userId, tokenHash),
    endAll: (userId: string) => db.run('DELETE FROM session WHERE userId = ?', userId),
    sweep: () => db.run('DELETE FROM session WHERE lastUsedAt <= ?', now() - IDLE_LIFE_MS),
  };
}
