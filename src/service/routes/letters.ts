// What is proved by a letter: that an address is the user's, and that its owner may set a new password.
// Asking for a letter is answered the same whether or not the address has an account.

import { textOr } from '../../shared/plain.ts';
import { type Answer, type Call, done, type Records, refusal, tooOften } from '../call.ts';
import type { CodeKind } from '../outbox.ts';
import { newPasswordRefusal } from '../password-check.ts';
import { emailOf } from '../users.ts';
import { NOT_AN_ADDRESS } from './sign-in.ts';

const BAD_RESET_TOKEN = refusal(400, 'invalid_or_expired_token');

function sendLetter({ users, codes, limits }: Records, { body, sender }: Call, kind: CodeKind): Answer {
  const email = emailOf(body.email);
  if (!email) return NOT_AN_ADDRESS;
  const letter = `${kind} ${email}`;
  const waitMs =
    limits.lettersPerSender.take(sender) || limits.lettersPerMinute.take(letter) || limits.lettersPerHour.take(letter);
  if (waitMs > 0) return tooOften('requests', waitMs);

  const user = users.byEmail(email);
  if (user && (kind === 'reset' || user.emailVerifiedAt === null)) codes.send(kind, user);
  return done();
}

export const resendVerification = (records: Records, call: Call): Answer => sendLetter(records, call, 'verify');
export const requestPasswordReset = (records: Records, call: Call): Answer => sendLetter(records, call, 'reset');

export function verifyEmail({ users, codes }: Records, { body }: Call): Answer {
  const user = users.byEmail(emailOf(body.email));
  const outcome = user && codes.tryVerifyCode(user.id, textOr(body.code));
  if (outcome === 'wrong') return refusal(400, 'That code isn’t right. Check it and try again.');
  if (!user || outcome === 'over') return refusal(410, 'That code has expired. Ask for a new one.');
  users.markVerified(user.id);
  return done();
}

export async function resetPassword(records: Records, { body }: Call): Promise<Answer> {
  const { users, codes, sessions, limits, hasher } = records;
  const token = textOr(body.token);
  const password = textOr(body.new_password);
  if (!codes.resetTokenOwner(token)) return BAD_RESET_TOKEN;
  const unfit = newPasswordRefusal(password);
  if (unfit) return unfit;

  const passwordHash = await hasher.hash(password);
  return records.atomically(() => {
    // Asked again, because another call may have spent the token during the hash.
    const userId = codes.resetTokenOwner(token);
    const user = userId && users.byId(userId);
    if (!user) return BAD_RESET_TOKEN;
    users.setPasswordHash(user.id, passwordHash);
    sessions.endAll(user.id);
    codes.drop({ userId: user.id, kind: 'reset' });
    limits.wrongPasswords.forgive(user.email);
    return done();
  });
}
