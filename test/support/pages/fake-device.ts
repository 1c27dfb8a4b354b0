// How the fake main process answers about the account, the agreement and the settings.

import type { GovernedPosition } from '../../../src/shared/capabilities.ts';
import { DEFAULT_PREFERENCES, type Preferences } from '../../../src/shared/preferences.ts';
import { failure } from '../../../src/shared/reply.ts';
import type { Account } from '../../../src/shared/requests/accounts.ts';
import type { EulaAcceptance } from '../../../src/shared/requests/shell.ts';
import { AGREEMENT_VERSION, TERMS_VERSION } from '../../../src/shared/terms.ts';
import { capabilitiesOf, LIBRARY_ID } from '../capabilities.ts';
import type { Handlers } from './fake-main.ts';

/**
 * Answers from one mutable `FakeDevice` that both sets of handlers close over. They read it when a
 * request arrives, so a test can change a field and the next answer follows. The account handlers
 * compare what the page sends with the record and with the constants here, which are exported so
 * that tests can enter matching values. Accepting the terms changes the account, while accepting
 * the agreement changes `acceptance`.
 */
export const EMAIL = 'ines.duarte@tarnvalley.example';
export const PASSWORD = 'three cheeses ripen';
export const CODE = '204816';
export const RESET_TOKEN = 'token-from-the-outbox';

export interface FakeDevice {
  signedIn: boolean;
  account: Account;
  password: string;
  /**
   * Null means that nothing has been accepted yet; the page gets it as it stands.
   */
  acceptance: EulaAcceptance | null;
  prefs: Preferences;
  /**
   * `capabilitiesOf` turns this into the library's capabilities anew on each request.
   */
  position: GovernedPosition;
}

/**
 * Builds a new record on each call, so changes made in one test do not reach another. It starts
 * signed in, verified, with both acceptances given and the intro seen; a test of an earlier stage
 * has to set those fields back.
 */
export function sampleDevice(): FakeDevice {
  return {
    signedIn: true,
    account: {
      id: 'ines',
      user_id: 'ines',
      email: EMAIL,
      email_verified: true,
      terms_accepted: true,
      current_terms_version: TERMS_VERSION,
      display_name: 'Ines Duarte',
      department: 'Laboratory',
      signup_origin: null,
      first_run_pending: false,
    },
    password: PASSWORD,
    acceptance: { version: AGREEMENT_VERSION, termsVersion: TERMS_VERSION, acceptedAt: '2026-10-04T08:00:00.000Z' },
    prefs: { ...DEFAULT_PREFERENCES, intro_seen: true },
    position: 'editor',
  };
}

/**
 * The handlers must keep the `device` they were given, because the test holds the same object.
 * They therefore assign to its fields and never replace the whole.
 */
export function accountHandlers(device: FakeDevice): Handlers {
  return {
    'auth-check': () =>
      device.signedIn
        ? { authenticated: true, state: 'verified', offline: false, ...device.account }
        : { authenticated: false, state: 'signed_out' },
    'auth-login': ({ email, password }) => {
      // A wrong address and a wrong password get the same answer, and neither changes the device.
      if (email !== device.account.email || password !== device.password) return failure('Wrong email or password');
      device.signedIn = true;
      return { ok: true, expires_at: null };
    },
    'auth-signup': ({ email, password }) => {
      // Keeps the sample's other fields, such as `id` and `display_name`, but sets verification
      // and terms back to false, so the new account has both steps ahead of it.
      const account = { ...device.account, email, email_verified: false, terms_accepted: false };
      Object.assign(device, { signedIn: true, password, account });
      return { ok: true, expires_at: null, referral_code: null };
    },
    'auth-logout': () => {
      // The account and password stay, so the same details can sign in again.
      device.signedIn = false;
      return { ok: true };
    },
    'auth-verify-email': ({ code }) => {
      // Stores the outcome of the comparison either way, so after a wrong code the address counts
      // as unverified.
      device.account.email_verified = code === CODE;
      return code === CODE ? { ok: true } : failure('That code is not right');
    },
    'auth-resend-verification': () => ({ ok: true }),
    'auth-waiting-letter': () => ({ ok: true, letter: `To: ${device.account.email}\n\n${CODE}\n` }),
    'auth-request-password-reset': () => ({ ok: true }),
    'auth-reset-password': ({ token, newPassword }) => {
      // The token is not used up: it works again on a second request.
      if (token !== RESET_TOKEN) return failure('That reset link is invalid or has expired.');
      // Changes only the password; whether the device is signed in stays as it was.
      device.password = newPassword;
      return { ok: true };
    },
    'terms-accept': () => {
      device.account.terms_accepted = true;
      return { ok: true, accepted_terms_version: TERMS_VERSION, accepted_terms_at: 0 };
    },
  };
}

export function deviceHandlers(device: FakeDevice): Handlers {
  // A function rather than a value, because `prefs-save` replaces `device.prefs` and the reply
  // must show the new object. The `as const` keeps `ok` typed as the literal true that the reply
  // type needs.
  const prefs = () => ({ ok: true as const, data: device.prefs, managed: { orgId: null, orgName: null, fields: {} } });
  // Serves as both the active and the default root, which is what makes `isDefault` true below.
  const root = '/home/ines/Documents/Tarn Valley SOPs';
  return {
    'api-health': () => ({ ok: true, service: 'fake', version: '0.1.0' }),
    'open-external': () => ({ ok: true }),
    'prefs-get': prefs,
    'prefs-save': (changes) => {
      // Merges at the top level only: a nested value in `changes` replaces the old one whole.
      device.prefs = { ...device.prefs, ...changes };
      return prefs();
    },
    'eula-get-acceptance': () => ({ ok: true, acceptance: device.acceptance }),
    'eula-accept': (version, termsVersion) => {
      // A null `termsVersion` is stored as undefined. The time comes from the real clock, so a
      // test cannot expect a fixed value.
      device.acceptance = { version, termsVersion: termsVersion ?? undefined, acceptedAt: new Date().toISOString() };
      return { ok: true, acceptance: device.acceptance };
    },
    'library-capabilities-get': () => capabilitiesOf(device.position),
    'invites-mine': () => ({ status: 'ok', invites: [] }),
    'library-identity-get': () => ({
      id: LIBRARY_ID,
      state: 'ready',
      reason: null,
      minted: false,
      registration: 'registered',
      duplicates: [],
      nesting: [],
      notice: null,
      movedTo: null,
    }),
    'library-proof-get': () => ({ kind: 'none' }),
    'library-keep-downloaded-note': () => ({ show: false }),
    'storage-get-location': () => ({
      ok: true,
      activeRoot: root,
      defaultRoot: root,
      configuredRoot: null,
      isDefault: true,
      available: true,
      canMove: true,
      canCreate: true,
      pathLocked: false,
      pathLockedBy: null,
    }),
  };
}
