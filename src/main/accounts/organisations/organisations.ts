// Everything that follows from whom the user works with: roles, the active organisation, what it fixes, and the
// libraries with their proofs. Each of these tells others of its changes; this is where they are tied together.

import path from 'node:path';
import type { CapabilitiesView } from '../../../shared/capabilities.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { LibraryIdentityView } from '../../../shared/library-identity.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { GuardedHandle, SendEvent } from '../../gate/handle.ts';
import type { AsWrite } from '../../gate/running-writes.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { IdentityPublisher } from '../../storage/identity/identity-publisher.ts';
import { IDENTITY_STATE_DIRNAME } from '../../storage/identity/known-roots.ts';
import { askingAsUser } from '../ask-as-user.ts';
import { createAdder } from '../libraries/add-current.ts';
import { registerAddRequests } from '../libraries/add-requests.ts';
import { createFirstRunLibrary } from '../libraries/first-run.ts';
import { createLibraryMru } from '../libraries/library-mru.ts';
import { registerOpenRequests } from '../libraries/open-requests.ts';
import { createRegistry } from '../libraries/registry-client.ts';
import { registerRemoveRequests } from '../libraries/remove-requests.ts';
import { createStanding, type Standing } from '../libraries/standing.ts';
import type { Switching } from '../libraries/switching.ts';
import {
  createManagedSettingsSession,
  type ManagedSettings,
  type ManagedSettingsDeps,
} from '../managed-settings/managed-settings.ts';
import { PROOF_TIMEOUT_MS } from '../proofs/proof-client.ts';
import { createLibraryProofs, PROOF_STATE_DIRNAME } from '../proofs/proofs.ts';
import { refusedAs } from '../refusals.ts';
import { ROLES_DIRNAME } from '../roles/roles-cache.ts';
import { createRolesSession, type RolesSession } from '../roles/roles-session.ts';
import type { CallService } from '../service-client.ts';
import { sessionKeyOf } from '../session-key.ts';
import { registerInviteRequests } from './invitations.ts';
import { createOrgPickerSession, type OrgPicker } from './org-picker.ts';
import { fetchMyOrgs, leaveOrg } from './orgs-client.ts';

/**
 * Used both for a refusal decided here and for one that the service gives.
 */
const CANNOT_LEAVE = 'You can’t leave this organization.';

/** What the other rooms lend. */
export interface OrganisationsDeps extends Pick<ManagedSettingsDeps, 'getOwnChannel' | 'convertLogo' | 'system'> {
  guardedHandle: GuardedHandle;
  send: SendEvent;
  userDataDir: string;
  log: LogLine;
  activeRoot(): string;
  asWrite: AsWrite;
  identity(): IdentityPublisher;
  /** Forgets the cleaned pictures, of which some may be from a library that the user has lost. */
  clearPictures(): unknown;
  onCapabilities(): unknown;
}

/**
 * What the sign-in lends. The token is read through a function, so each use sees the present one.
 */
interface SignIn {
  call: CallService;
  clock: Clock;
  getToken(): string | null;
  /** The token is about to be signed out. */
  isWithheld(): boolean;
  accountEmail(): string | null;
  mayPrompt(): boolean;
  onManagedSettings(): void;
  /** Starts work that nobody waits for, and logs its failure. */
  inBackground(work: () => unknown): void;
}

/**
 * Builds the parts and ties them together. They refer to one another in a circle, which works
 * because callbacks reach later constants only when called. A part that called back while being
 * created would meet a constant that is not yet set and throw.
 */
export function createOrganisations(deps: OrganisationsDeps, signIn: SignIn) {
  const { guardedHandle, send, userDataDir, log, activeRoot, identity } = deps;
  const { call, clock, getToken, inBackground } = signIn;
  const ask = askingAsUser(call, getToken);
  // The picker and the managed settings share this key, so both see a change of sign-in in the
  // same way.
  const settingsKey = sessionKeyOf('ostrel-managed-settings:', getToken);
  const identityDir = path.join(userDataDir, IDENTITY_STATE_DIRNAME);

  // Runs when roles reports changed capabilities. The page hears first, then the active
  // organisation is settled if there is one, and the managed settings look at the active library
  // again.
  function followCapabilities(view: CapabilitiesView): void {
    const orgId = roles.activeOrgId();
    send('library-capabilities-changed', view);
    if (orgId) standing.settle(orgId);
    managedSettings.noteActiveLibrary();
    inBackground(deps.onCapabilities);
  }

  const roles: RolesSession = createRolesSession({
    getToken,
    ask,
    clock,
    stateDir: path.join(userDataDir, ROLES_DIRNAME),
    send: followCapabilities,
    onAccessLost: () => inBackground(deps.clearPictures),
    // Wrapped in a function because standing is created further down; reading it here directly
    // would throw.
    onOpenUnlisted: () => inBackground(standing.syncRegistration),
  });

  const picker: OrgPicker = createOrgPickerSession({
    stateDir: userDataDir,
    sessionKey: settingsKey,
    fetch: () => fetchMyOrgs(ask),
    // The managed settings turn to the new organisation before the page is told of it.
    onChange() {
      managedSettings.noteActiveLibrary();
      send('org-picker-changed', picker.current());
    },
  });

  // The spread has to come first: it brings in deps.send as well, which the send below replaces
  // with one that names the event and also informs the sign-in.
  const managedSettings: ManagedSettings = createManagedSettingsSession({
    ...deps,
    ask,
    clock,
    sessionKey: settingsKey,
    getActiveOrgId: picker.activeOrgId,
    getActiveLibraryId: roles.activeLibraryId,
    send(view) {
      send('managed-settings-changed', view);
      signIn.onManagedSettings();
    },
  });

  const standing: Standing = createStanding({
    picker,
    roles,
    managedSettings,
    identityDir,
    activeRoot,
    identity,
    registry: createRegistry(ask),
    mru: createLibraryMru(userDataDir),
  });

  /** The proofs ask every quarter of an hour, also while nobody comes back to the window. */
  function refreshRights() {
    // The settings are rechecked on the side; whoever called waits only for the roles and gets
    // their result.
    inBackground(managedSettings.recheck);
    return roles.refresh();
  }

  const proofs = createLibraryProofs({
    guardedHandle,
    send,
    identityDir,
    activeRoot,
    log,
    clock,
    asWrite: deps.asWrite,
    roles: { libraries: roles.libraries, refresh: refreshRights },
    stateDir: path.join(userDataDir, PROOF_STATE_DIRNAME),
    ask: askingAsUser(call, () => (signIn.isWithheld() ? null : getToken()), PROOF_TIMEOUT_MS),
    // While the token is about to be signed out, the proofs see nobody signed in, although the
    // other parts still use the token. The key and the request above both follow this, so that
    // they agree.
    sessionKey: () => (signIn.isWithheld() ? null : roles.sessionKey()),
    activeId: standing.currentId,
    mayPrompt: signIn.mayPrompt,
  });

  const adder = createAdder(standing, proofs);
  const firstRun = createFirstRunLibrary({ stateDir: userDataDir, standing, addFirstRun: adder.addFirstRun, log });

  async function afterMembershipChange(): Promise<void> {
    // The libraries catch up first, and the settings and the list of organisations follow
    // together. If this step fails, neither of them is asked for.
    await standing.catchUp();
    await Promise.all([managedSettings.refresh(), picker.list()]);
  }

  // The answer to an invitation is not held up by this, whereas org-leave below waits for the same
  // work.
  registerInviteRequests(guardedHandle, ask, () => inBackground(afterMembershipChange));
  registerRemoveRequests(standing, guardedHandle);
  guardedHandle('orgs-list', picker.list);
  guardedHandle('org-leave', async (_, payload) => {
    const org = picker.org(fieldsOf(payload).orgId);
    // Decided from the current list without a call. An organisation that is not in the list is
    // refused in the same way.
    if (!org || org.personal || org.role === 'owner') return failure(CANNOT_LEAVE);
    const status = await leaveOrg(ask, org);
    // If the membership is already gone, the aim is reached, so that counts as having left and the
    // same tidying follows.
    if (status !== 'left' && status !== 'gone')
      return refusedAs(status, { owner: CANNOT_LEAVE, personal: CANNOT_LEAVE });
    inBackground(deps.clearPictures);
    // Awaited so that the picker has asked for the new list before its state goes into the reply.
    await afterMembershipChange();
    return { ok: true, ...picker.current() };
  });

  return {
    roles,
    picker,
    managedSettings,
    proofs,
    firstRun,
    lookUp: standing.lookUp,
    noteIdentity(view: LibraryIdentityView, registrationKey: string | null): void {
      // Roles must take in the identity first, since the managed settings ask it for the active
      // library.
      roles.noteIdentity(view, registrationKey);
      managedSettings.noteActiveLibrary();
      inBackground(firstRun.poke);
    },
    /** The requests that may open another folder; whoever can do that is built later. */
    answerLibraryRequests(switching: Switching): void {
      registerOpenRequests(standing, switching, signIn.accountEmail);
      registerAddRequests(standing, switching, adder, signIn.accountEmail);
    },
  };
}
