// Requests about the account. Pages never talk to the service and never see the token.

import type { CapabilitiesView } from '../capabilities.ts';
import type { Reply } from '../reply.ts';
import type { OrganisationRequests, OrgPickerSnapshot, ProofView } from './organisations.ts';

/** The account as the service describes it. */
export interface Account {
  id: string;
  user_id: string;
  email: string;
  email_verified: boolean;
  terms_accepted: boolean;
  current_terms_version: string | null;
  display_name: string | null;
  department: string | null;
  signup_origin: string | null;
  /** Null when the service did not say. */
  first_run_pending: boolean | null;
}

/** The person, as far as they sign their work. It is remembered with the sign-in, for starts without the service. */
export type KnownAccount = Pick<Account, 'id' | 'user_id' | 'email' | 'display_name' | 'department'>;

/** "verified" means that the service knows the token; whether it knows the address is `email_verified`. */
export type AuthCheckResult =
  | ({ authenticated: true; state: 'verified'; offline: false } & Account)
  | OfflineSignIn
  | { authenticated: false; state: 'signed_out' | 'invalid' };

export interface OfflineSignIn {
  authenticated: true;
  state: 'offline_cached';
  offline: true;
  offline_reason: 'server_error' | 'network';
  /** Null when the service has not yet said whose sign-in this is. */
  lastKnown: KnownAccount | null;
}

export interface Credentials {
  email: string;
  password: string;
}

export interface SignedIn {
  /** Seconds since 1970. */
  expires_at: number | null;
  /** Set the first time a sign-in could not be stored safely: tell the person that the next start will ask again. */
  memoryOnly?: true;
}

/** One verifies an address, the other replaces a forgotten password. */
export type LetterKind = 'verify' | 'reset';

export type Profile = Pick<Account, 'display_name' | 'department'>;

export interface ManagedField {
  key: string;
  locked: boolean;
  value: unknown;
  source?: 'org' | 'library';
  blank?: boolean;
  orgName?: string | null;
}

/** The settings that an organisation fixes for its members, by preference path. */
export interface ManagedSettingsView {
  orgId: string | null;
  orgName: string | null;
  fields: Readonly<Record<string, ManagedField>>;
}

interface SignInRequests {
  'auth-check': { args: []; reply: AuthCheckResult };
  'auth-login': { args: [Credentials]; reply: Reply<SignedIn> };
  'auth-signup': {
    args: [Credentials & { referralCode?: string }];
    reply: Reply<SignedIn & { referral_code: string | null }>;
  };
  'auth-logout': { args: []; reply: { ok: true } };
  'auth-sign-out-others': { args: []; reply: Reply<{ revoked: number }> };
  /** Signs this computer out whatever it answers, so its `error` has to outlive the screen that asked. */
  'auth-sign-out-everywhere': { args: []; reply: Reply<{ revoked: number }> };
}

interface UpkeepRequests {
  'auth-verify-email': { args: [{ email: string; code: string }]; reply: Reply<unknown, { expired?: true }> };
  'auth-resend-verification': { args: [{ email: string }]; reply: Reply<{ rateLimited?: true }> };
  /** The letter, when the service runs on this computer for its own user; null when none waits. */
  'auth-waiting-letter': { args: [{ email: string; kind: LetterKind }]; reply: Reply<{ letter: string | null }> };
  'auth-request-password-reset': { args: [{ email: string }]; reply: Reply };
  'auth-reset-password': { args: [{ token: string; newPassword: string }]; reply: Reply<unknown, { expired?: true }> };
  'auth-change-password': { args: [{ currentPassword: string; newPassword: string }]; reply: Reply };
  'auth-update-profile': { args: [{ displayName?: string | null; department?: string | null }]; reply: Reply<Profile> };
  'terms-accept': {
    args: [];
    reply: Reply<{ accepted_terms_version: string | null; accepted_terms_at: number | null }>;
  };
}

export type AccountRequests = SignInRequests & UpkeepRequests & OrganisationRequests;

export interface AccountEvents {
  'auth-required': Record<string, never>;
  'library-capabilities-changed': CapabilitiesView;
  'org-picker-changed': OrgPickerSnapshot;
  'managed-settings-changed': ManagedSettingsView;
  'library-proof-changed': ProofView;
}
