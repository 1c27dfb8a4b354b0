// The accounts. Every user is born with a personal organisation that has the user's own id.

import { randomUUID } from 'node:crypto';
import type { Database } from './database.ts';

export interface User {
  id: string;
  email: string;
  emailVerifiedAt: number | null;
  passwordHash: string;
  displayName: string | null;
  department: string | null;
  signupOrigin: 'self' | 'invite';
  termsVersion: string | null;
  termsAcceptedAt: number | null;
  hadPersonalLibrary: 0 | 1;
}

export type Users = ReturnType<typeof createUsers>;

/**
 * Seven days, or 604,800,000 ms, counted from `createdAt` by `sweep`.
 */
const UNVERIFIED_LIFE_MS = 7 * 24 * 3_600_000;
const MAX_EMAIL_LENGTH = 254;
/**
 * One @ with something on both sides, and no whitespace or control characters. `a@b` passes, since
 * no dot is asked for; `a@b@c` doesn't.
 */
const EMAIL = /^[^\s@\p{C}]+@[^\s@\p{C}]+$/u;

/** An address in the one spelling that is stored, or null when the value is none. */
export function emailOf(value: unknown): string | null {
  // Anything but a string becomes the empty text, which the pattern refuses. Trimming comes before
  // the length check, so outer spaces don't count: ` A@B ` gives `a@b`.
  const email = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return email.length <= MAX_EMAIL_LENGTH && EMAIL.test(email) ? email : null;
}

export function createUsers(db: Database, now: () => number) {
  const byId = (id: string) => db.one<User>('SELECT * FROM user WHERE id = ?', id);
  const byEmail = (email: string | null) => db.one<User>('SELECT * FROM user WHERE email = ?', email);

  /** Null when the address is taken. */
  function add(email: string, passwordHash: string): User | null {
    // The check and the three inserts are one transaction, so a user never exists without the
    // personal organisation and its owner row.
    return db.atomically(() => {
      if (byEmail(email)) return null;
      const id = randomUUID();
      // An open invite only decides `signupOrigin` here. It isn't used up, and no membership comes
      // from it.
      const invited = db.one('SELECT 1 FROM invite WHERE email = ? AND expiresAt > ?', email, now());
      const insertUser = 'INSERT INTO user (id, email, passwordHash, signupOrigin, createdAt) VALUES (?, ?, ?, ?, ?)';
      db.run(insertUser, id, email, passwordHash, invited ? 'invite' : 'self', now());
      db.run(`INSERT INTO org (id, name, personal) VALUES (?, 'Personal', TRUE)`, id);
      db.run(`INSERT INTO member (orgId, userId, role) VALUES (?, ?, 'owner')`, id, id);
      return byId(id);
    });
  }

  return {
    // Looks for anybody else, so it is also true when there are no users at all.
    isOnly: (id: string) => db.one('SELECT 1 FROM user WHERE id != ?', id) === null,
    byId,
    byEmail,
    add,
    markVerified(id: string): void {
      // Verifying again keeps the first time, because `ifnull` writes the new one only over null.
      db.run('UPDATE user SET emailVerifiedAt = ifnull(emailVerifiedAt, ?) WHERE id = ?', now(), id);
    },
    setPasswordHash(id: string, passwordHash: string): void {
      db.run('UPDATE user SET passwordHash = ? WHERE id = ?', passwordHash, id);
    },
    setProfile(id: string, displayName: string | null, department: string | null): void {
      db.run('UPDATE user SET displayName = ?, department = ? WHERE id = ?', displayName, department, id);
    },
    /** Anybody can sign up under any address, so an account that nobody verifies is forgotten once no code waits. */
    sweep(): void {
      // An account exactly seven days old is already included. Any row in `code` for the user
      // keeps the account for now, and a later sweep looks again.
      const stale = `
        SELECT id FROM user WHERE emailVerifiedAt IS NULL AND createdAt <= ?
        AND NOT EXISTS (SELECT 1 FROM code WHERE userId = user.id)`;
      db.atomically(() => {
        for (const { id } of db.all<{ id: string }>(stale, now() - UNVERIFIED_LIFE_MS)) {
          // The personal organisation shares the user's id, so this removes that one and no
          // organisation that the user founded, whose id is random.
          db.run('DELETE FROM org WHERE id = ?', id);
          db.run('DELETE FROM user WHERE id = ?', id);
        }
      });
    },
    acceptTerms(id: string, version: string, at: number): void {
      db.run('UPDATE user SET termsVersion = ?, termsAcceptedAt = ? WHERE id = ?', version, at, id);
    },
  };
}
