// What a signed-in user reads and changes about their own account.

import { replaceInvisible } from '../../shared/invisible.ts';
import { textOr } from '../../shared/plain.ts';
import type { Account } from '../../shared/requests/accounts.ts';
import { TERMS_VERSION } from '../../shared/terms.ts';
import { type Answer, done, inSeconds, type Records, refusal, type UserCall } from '../call.ts';
import { checkPassword, newPasswordRefusal } from '../password-check.ts';

const MAX_PROFILE_LENGTH = 80;
/** Not 401: that would say that the session is over. */
const WRONG_PASSWORD = refusal(403, 'That isn’t your current password.');

export function describeAccount(_: Records, { user }: UserCall): Answer {
  const account: Account = {
    id: user.id,
    user_id: user.id,
    email: user.email,
    email_verified: user.emailVerifiedAt !== null,
    terms_accepted: user.termsVersion === TERMS_VERSION,
    current_terms_version: TERMS_VERSION,
    display_name: user.displayName,
    department: user.department,
    signup_origin: user.signupOrigin,
    first_run_pending: user.signupOrigin === 'self' && !user.hadPersonalLibrary,
  };
  return { status: 200, body: account };
}

export function acceptTerms({ users, now }: Records, { user }: UserCall): Answer {
  // The record is of the first time that this version was agreed to.
  const at = (user.termsVersion === TERMS_VERSION && user.termsAcceptedAt) || now();
  users.acceptTerms(user.id, TERMS_VERSION, at);
  return done({ accepted_terms_version: TERMS_VERSION, accepted_terms_at: inSeconds(at) });
}

/** Left out keeps the stored text, null or blank clears it; undefined answers a value that will not do. */
function profileText(given: unknown, stored: string | null): string | null | undefined {
  if (given === undefined) return stored;
  if (given === null) return null;
  if (typeof given !== 'string') return undefined;
  const text = replaceInvisible(given.replace(/[\s\p{Cc}]+/gu, ' '), '').trim();
  return text.length > MAX_PROFILE_LENGTH ? undefined : text || null;
}

export function updateProfile({ users }: Records, { user, body }: UserCall): Answer {
  const displayName = profileText(body.display_name, user.displayName);
  const department = profileText(body.department, user.department);
  if (displayName === undefined || department === undefined) {
    return refusal(400, `A name or department can be up to ${MAX_PROFILE_LENGTH} characters of text.`);
  }
  users.setProfile(user.id, displayName, department);
  return done({ display_name: displayName, department });
}

/** Other devices stay signed in; ending their sessions is a choice of its own. */
export async function changePassword(records: Records, { user, body, sender }: UserCall): Promise<Answer> {
  const { users, codes, hasher } = records;
  const newPassword = textOr(body.new_password);
  const unfit = newPasswordRefusal(newPassword);
  if (unfit) return unfit;
  const guess = { email: user.email, password: textOr(body.current_password), sender };
  const checked = await checkPassword(records, guess, WRONG_PASSWORD);
  if ('refused' in checked) return checked.refused;

  const passwordHash = await hasher.hash(newPassword);
  return records.atomically(() => {
    if (users.byId(user.id)?.passwordHash !== checked.user.passwordHash) return WRONG_PASSWORD;
    users.setPasswordHash(user.id, passwordHash);
    codes.drop({ userId: user.id, kind: 'reset' });
    return done();
  });
}
