// The room that ties the program to the account service: it keeps the sign-in token, answers the pages' account
// requests, and tells the other rooms who is signed in and what they may do.

import type { Vault } from '../../desktop/desktop.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { Profile } from '../../shared/requests/accounts.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import type { LogLine } from '../kit/log-file.ts';
import { registerOrganisationRequests } from './organisation-requests.ts';
import { readServiceAddress } from './service-address.ts';
import { createServiceClient } from './service-client.ts';
import { createAuthStorage } from './sign-in/auth-storage.ts';
import { createSessionEnder } from './sign-in/end-session.ts';
import { owesMemoryOnlyNotice } from './sign-in/memory-only-notice.ts';
import { registerSignInRequests } from './sign-in/sign-in-requests.ts';
import { vaultOfService } from './sign-in/token-envelope.ts';
import { registerLetterRequests, registerUpkeepRequests } from './sign-in/upkeep-requests.ts';
import {
  pickerWithoutOrganisations,
  proofsWithoutOrganisations,
  rolesWithoutOrganisations,
  settingsWithoutOrganisations,
} from './without-organisations.ts';

export interface AccountsDeps {
  guardedHandle: GuardedHandle;
  send: SendEvent;
  vault: Vault;
  userDataDir: string;
  fetch: typeof fetch;
  log: LogLine;
  activeRoot(): string;
  /** Told in this order of every sign-in, of every check that keeps the token, and with null of every sign-out. */
  tokenReceivers: readonly ((token: string | null) => unknown)[];
  clock?: Clock;
  env?: NodeJS.ProcessEnv;
}

export function createAccounts(deps: AccountsDeps) {
  const { guardedHandle, send, userDataDir, log, clock = systemClock } = deps;
  // Read once, so that all of a run's calls go to one service.
  const address = readServiceAddress(userDataDir, deps.env);
  if (!address.ok) log(`[auth] ${address.error}`);
  /** Null when the configured address is refused. */
  const workerBase = (): string | null => (address.ok ? address.base : null);
  // With a refused address nobody can tell whose the stored tokens are; they stay as they are for a later run.
  const vault = address.ok
    ? vaultOfService(deps.vault, address.isOwn ? null : address.base)
    : { ...deps.vault, available: () => false };

  /** A receiver that fails must not keep a sign-out from the ones after it. */
  function fanOut(token: string | null): void {
    for (const receive of deps.tokenReceivers) {
      Promise.try(receive, token).catch((error) => log(`[auth] a token receiver failed: ${errorMessage(error)}`));
    }
  }

  const authStorage = createAuthStorage({ vault, userDataDir, warn: log });
  const { loadToken } = authStorage;
  const call = createServiceClient({ fetch: deps.fetch, base: workerBase, clock });
  const { endSession, endLeftOver } = createSessionEnder({ call, slot: authStorage.oldToken, clock });
  const orgPicker = pickerWithoutOrganisations;
  const managedSettings = settingsWithoutOrganisations;

  let lastHeard: { token: string; profile: Profile } | null = null;
  function noteProfile(token: string, profile: Profile): void {
    if (token === loadToken()) lastHeard = { token, profile };
  }

  registerSignInRequests({
    guardedHandle,
    call,
    authStorage,
    fanOut,
    endSession,
    noteProfile,
    activeOrgHeaders: () => managedSettings.activeOrgHeaders(orgPicker.activeOrgId()),
    owesMemoryOnlyNotice: (kept) => owesMemoryOnlyNotice(userDataDir, kept),
  });
  registerLetterRequests(guardedHandle, call);
  registerUpkeepRequests({ guardedHandle, call, loadToken, noteProfile });
  registerOrganisationRequests(guardedHandle, orgPicker.current, deps.activeRoot);

  return {
    loadToken,
    workerBase,
    /** The signed-in person's name as the service last gave it in this run. */
    displayName: () => (lastHeard?.token === loadToken() ? lastHeard.profile.display_name : null),
    roles: rolesWithoutOrganisations(loadToken, (view) => send('library-capabilities-changed', view)),
    orgPicker,
    managedSettings,
    proofs: proofsWithoutOrganisations(endSession),
    /** Once the program is ready, and with it the key store and the network. */
    start(): void {
      if (authStorage.warmEncryptionKey()) log('[auth] secure-storage key warmed');
      void endLeftOver();
    },
  };
}
