// Making an account, and beginning and ending its sessions.

import { textOr } from '../../shared/plain.ts';
import { type Answer, type Call, done, inSeconds, type Records, refusal, tooOften, type UserCall } from '../call.ts';
import { checkPassword, newPasswordRefusal } from '../password-check.ts';
import { emailOf, type User } from '../users.ts';

export const NOT_AN_ADDRESS = refusal(400, 'That doesn’t look like an email address.');
const WRONG_LOGIN = refusal(401, 'That email and password don’t match an account.');

function beginSession({ sessions }: Records, user: User): Answer {
  // The expiry is the one for a session that isn't used again; later use moves it.
  const { token, expiresAt } = sessions.begin(user.id);
  return done({ token, expires_at: inSeconds(expiresAt) });
}

/** The new user is signed in at once, and verified later. */
export async function signUp(records: Records, { body, sender }: Call): Promise<Answer> {
  const { users, codes, limits, hasher } = records;
  const email = emailOf(body.email);
  const password = textOr(body.password);
  if (!email) return NOT_AN_ADDRESS;
  const unfit = newPasswordRefusal(password);
  if (unfit) return unfit;
  // Taken after the checks of the input, so a mistyped form doesn't count against the sender, and
  // before the hash, so a refused sender costs no hashing.
  const waitMs = limits.signUps.take(sender);
  if (waitMs > 0) return tooOften('new accounts', waitMs);

  // Awaited out here because the callback of atomically is synchronous.
  const passwordHash = await hasher.hash(password);
  return records.atomically(() => {
    const user = users.add(email, passwordHash);
    // Two sign-ups for one address may both get as far as the hash; the second to add its user
    // ends here.
    if (!user) return refusal(409, 'There’s already an account for that email. Sign in instead.');
    // The new user is already added, so isOnly holds for the very first account. A letter that
    // can't be sent throws inside the atomic step, which takes the user back out.
    if (records.forOnePerson && users.isOnly(user.id)) users.markVerified(user.id);
    else codes.send('verify', user);
    return beginSession(records, user);
  });
}

export async function logIn(records: Records, { body, sender }: Call): Promise<Answer> {
  const email = emailOf(body.email);
  if (!email) return NOT_AN_ADDRESS;
  // One refusal serves for an unknown address and a wrong password, so this answer doesn't give
  // away which it was.
  const checked = await checkPassword(records, { email, password: textOr(body.password), sender }, WRONG_LOGIN);
  return 'refused' in checked ? checked.refused : beginSession(records, checked.user);
}

export function logOut({ sessions }: Records, { session }: UserCall): Answer {
  sessions.end(session);
  return done();
}

export function signOutOthers({ sessions }: Records, { session }: UserCall): Answer {
  // The session that asks is kept and isn't counted.
  return done({ revoked: sessions.endOthers(session) });
}

export function signOutEverywhere({ sessions }: Records, { user }: UserCall): Answer {
  // Here the caller's own session ends too and is part of the count.
  return done({ revoked: sessions.endAll(user.id) });
}
