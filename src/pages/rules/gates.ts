// What stands between the user and the app. The first gate that holds is the one that shows.

import type { Account, KnownAccount } from '../../shared/requests/accounts.ts';
import { TERMS_VERSION } from '../../shared/terms.ts';

export type Gate = 'checking' | 'agreement' | 'sign-in' | 'reset' | 'verify' | 'terms' | 'connection';

export type AuthState = 'loading' | 'unauthenticated' | 'authenticated-unverified' | 'authenticated-verified';

export type SignedInUser = KnownAccount & Partial<Account>;

export interface GateFacts {
  authState: AuthState;
  /** As the service last described it. After a start without the service only the person is known. */
  user: SignedInUser | null;
  /** Shows in place of the sign-in form. */
  resetShowing: boolean;
  /** Null until this computer's record is read. */
  eulaAccepted: boolean | null;
  deviceTermsVersion: string | null;
  /** Of recording on the account what was accepted on this computer. */
  termsAttempt: 'idle' | 'running' | 'over';
  loading: boolean;
  /** The main process has answered, and the library was asked for. */
  connected: boolean;
}

/** Whoever has just agreed to these very terms on this computer is not asked again for the account. */
export function shouldAutoAcceptTerms({ user, deviceTermsVersion, termsAttempt }: GateFacts): boolean {
  const areSameTerms = deviceTermsVersion === TERMS_VERSION && user?.current_terms_version === TERMS_VERSION;
  return user?.terms_accepted === false && areSameTerms && termsAttempt !== 'over';
}

export function pageGate(session: GateFacts): Gate | null {
  const { eulaAccepted, authState, user, resetShowing, loading, connected } = session;
  if (eulaAccepted === false) return 'agreement';
  if (eulaAccepted === null || authState === 'loading') return 'checking';
  if (authState === 'unauthenticated') return resetShowing ? 'reset' : 'sign-in';
  if (authState === 'authenticated-unverified') return 'verify';
  if (user?.terms_accepted === false && !shouldAutoAcceptTerms(session)) return 'terms';
  return loading || connected ? null : 'connection';
}

/** The user can work: no gate stands and the library has been asked for. */
export function isReady(session: GateFacts): boolean {
  return pageGate(session) === null && !session.loading;
}
