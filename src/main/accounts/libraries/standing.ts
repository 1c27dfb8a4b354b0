// How the user and the open library stand to the organisations: what the requests about libraries all start from.

import type { RegistrationState } from '../../../shared/capabilities.ts';
import type { OrgEntry } from '../../../shared/requests/organisations.ts';
import type { IdentityPublisher } from '../../storage/identity/identity-publisher.ts';
import { listKnownRoots } from '../../storage/identity/known-roots.ts';
import type { ManagedSettings } from '../managed-settings/managed-settings.ts';
import type { OrgPicker } from '../organisations/org-picker.ts';
import type { RolesSession } from '../roles/roles-session.ts';
import type { LibraryMru } from './library-mru.ts';
import { type LibrariesHere, orgLibrariesView } from './org-libraries.ts';
import type { Registry } from './registry-client.ts';

export interface StandingDeps {
  picker: OrgPicker;
  roles: RolesSession;
  managedSettings: ManagedSettings;
  registry: Registry;
  mru: LibraryMru;
  identityDir: string;
  activeRoot(): string;
  identity(): IdentityPublisher;
}

export type Standing = ReturnType<typeof createStanding>;

export function createStanding(deps: StandingDeps) {
  const { picker, roles, managedSettings, registry, mru, activeRoot, identity } = deps;
  /** Null until the open library's identity is ready. */
  const currentId = () => identity().current().id;
  const knownRoots = () => listKnownRoots(deps.identityDir);

  async function librariesHere(): Promise<LibrariesHere> {
    return {
      knownRoots: await knownRoots(),
      libraries: roles.libraries(),
      suggested: managedSettings.suggestedFolders(),
      currentRoot: activeRoot(),
      currentId: currentId(),
    };
  }

  /** The open library belongs to this organisation: it becomes the active one, and this its last-used library. */
  function settle(orgId: string): void {
    const id = currentId();
    picker.noteLibraryOrg(orgId);
    if (id) mru.note(orgId, id);
  }

  /** In place of a lock: answers a test of whether the account, the root and the open library are still these. */
  function watch(): () => boolean {
    const now = () => [roles.sessionKey(), activeRoot(), currentId()];
    const before = now();
    return () => now().every((value, at) => value === before[at]);
  }

  return {
    ...deps,
    currentId,
    knownRoots,
    librariesHere,
    settle,
    watch,
    view: async (orgId: string) => orgLibrariesView(orgId, await librariesHere()),
    personalAddBarred: ({ personal, orgId }: OrgEntry) =>
      personal && managedSettings.personalLibrariesBarred(orgId) !== null,

    /** What the identity asks about the open library. */
    async lookUp({ id }: { id: string }): Promise<RegistrationState> {
      const isUnchanged = watch();
      const { registration, orgId } = await registry.lookupLibrary(id);
      const isOwnOrg = registration !== 'linked' || orgId === picker.personalOrgId();
      if (orgId && isOwnOrg && isUnchanged() && id === currentId()) settle(orgId);
      return registration;
    },

    /** The user's standing has changed at the service: the roles first, then the open library's registration. */
    async catchUp(): Promise<void> {
      await roles.refresh();
      await syncRegistration();
    },
    syncRegistration,
  };

  async function syncRegistration(): Promise<void> {
    const id = currentId();
    if (id) await identity().syncRegistration(activeRoot(), id);
  }
}
