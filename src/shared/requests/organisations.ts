// Requests about the user's organisations, their libraries, invitations and the folder check.
// A library is named by its id and a place by an id of its own: no path travels from a page to these handlers.

import type { GovernedPosition, OrgRole, RegistrationState } from '../capabilities.ts';
import type { Reply } from '../reply.ts';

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

/** After "choose" and "failed" the active organisation is still the old one; `pendingOrgId` names the wanted one. */
export interface OrgSelection extends OrgPickerSnapshot {
  landing: 'none' | 'choose' | 'failed' | 'opened' | 'stay';
  pendingOrgId?: string;
  error?: string;
}

export type LibraryWhereabouts = 'active' | 'here' | 'syncing' | 'network' | 'not-here';

export interface OrgLibraryRow {
  libraryId: string;
  name: string | null;
  mode: 'open' | 'managed';
  role: GovernedPosition;
  state: LibraryWhereabouts;
  /** The organisation suggests a folder for it. */
  suggested: boolean;
  pathLocked: boolean;
  /** It belongs to another account. */
  linked: boolean;
}

export interface OrgLibraries {
  orgId: string;
  canAdd: boolean;
  /** Why nothing may be added although the role would allow it. */
  addBlocked: string | null;
  libraries: readonly OrgLibraryRow[];
  current: { libraryId: string | null; registration: RegistrationState | null; inThisOrg: boolean };
}

export interface OpenableLibrary {
  orgId: string;
  libraryId: string;
  name: string;
  shortId: string;
  orgName: string;
}

/** The ways out of a library that is not the user's. */
export interface AccessInfo {
  email: string | null;
  folderName: string;
  openable: readonly OpenableLibrary[];
  /** The names of a team's libraries that nobody has opened on this computer yet. */
  elsewhere: readonly string[];
  addTo: { orgId: string; name: string } | null;
}

/** What taking a library off the list would mean. */
export interface LibraryRemoveInfo {
  libraryId: string;
  shortId: string;
  name: string;
  orgName: string | null;
  lastFolder: string | null;
  hasLink: boolean;
  orgFolder: boolean;
  kind: 'remove' | 'linked' | 'team' | 'in-use' | 'open-here';
  canForget?: boolean;
  manages?: boolean;
  canLeave?: boolean;
  confirmWord?: string;
}

export interface NewLibraryPlace {
  id: string;
  label: string;
  kind: 'cloud' | 'local';
}

export interface Invite {
  id: string;
  orgName: string;
  role: 'member' | 'admin';
  invitedBy: string | null;
  /** Seconds since 1970, both. */
  expiresAt: number;
  createdAt: number | null;
}

export interface InviteMembership {
  orgId: string | null;
  orgName: string | null;
  role: 'member' | 'admin' | null;
}

export type InviteTrouble = 'signed-out' | 'unverified' | 'offline';
export type InviteList = { status: 'ok'; invites: Invite[] } | { status: InviteTrouble };
export type InviteAnswer =
  | { status: 'accepted'; membership: InviteMembership | null }
  | { status: 'declined' | 'already-member' | 'gone' | InviteTrouble };

export interface OfferedFolder {
  key: number;
  place: string;
  open: boolean;
}

/** The folder check of the open library. */
export type ProofView =
  | { kind: 'none' }
  | { kind: 'ask'; libraryId: string; name: string; folders: readonly OfferedFolder[] }
  | { kind: 'mismatch'; libraryId: string; name: string; missing: boolean; place: string };

/** A refusal may name its case in a word, beside its sentence. */
type Worded = { status?: string };
/** The user backed out of a question, a folder dialog or a download. */
type OrCanceled<Good> =
  (Good & { canceled?: undefined }) | ({ canceled: true } & { [Field in keyof Good]?: undefined });

export type AddedStatus = 'registered' | 'already' | 'linked';
export type OpenLibraryReply = Reply<OrCanceled<{ action: string; activeRoot: string }>, Worded>;
export type AddLibraryReply = Reply<OrCanceled<{ status: AddedStatus; libraryId: string }>, Worded>;

type ForOrg = [{ orgId?: string }];
type ForLibrary = [{ libraryId: string }];

export interface OrganisationRequests {
  'orgs-list': { args: []; reply: OrgPickerSnapshot };
  'orgs-select': { args: ForOrg; reply: OrgSelection };
  'org-leave': { args: ForOrg; reply: Reply<OrgPickerSnapshot, Worded> };

  /** The one refusal, for an organisation that is not known, has the word "unknown-org" as its `error`. */
  'org-libraries-list': { args: ForOrg; reply: Reply<OrgLibraries, { libraries: [] }> };
  'org-libraries-open': { args: [{ orgId: string; libraryId: string }]; reply: OpenLibraryReply };
  'library-access-info': { args: []; reply: { ok: true } & AccessInfo };

  'org-libraries-add': {
    args: [{ orgId: string; source: string; name?: string; placeId?: string }];
    reply: AddLibraryReply;
  };
  'library-new-places': {
    args: ForOrg;
    reply: Reply<{ orgName: string; places: NewLibraryPlace[]; defaultId: string | null }, Worded>;
  };
  'library-new-pick': { args: []; reply: Reply<OrCanceled<{ place: NewLibraryPlace }>, Worded> };
  'library-new-preview': {
    args: [{ name: string; placeId: string }];
    reply: { ok: true; name: string | null; problem: string | null };
  };

  'org-libraries-remove-info': { args: ForLibrary; reply: Reply<LibraryRemoveInfo, Worded> };
  'org-libraries-unlink': {
    args: ForLibrary;
    reply: Reply<{ status: 'unlinked' | 'not-linked'; libraryId: string }, Worded>;
  };
  'org-libraries-remove': {
    args: [{ libraryId: string; confirm: string }];
    reply: Reply<{ status: 'removed'; libraryId: string }, Worded>;
  };
  'org-libraries-forget': { args: ForLibrary; reply: Reply<{ unlinked: number; libraryId: string }, Worded> };

  'invites-mine': { args: []; reply: InviteList };
  'invite-accept': { args: [{ id: string }]; reply: InviteAnswer };
  'invite-decline': { args: [{ id: string }]; reply: InviteAnswer };

  'library-proof-get': { args: []; reply: ProofView };
  'library-proof-choose': { args: [{ libraryId: string; key: number }]; reply: Reply };
  'library-proof-reset': { args: [{ libraryId: string; password: string }]; reply: Reply<unknown, { status: string }> };
}
