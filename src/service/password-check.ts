// The two questions about a password: will it do as a new one, and is it this account's.

import { MAX_PASSWORD_LENGTH, MIN_PASSWORD_LENGTH } from '../shared/account-rules.ts';
import { type Answer, type Records, refusal, tooOften } from './call.ts';
import type { User } from './users.ts';

export function newPasswordRefusal({ length }: string): Answer | null {
  if (length < MIN_PASSWORD_LENGTH) return refusal(400, `Password must be at least ${MIN_PASSWORD_LENGTH} characters`);
  if (length > MAX_PASSWORD_LENGTH) return refusal(400, `Password must be at most ${MAX_PASSWORD_LENGTH} characters`);
  return null;
}

interface Guess {
  email: string;
  password: string;
  sender: string;
}

/** Every route that takes a password asks here, so that they share one count of wrong ones. */
export async function checkPassword(
  { users, limits, hasher }: Records,
  { email, password, sender }: Guess,
  whenWrong: Answer,
): Promise<{ user: User } | { refused: Answer }> {
  // Counted before the slow hash and forgiven after it; else a thousand guesses sent at once would all get in.
  const waitMs = limits.wrongPasswords.take(email, sender);
  if (waitMs > 0) return { refused: tooOften('incorrect passwords', waitMs) };

  const storedHash = users.byEmail(email)?.passwordHash ?? null;
  const matches = await hasher.matches(password, storedHash);
  // A reset that finished meanwhile has ended all sessions; the old password must not begin one more.
  const user = users.byEmail(email);
  if (!matches || user?.passwordHash !== storedHash) return { refused: whenWrong };

  limits.wrongPasswords.forgive(email);
  return { user };
}
