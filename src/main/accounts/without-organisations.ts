// Roles, the organisation picker, managed settings and folder proofs for somebody who is in no organisation,
// which is everybody until the service has organisations: the library is used freely and no setting is fixed.
// The other rooms already ask through these shapes.

import { createHash } from 'node:crypto';
import {
  type CapabilitiesView,
  capabilitiesFor,
  type LibraryEntry,
  type RegistrationState,
} from '../../shared/capabilities.ts';
import type { ManagedSettingsView } from '../../shared/requests/accounts.ts';
import type { OrgEntry, OrgPickerSnapshot } from '../../shared/requests/organisations.ts';

/** Never "ok": nothing may follow from a list that is empty because nobody was asked. */
const notFetched = async (_reason?: string) => 'offline' as const;

export function rolesWithoutOrganisations(getToken: () => string | null, onChange: (view: CapabilitiesView) => void) {
  let libraryId: string | null = null;
  const current = (): CapabilitiesView => ({ libraryId, rolesKnown: false, fetchedAt: null, ...capabilitiesFor() });
  /** Stands for a sign-in wherever the token itself must not be kept. */
  const keyOf = (token: string | null) =>
    token ? createHash('sha256').update(`ostrel-roles:${token}`).digest('hex') : null;

  return {
    current,
    keyOf,
    sessionKey: () => keyOf(getToken()),
    laneFacts: (): { entry: LibraryEntry | null; registration: RegistrationState | null } => ({
      entry: null,
      registration: null,
    }),
    libraries: (): readonly LibraryEntry[] => [],
    libraryNames: () => new Map<string, string | null>(),
    activeOrgId: (): string | null => null,
    activeLibraryId: (): string | null => null,
    refresh: notFetched,
    recheck: async () => null,
    noteIdentity({ id }: { id: string | null }): void {
      if (id === libraryId) return;
      libraryId = id;
      onChange(current());
    },
  };
}

const NO_ORGS: OrgPickerSnapshot = Object.freeze({
  status: 'cached',
  orgs: [],
  selectedOrgId: null,
  activeOrgId: null,
});

export const pickerWithoutOrganisations = Object.freeze({
  current: () => NO_ORGS,
  org: (_id: string): OrgEntry | null => null,
  activeOrgId: (): string | null => null,
  personalOrgId: (): string | null => null,
});

const NOTHING_FIXED: ManagedSettingsView = Object.freeze({ orgId: null, orgName: null, fields: {} });

export const settingsWithoutOrganisations = Object.freeze({
  view: () => NOTHING_FIXED,
  effective: <Prefs>(raw: Prefs): Prefs => raw,
  filterUpdate: <Updates>(_raw: unknown, updates: Updates): { updates: Updates; refused: string[] } => ({
    updates,
    refused: [],
  }),
  activeOrgHeaders: (_orgId: string | null): Record<string, string> => ({}),
  lockedLibraryPath: (_libraryId: string): { path: string; orgName: string | null } | null => null,
  refresh: notFetched,
  recheck: async () => null,
});

export const proofsWithoutOrganisations = (endSession: (token: string) => Promise<boolean>) => ({
  endSession,
  signOutPending: () => false,
  carry: async (_from: string, _to: string) => {},
  afterIdentity: () => {},
});
