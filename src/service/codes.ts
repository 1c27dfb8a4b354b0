// The two secrets that travel by letter: the code that verifies an address, and the token that resets a password.

import { createHmac, randomInt } from 'node:crypto';
import type { Database } from './database.ts';
import type { CodeKind, CodeOwner, Deliver } from './outbox.ts';
import { randomToken } from './sessions.ts';
import type { User } from './users.ts';

/** A person passes them on, who may not be there when they are asked for. */
const LIFE_MS = 24 * 3_600_000;

const KINDS = Object.freeze({
  verify: {
    tries: 5,
    draw: () => String(randomInt(1_000_000)).padStart(6, '0'),
    subject: 'Your Ostrel verification code',
    text: (code: string) => `Type this code into Ostrel within a day:\n\n${code}`,
  },
  reset: {
    tries: 1,
    draw: randomToken,
    subject: 'Reset your Ostrel password',
    text: (token: string) =>
      `Open this link within a day:\n\nostrel://reset?token=${token}\n\nOr choose “I have my token” and paste:\n\n${token}`,
  },
});

export interface CodesDeps {
  db: Database;
  now(): number;
  key: Buffer;
  deliver: Deliver;
  withdraw(owner: CodeOwner): void;
}

export type Codes = ReturnType<typeof createCodes>;

export function createCodes({ db, now, key, deliver, withdraw }: CodesDeps) {
  // Keyed, so comparing these hashes in ordinary time tells a guesser nothing.
  const hashOf = (secret: string) => createHmac('sha256', key).update(secret).digest('hex');

  /** Replaces the code of that kind that was under way, unless the new one cannot be delivered. */
  function send(kind: CodeKind, user: User): void {
    const { tries, draw, subject, text } = KINDS[kind];
    const secret = draw();
    db.atomically(() => {
      const replace = 'REPLACE INTO code (userId, kind, hash, expiresAt, triesLeft) VALUES (?, ?, ?, ?, ?)';
      db.run(replace, user.id, kind, hashOf(secret), now() + LIFE_MS, tries);
      deliver({ userId: user.id, kind, to: user.email, subject, text: text(secret) });
    });
  }

  function drop(owner: CodeOwner): void {
    db.run('DELETE FROM code WHERE userId = ? AND kind = ?', owner.userId, owner.kind);
    withdraw(owner);
  }

  /** A right code stays right until it is over, so that an answer lost on the way can be asked for again. */
  function tryVerifyCode(userId: string, code: string): 'right' | 'wrong' | 'over' {
    const owner: CodeOwner = { userId, kind: 'verify' };
    const living = `SELECT * FROM code WHERE userId = ? AND kind = 'verify' AND expiresAt > ?`;
    const stored = db.one<{ hash: string; triesLeft: number }>(living, userId, now());
    if (!stored) return 'over';
    if (stored.hash === hashOf(code)) {
      withdraw(owner);
      return 'right';
    }
    if (stored.triesLeft <= 1) {
      drop(owner);
      return 'over';
    }
    db.run(`UPDATE code SET triesLeft = triesLeft - 1 WHERE userId = ? AND kind = 'verify'`, userId);
    return 'wrong';
  }

  /** The id of the user whose password this token may reset. */
  function resetTokenOwner(token: string): string | null {
    const living = `SELECT userId FROM code WHERE hash = ? AND kind = 'reset' AND expiresAt > ?`;
    return db.one<CodeOwner>(living, hashOf(token), now())?.userId ?? null;
  }

  const sweep = () => db.all<CodeOwner>('SELECT userId, kind FROM code WHERE expiresAt <= ?', now()).forEach(drop);

  return { send, drop, tryVerifyCode, resetTokenOwner, sweep };
}
