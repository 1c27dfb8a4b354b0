// The requests that begin, check and end this computer's sign-in. Each stores or clears the token first and then
// fans it out. An answer about a token that is no longer the stored one changes nothing.

import { fieldsOf, finiteOrNull, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type {
  Account,
  AuthCheckResult,
  Credentials,
  KnownAccount,
  SignedIn,
} from '../../../shared/requests/accounts.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { CHECK_CONNECTION, NOT_AUTHENTICATED, refusalOf } from '../refusals.ts';
import type { CallService, ServiceAnswer } from '../service-client.ts';
import type { AuthStorage } from './auth-storage.ts';
import { PLAUSIBLE_TOKEN } from './token-envelope.ts';
import type { UpdateSignOut } from './update-sign-out.ts';

/** The first page waits for the check, so a network that swallows packets must count as offline soon. */
const CHECK_TIMEOUT_MS = 8000;
const OTHERS_STILL_IN = failure('Other devices may still be signed in. Sign in and try again.');

export interface SignInDeps {
  guardedHandle: GuardedHandle;
  call: CallService;
  authStorage: AuthStorage;
  fanOut(token: string | null): void;
  updateSignOut: UpdateSignOut;
  /** Resolves when the page may be answered. */
  onAccountChecked(token: string, account: Account): Promise<unknown>;
  /** Resolves when the key store can be asked, or when the person has left it locked for long. */
  keyStoreAnswer(how?: { anew: true }): Promise<unknown>;
  lastKnown(): KnownAccount | null;
  onSignedIn(): void;
  activeOrgHeaders(): Record<string, string>;
  owesMemoryOnlyNotice(signInWasKept: boolean): boolean;
}

export function registerSignInRequests(deps: SignInDeps): void {
  const { guardedHandle, call, authStorage, fanOut, updateSignOut } = deps;
  const { endSession } = updateSignOut;

  function signOutHere(): void {
    authStorage.clearToken();
    fanOut(null);
  }

  async function checkSignIn(): Promise<AuthCheckResult> {
    await deps.keyStoreAnswer();
    await updateSignOut.run();
    const token = authStorage.loadToken();
    if (!token) return { authenticated: false, state: 'signed_out' };
    const headers = deps.activeOrgHeaders();
    const answer = await call('GET', '/auth/check', { token, headers, timeoutMs: CHECK_TIMEOUT_MS });
    if (authStorage.loadToken() !== token) return checkSignIn();

    // Only the service's own "no" signs anybody out: without a network people go on working.
    if (answer?.status === 401) {
      signOutHere();
      return { authenticated: false, state: 'invalid' };
    }
    fanOut(token);
    if (answer?.ok && answer.isJson) {
      const account = accountOf(answer.fields);
      await deps.onAccountChecked(token, account);
      if (authStorage.loadToken() !== token) return checkSignIn();
      return { ...account, authenticated: true, state: 'verified', offline: false };
    }
    const offline_reason = answer && !answer.ok ? 'server_error' : 'network';
    return { authenticated: true, state: 'offline_cached', offline: true, offline_reason, lastKnown: deps.lastKnown() };
  }

  async function adoptSession(answer: ServiceAnswer | null, whenRefused: string): Promise<Reply<SignedIn>> {
    if (!answer?.isJson) return CHECK_CONNECTION;
    const token = textOr(answer.fields.token);
    if (!answer.ok || !PLAUSIBLE_TOKEN.test(token)) return refusalOf(answer, whenRefused);

    // Whoever refused the key store at the start may want to stay signed in all the same.
    await deps.keyStoreAnswer({ anew: true });
    const before = authStorage.loadToken();
    const replaced = before === token ? null : before;
    if (replaced) updateSignOut.noteReplacing(replaced);
    const kept = authStorage.saveToken(token);
    updateSignOut.noteNewSession();
    fanOut(token);
    if (replaced) void endSession(replaced);
    const expires_at = finiteOrNull(answer.fields.expires_at);
    return { ok: true, expires_at, ...(deps.owesMemoryOnlyNotice(kept) && { memoryOnly: true }) };
  }

  guardedHandle('auth-check', checkSignIn);

  guardedHandle('auth-login', async (_, payload) => {
    const { email, password } = fieldsOf<Credentials>(payload);
    const reply = await adoptSession(await call('POST', '/auth/login', { body: { email, password } }), 'Login failed');
    if (reply.ok) deps.onSignedIn();
    return reply;
  });

  guardedHandle('auth-signup', async (_, payload) => {
    const { email, password, referralCode } = fieldsOf(payload);
    const body = { email, password, referral_code: textOrNull(referralCode) ?? undefined };
    const answer = await call('POST', '/auth/signup', { body });
    const reply = await adoptSession(answer, 'Signup failed');
    return reply.ok ? { ...reply, referral_code: textOrNull(answer?.fields.referral_code) } : reply;
  });

  guardedHandle('auth-logout', () => {
    const token = authStorage.loadToken();
    signOutHere();
    if (token) void endSession(token);
    return { ok: true };
  });

  guardedHandle('auth-sign-out-everywhere', async () => {
    const token = authStorage.loadToken();
    if (!token) return NOT_AUTHENTICATED;
    const answer = await call('POST', '/auth/sign-out-everywhere', { token });
    if (authStorage.loadToken() === token) signOutHere();
    if (answer?.ok) return { ok: true, revoked: finiteOrNull(answer.fields.revoked) ?? 0 };
    void endSession(token);
    return OTHERS_STILL_IN;
  });
}

/** Only an outright "false" closes a gate, so a service that says nothing about a matter locks nobody out. */
function accountOf(fields: PlainRecord): Account {
  return {
    ...fields,
    id: textOr(fields.id),
    user_id: textOr(fields.user_id),
    email: textOr(fields.email),
    email_verified: fields.email_verified !== false,
    terms_accepted: fields.terms_accepted !== false,
    current_terms_version: textOrNull(fields.current_terms_version),
    display_name: textOrNull(fields.display_name),
    department: textOrNull(fields.department),
    signup_origin: textOrNull(fields.signup_origin),
    first_run_pending: typeof fields.first_run_pending === 'boolean' ? fields.first_run_pending : null,
  };
}
