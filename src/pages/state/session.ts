// Who is signed in, what they have agreed to, and how far the start has come.

import type { GateFacts, SignedInUser } from '../rules/gates.ts';
import { createStore } from './store.ts';

export interface SessionState extends GateFacts {
  unverifiedEmail: string;
  /** The address in the sign-in form and in the reset form. */
  signInEmail: string;
  /** Something the person must know before signing in. */
  signInNotice: string | null;
  resetToken: string;
  /** Whoever was signed in last. What is open behind the sign-in form is theirs. */
  lastUser: SignedInUser | null;
}

export type SessionStore = ReturnType<typeof createSessionStore>;

const NOBODY = { user: null, unverifiedEmail: '', termsAttempt: 'idle' } as const;

export function createSessionStore() {
  const { set, ...store } = createStore<SessionState>({
    ...NOBODY,
    authState: 'loading',
    signInEmail: '',
    signInNotice: null,
    resetShowing: false,
    resetToken: '',
    lastUser: null,
    eulaAccepted: null,
    deviceTermsVersion: null,
    loading: true,
    connected: false,
  });
  return {
    ...store,
    /** Without an account (the service is out of reach) the known one stays. */
    signedIn(account: SignedInUser | null) {
      const user = account ?? store.get().user;
      set({ authState: 'authenticated-verified', user, lastUser: user ?? store.get().lastUser, signInNotice: null });
    },
    awaitVerification: (unverifiedEmail: string) =>
      set({ ...NOBODY, authState: 'authenticated-unverified', unverifiedEmail, loading: false }),
    signedOut: (signInNotice: string | null, signInEmail: string) =>
      set({ ...NOBODY, authState: 'unauthenticated', signInNotice, signInEmail, loading: false }),
    rememberEmail: (signInEmail: string) => set({ signInEmail }),
    openReset: (resetToken = '') => set({ resetShowing: true, resetToken }),
    closeReset: (signInNotice: string | null = null) => set({ resetShowing: false, resetToken: '', signInNotice }),
    setAgreement: (eulaAccepted: boolean, deviceTermsVersion: string | null) =>
      set({ eulaAccepted, deviceTermsVersion }),
    setTermsAttempt: (termsAttempt: SessionState['termsAttempt']) => set({ termsAttempt }),
    termsRecorded() {
      const { user } = store.get();
      set({ user: user && { ...user, terms_accepted: true } });
    },
    beginLoading: () => set({ loading: true }),
    endLoading: (connected: boolean) => set({ loading: false, connected }),
  };
}
