// The account requests that leave this computer's sign-in as it is. The service judges what the page sent.

import { fieldsOf, finiteOrNull, type PlainRecord, textOrNull } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { Profile } from '../../../shared/requests/accounts.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { CHECK_CONNECTION, NETWORK_ERROR, NOT_AUTHENTICATED, refusalOf } from '../refusals.ts';
import type { CallService } from '../service-client.ts';

const CODE_EXPIRED = 'That code has expired — hit Resend to get a new one';
const LINK_EXPIRED = 'That reset link is invalid or has expired. Request a fresh one from the sign-in screen.';

/** An address is verified and a password reset by what the letter holds; these calls carry no sign-in token. */
export function registerLetterRequests(guardedHandle: GuardedHandle, call: CallService): void {
  guardedHandle('auth-verify-email', async (_, payload) => {
    const { email, code } = fieldsOf(payload);
    const answer = await call('POST', '/auth/verify-email', { body: { email, code } });
    // No answer and an answer that is not JSON count alike. Without this, a web page sent with
    // status 200 by something in between would read as a verified address.
    if (!answer?.isJson) return CHECK_CONNECTION;
    // Has to come before the general refusal, so that the page can tell a used-up code from a
    // wrong one by `expired` and not by the words.
    if (answer.status === 410) return { ...failure(CODE_EXPIRED), expired: true };
    return answer.ok ? { ok: true } : refusalOf(answer, 'Verification failed');
  });

  guardedHandle('auth-resend-verification', async (_, payload) => {
    const answer = await call('POST', '/auth/resend-verification', { body: { email: fieldsOf(payload).email } });
    if (!answer?.isJson) return CHECK_CONNECTION;
    // Not a failure for the page: the flag alone says that the service held the request back.
    if (answer.status === 429) return { ok: true, rateLimited: true };
    return answer.ok ? { ok: true } : refusalOf(answer, 'Resend failed');
  });

  guardedHandle('auth-request-password-reset', async (_, payload) => {
    const answer = await call('POST', '/auth/request-password-reset', { body: { email: fieldsOf(payload).email } });
    if (!answer) return CHECK_CONNECTION;
    // Here a 429 looks the same as success, without the flag that resending a code has.
    return answer.ok || answer.status === 429 ? { ok: true } : refusalOf(answer, 'Request failed');
  });

  guardedHandle('auth-reset-password', async (_, payload) => {
    const { token, newPassword } = fieldsOf(payload);
    const answer = await call('POST', '/auth/reset-password', { body: { token, new_password: newPassword } });
    if (!answer) return CHECK_CONNECTION;
    if (answer.ok) return { ok: true };
    // Goes by the error's name and not the status, so other refusals, such as of the new password,
    // keep their own message.
    if (answer.fields.error === 'invalid_or_expired_token') return { ...failure(LINK_EXPIRED), expired: true };
    return refusalOf(answer, 'Password reset failed');
  });
}

/**
 * `loadToken` gives null when nobody is signed in. `noteProfile` gets the token that the change
 * was made with, beside the profile that came of it.
 */
export interface UpkeepDeps {
  guardedHandle: GuardedHandle;
  call: CallService;
  loadToken(): string | null;
  noteProfile(token: string, profile: Profile): void;
}

export function registerUpkeepRequests({ guardedHandle, call, loadToken, noteProfile }: UpkeepDeps): void {
  // The one way to the service for the requests below. `read` picks the reply's fields and runs
  // only on an ok answer, so a refused or lost request reports no change and notes no profile.
  async function askAsUser<Good>(
    ask: { method?: 'PATCH'; path: string; body?: PlainRecord; whenRefused: string },
    read: (fields: PlainRecord, token: string) => Good,
  ): Promise<Reply<Good>> {
    // Loaded anew for each request, so a login or logout in between counts at once. `read` gets
    // this same token, even if another has been stored during the call.
    const token = loadToken();
    if (!token) return NOT_AUTHENTICATED;
    const answer = await call(ask.method ?? 'POST', ask.path, { token, body: ask.body });
    if (!answer) return NETWORK_ERROR;
    return answer.ok ? { ok: true, ...read(answer.fields, token) } : refusalOf(answer, ask.whenRefused);
  }

  guardedHandle('auth-change-password', (_, payload) => {
    const { currentPassword, newPassword } = fieldsOf(payload);
    const body = { current_password: currentPassword, new_password: newPassword };
    // There is nothing to read from the answer, so the reply is just `ok: true`.
    return askAsUser({ path: '/auth/change-password', body, whenRefused: 'Password change failed' }, () => ({}));
  });

  guardedHandle('auth-update-profile', (_, payload) => {
    const { displayName, department } = fieldsOf(payload);
    // Passed on unchecked, because undefined and null differ here: a field that is left out stays
    // as it was, and null clears it.
    const body = { display_name: displayName, department };
    return askAsUser(
      { method: 'PATCH', path: '/auth/update-profile', body, whenRefused: 'Profile update failed' },
      (fields, token) => {
        // Taken from the answer and not from the payload, since the service may have tidied the
        // name or kept a field that was not sent.
        const profile = { display_name: textOrNull(fields.display_name), department: textOrNull(fields.department) };
        noteProfile(token, profile);
        return profile;
      },
    );
  });

  // A missing version or time becomes null and the agreement still counts as made, because the
  // service answered ok.
  guardedHandle('terms-accept', () =>
    askAsUser({ path: '/terms/accept', whenRefused: 'Could not record agreement' }, (fields) => ({
      accepted_terms_version: textOrNull(fields.accepted_terms_version),
      accepted_terms_at: finiteOrNull(fields.accepted_terms_at),
    })),
  );

  // An ok answer without a usable number is reported as 0 sessions revoked.
  guardedHandle('auth-sign-out-others', () =>
    askAsUser({ path: '/auth/sign-out-others', whenRefused: 'Sign-out failed' }, (fields) => ({
      revoked: finiteOrNull(fields.revoked) ?? 0,
    })),
  );
}
