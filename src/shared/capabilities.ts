// What the signed-in user may do in the open library, decided from what the service said about it.

import { isOneOf } from './plain.ts';

export const ORG_ROLES = Object.freeze(['owner', 'admin', 'member'] as const);
export const LIBRARY_ROLES = Object.freeze(['reader', 'contributor', 'editor'] as const);
export const ACTIONS = Object.freeze([
  'read',
  'createSop',
  'newVersion',
  'replaceTip',
  'publish',
  'delete',
  'manageLibrary',
] as const);

/** How a library stands at the service for the signed-in user. */
export const REGISTRATION_STATES = Object.freeze([
  'registered',
  'already',
  'linked',
  'member-of-owner',
  'elsewhere',
  'signed-out',
  'unverified',
  'not-allowed',
  'no-org',
  'offline',
  'barred',
  'unregistered',
] as const);

export type OrgRole = (typeof ORG_ROLES)[number];
export type LibraryRole = (typeof LIBRARY_ROLES)[number];
export type Action = (typeof ACTIONS)[number];
export type RegistrationState = (typeof REGISTRATION_STATES)[number];
export type ActionSet = Readonly<Record<Action, boolean>>;
export type GovernedPosition = 'owner' | 'admin' | LibraryRole;
export type Position = GovernedPosition | 'ungoverned';

export type CapabilityReason =
  | 'linked-personal-library'
  | 'open-library'
  | 'org-owner'
  | 'org-admin'
  | 'library-role'
  | 'member-without-role'
  | 'registered-to-another-org'
  | 'personal-libraries-disallowed'
  | 'not-added-to-an-org'
  | 'roles-not-yet-known'
  | 'not-registered-to-your-orgs'
  | 'registration-unsettled'
  | 'library-moved';

export interface Capabilities {
  readonly governed: boolean;
  readonly position: Position;
  readonly reason: CapabilityReason;
  readonly can: ActionSet;
}

export interface CapabilitiesView extends Capabilities {
  readonly libraryId: string | null;
  readonly rolesKnown: boolean;
  /** When the role list was fetched, in milliseconds since 1970. */
  readonly fetchedAt: number | null;
}

/** One library the account may see. Its words are the service's: one that we don't know grants nothing. */
export interface LibraryEntry {
  readonly id: string;
  readonly name: string | null;
  readonly mode: string | null;
  readonly org: { readonly id: string | null; readonly name: string | null; readonly role: string | null };
  readonly role: string | null;
  readonly linked: boolean;
  /** Whether the service holds a folder proof and, for a linked library, whether this account has shown it. */
  readonly proof?: { readonly set: boolean; readonly proved?: boolean } | null;
}

export interface LibraryStanding {
  library?: LibraryEntry | null;
  registration?: RegistrationState | null;
  rolesKnown?: boolean;
  /** Once a device has seen roles, signing out must not be a way around them. */
  rolesEverFetched?: boolean;
}

/** Registrations that say the library is the user's, or one of their organisations'. */
export const NOT_FOREIGN = Object.freeze(['registered', 'already', 'linked'] as const);

const READ_ONLY: ActionSet = Object.freeze({
  read: true,
  createSop: false,
  newVersion: false,
  replaceTip: false,
  publish: false,
  delete: false,
  manageLibrary: false,
});
const CONTRIBUTE: ActionSet = Object.freeze({ ...READ_ONLY, createSop: true, newVersion: true });
const EDIT: ActionSet = Object.freeze({ ...CONTRIBUTE, replaceTip: true, publish: true, delete: true });
const MANAGE: ActionSet = Object.freeze({ ...EDIT, manageLibrary: true });

export const BY_POSITION: Readonly<Record<GovernedPosition, ActionSet>> = Object.freeze({
  owner: MANAGE,
  admin: MANAGE,
  editor: EDIT,
  contributor: CONTRIBUTE,
  reader: READ_ONLY,
});

const READER_BECAUSE: Partial<Record<RegistrationState, CapabilityReason>> = {
  'member-of-owner': 'member-without-role',
  elsewhere: 'registered-to-another-org',
  barred: 'personal-libraries-disallowed',
  unregistered: 'not-added-to-an-org',
};

const ungoverned = (reason: CapabilityReason): Capabilities =>
  Object.freeze({ governed: false, position: 'ungoverned', reason, can: EDIT });

const governed = (position: GovernedPosition, reason: CapabilityReason): Capabilities =>
  Object.freeze({ governed: true, position, reason, can: BY_POSITION[position] });

export function capabilitiesFor(standing: LibraryStanding = {}): Capabilities {
  const { library, registration, rolesKnown, rolesEverFetched } = standing;
  if (library) return capabilitiesOfListed(library);
  const readerBecause = registration && READER_BECAUSE[registration];
  if (readerBecause) return governed('reader', readerBecause);
  if (!rolesKnown && !rolesEverFetched) return ungoverned('roles-not-yet-known');
  if (rolesKnown && isOneOf(NOT_FOREIGN, registration)) return ungoverned('not-registered-to-your-orgs');
  return governed('reader', 'registration-unsettled');
}

function capabilitiesOfListed({ linked, mode, org, role }: LibraryEntry): Capabilities {
  if (linked) return ungoverned('linked-personal-library');
  if (mode === 'open') return ungoverned('open-library');
  if (org.role === 'owner') return governed('owner', 'org-owner');
  if (org.role === 'admin') return governed('admin', 'org-admin');
  if (isOneOf(LIBRARY_ROLES, role)) return governed(role, 'library-role');
  return governed('reader', 'member-without-role');
}

/** In a folder that the library has left, whoever may manage it can only make the folder its place again. */
export function afterMove({ can, governed: isGoverned }: Capabilities): Capabilities {
  const manageLibrary = isGoverned ? can.manageLibrary : can.delete;
  return { ...governed('reader', 'library-moved'), can: Object.freeze({ ...READ_ONLY, manageLibrary }) };
}

/** The label beside a library in a list. The owner of an open library is called "owner" there, though ungoverned. */
export function libraryRoleFor({ linked, mode, org, role }: LibraryEntry): GovernedPosition {
  if (linked) return 'editor';
  if (org.role === 'owner' || org.role === 'admin') return org.role;
  if (mode === 'open') return 'editor';
  return isOneOf(LIBRARY_ROLES, role) ? role : 'reader';
}

export function libraryEntry(libraries: readonly LibraryEntry[], libraryId: string | null): LibraryEntry | null {
  return libraries.find(({ id }) => id.toLowerCase() === libraryId?.toLowerCase()) ?? null;
}
