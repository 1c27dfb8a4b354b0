// Requests about the account and its organisations. Pages never talk to the service and never see the token.

import type { CapabilitiesView, OrgRole } from '../capabilities.ts';
import type { Failure, Reply } from '../reply.ts';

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
  first_run_pending: boolean;
}

type NoAccount = { [Field in keyof Account]?: undefined };

/** "verified" means that the service knows the token; whether it knows the address is `email_verified`. */
export type AuthCheckResult =
  | ({ authenticated: true; state: 'verified'; offline: false } & Account)
  | ({ authenticated: true; state: 'offline_cached'; offline: true; offline_reason: OfflineReason } & NoAccount)
  | { authenticated: false; state: 'signed_out' | 'invalid' };

export type OfflineReason = 'server_error' | 'network';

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

export type Profile = Pick<Account, 'display_name' | 'department'>;

export interface OrgEntry {
  orgId: string;
  name: string;
  role: OrgRole;
  personal: boolean;
  active: boolean;
}

export interface OrgPickerSnapshot {
  status: 'ok' | 'offline' | 'signed-out' | 'unknown-org' | 'cached';
  orgs: readonly OrgEntry[];
  selectedOrgId: string | null;
  activeOrgId: string | null;
}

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

/** The folder check of the open library. Without shared libraries there is never anything to show. */
export interface ProofView {
  kind: 'none';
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
  'auth-request-password-reset': { args: [{ email: string }]; reply: Reply };
  'auth-reset-password': { args: [{ token: string; newPassword: string }]; reply: Reply<unknown, { expired?: true }> };
  'auth-change-password': { args: [{ currentPassword: string; newPassword: string }]; reply: Reply };
  'auth-update-profile': { args: [{ displayName?: string | null; department?: string | null }]; reply: Reply<Profile> };
  'terms-accept': {
    args: [];
    reply: Reply<{ accepted_terms_version: string | null; accepted_terms_at: number | null }>;
  };
}

type ForOrg = [{ orgId?: string }];
type ForLibrary = [{ libraryId: string }];

/** The service has no organisations yet, so these answer as they do for somebody who is signed out. */
interface OrganisationRequests {
  'orgs-list': { args: []; reply: OrgPickerSnapshot };
  'orgs-select': { args: ForOrg; reply: OrgPickerSnapshot & { landing: 'none' } };
  'org-leave': { args: ForOrg; reply: Failure };
  'org-libraries-list': { args: ForOrg; reply: Failure & { libraries: [] } };
  'org-libraries-open': { args: [{ orgId: string; libraryId: string }]; reply: Failure };
  'org-libraries-add': { args: [{ orgId: string; source: string; name?: string; placeId?: string }]; reply: Failure };
  'org-libraries-unlink': { args: ForLibrary; reply: Failure };
  'org-libraries-remove-info': { args: ForLibrary; reply: Failure };
  'org-libraries-remove': { args: [{ libraryId: string; confirm: string }]; reply: Failure };
  'org-libraries-forget': { args: ForLibrary; reply: Failure };
  'library-new-places': { args: ForOrg; reply: Failure };
  'library-access-info': { args: []; reply: { ok: true; email: null; folderName: string; openable: []; addTo: null } };
  'invites-mine': { args: []; reply: { status: 'signed-out' } };
  'invite-accept': { args: [{ id: string }]; reply: { status: 'signed-out' } };
  'invite-decline': { args: [{ id: string }]; reply: { status: 'signed-out' } };
  'library-proof-get': { args: []; reply: ProofView };
  'library-proof-choose': { args: [{ libraryId: string; key: number }]; reply: Failure };
  'library-proof-reset': { args: [{ libraryId: string; password: string }]; reply: Failure & { status: 'signed-out' } };
}

export type AccountRequests = SignInRequests & UpkeepRequests & OrganisationRequests;

export interface AccountEvents {
  'auth-required': Record<string, never>;
  'library-capabilities-changed': CapabilitiesView;
  'org-picker-changed': OrgPickerSnapshot;
  'managed-settings-changed': ManagedSettingsView;
  'library-proof-changed': ProofView;
}
