// What stands between the user and the app. The first gate that holds is the one that shows.

import { TERMS_VERSION } from '../../shared/terms.ts';
import type { SessionState } from '../state/session.ts';

export type Gate = 'checking' | 'agreement' | 'sign-in' | 'reset' | 'verify' | 'terms' | 'connection';

/** Whoever has just agreed to these very terms on this computer is not asked again for the account. */
export function shouldAutoAcceptTerms({ user, deviceTermsVersion, termsAttempt }: SessionState): boolean {
  const areSameTerms = deviceTermsVersion === TERMS_VERSION && user?.current_terms_version === TERMS_VERSION;
  return user?.terms_accepted === false && areSameTerms && termsAttempt !== 'over';
}

export function pageGate(session: SessionState): Gate | null {
  const { eulaAccepted, authState, user, resetShowing, loading, connected } = session;
  if (eulaAccepted === false) return 'agreement';
  if (eulaAccepted === null || authState === 'loading') return 'checking';
  if (authState === 'unauthenticated') return resetShowing ? 'reset' : 'sign-in';
  if (authState === 'authenticated-unverified') return 'verify';
  if (user?.terms_accepted === false && !shouldAutoAcceptTerms(session)) return 'terms';
  return loading || connected ? null : 'connection';
}

/** The user can work: no gate stands and the library has been asked for. */
export function isReady(session: SessionState): boolean {
  return pageGate(session) === null && !session.loading;
}
