// Who the open library is, as the pages are told.

import type { RegistrationState } from './capabilities.ts';

export type IdentityState = 'ready' | 'absent' | 'deferred' | 'invalid' | 'refused' | 'pending' | 'error';

export interface LocationFlag {
  kind: 'library-copy' | 'identity-copy' | 'conflicting-identity' | 'inside-library' | 'contains-library';
  label: string;
}

/** Answers of the service that may change by themselves, and are therefore asked for again. */
export const RETRY_STATES = ['signed-out', 'unverified', 'no-org', 'offline', 'barred', 'unregistered'] as const;

export interface IdentityNotice {
  title: string;
  /** Paragraphs, with a blank line between them. */
  detail: string;
}

export interface LibraryIdentityView {
  /** In lower case; only when the state is "ready". */
  id: string | null;
  state: IdentityState;
  reason: string | null;
  minted: boolean;
  duplicates: readonly LocationFlag[];
  nesting: readonly LocationFlag[];
  registration: RegistrationState | null;
  notice: IdentityNotice | null;
  /** The folder to which somebody has moved the library; this one is read-only since. */
  movedTo: string | null;
}
