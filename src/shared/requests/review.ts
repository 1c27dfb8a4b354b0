// What waits in Review, the decisions about it, and proposed versions.

import type { Failure, Reply } from '../reply.ts';
import type { OpenedProcess, ProcessContent } from './processes.ts';

/** What the user may do with the held items of the open library. */
export interface ReviewScope {
  readonly see: 'none' | 'own' | 'all';
  /** An approval admits the item into the library. */
  readonly land: boolean;
  /** An approval only sends it to an editor. */
  readonly send: boolean;
  /** Other people see the drafts that are held here. */
  readonly shared: boolean;
  /** The library has roles, so its editors review. */
  readonly managed: boolean;
}

/** Who is dealing, or has dealt, with an item. `at` is in milliseconds since 1970. */
export interface MarkerNote {
  op: 'approve' | 'discard' | 'approved' | 'discarded';
  by: string;
  at: number;
  replacedBy?: string;
}

export type Waiting = Pick<MarkerNote, 'by' | 'at'>;

/** The folder that an item was made for. */
export type HeldFolder = { state: 'ok' | 'gone'; rel: string } | { state: 'invalid' };

export interface ArrivalNote {
  code: string;
  notice: string;
}

export type ChangeKind = 'edit' | 'version';

export interface ArrivalItem {
  /** The document id; for a copy, its token. */
  id: string;
  lineageId: string;
  title: string;
  stepCount: number;
  /** The keys of the first steps that have a picture. */
  thumbs: string[];
  summary: string;
  createdAt: string | null;
  updatedAt: string | null;

  /** Absent for a new SOP. */
  kind?: ChangeKind;
  editOf?: string;
  parentVersionId?: string;
  version?: string;
  restore?: true;

  copy?: true;
  copyLabel?: string;
  docId?: string;

  owner: string;
  madeBy: string;
  mtimeMs: number;
  /** It was sent for approval. */
  waiting?: Waiting;
  folder?: HeldFolder;
  mine?: boolean;
  review?: ArrivalNote;
}

export interface ArrivalProcessItem {
  id: string;
  title: string;
  createdAt: string | null;
  updatedAt: string | null;
  madeBy: string;
  mine: boolean;
  waiting?: Waiting;
  /** Those of its SOPs that wait here themselves; none for a process made by hand. */
  memberIds: string[];
  members: number;
  titles: string[];
  folder?: HeldFolder;
}

export interface Arrivals {
  items: ArrivalItem[];
  processes: ArrivalProcessItem[];
}

export interface ReviewFailure extends Failure {
  /** Somebody else has the item, or it is gone. */
  already?: MarkerNote | null;
  /** It is no longer what the reviewer saw. */
  changed?: true;
  notHeld?: true;
  code?: string;
  kind?: ChangeKind;
  why?: string;
}

/** The current version had been edited since the new one was made from it. That state is in the history. */
export interface EditedParent {
  parentWasEdited?: true;
  editedVersion?: { id: string; version: string };
}

export interface Admitted extends EditedParent {
  id: string;
  /** It was only sent for approval. */
  waiting?: true;
  kind?: ChangeKind;
  slug?: string;
  version?: string;
  finalized?: boolean;
  unfinished?: boolean;
  folderGone?: true;
  /** The change is live, but its held file could not be removed. */
  left?: boolean;
}

export type AdmitReply = ({ ok: true } & Admitted) | ReviewFailure;

export interface ProcessAdmitted {
  admitted: number;
  unfinished?: number;
  waiting?: true;
  /** How many SOPs were sent for approval with it. */
  members?: number;
  processId?: string;
  folderGone?: true;
}

export type ProcessAdmitReply = ({ ok: true } & ProcessAdmitted) | (ReviewFailure & Partial<ProcessAdmitted>);

/** What a reviewer saw: the `updated_at` of the process and of each of its SOPs that wait, by their ids. */
export type SeenProcess = Record<string, string | null>;

export interface HeldProcessFacts {
  id: string;
  mine: boolean;
  hand: boolean;
  waiting: Waiting | null;
}

export type HeldProcessUpdate = ProcessContent & { id: string | null; editor: string; expectUpdatedAt: string | null };
export type ThumbReply = { ok: true; path: string } | { ok: false };
export type PublishReply = Reply<{ id: string; version: string } & EditedParent, { stale?: true; changed?: true }>;

export interface ReviewRequests {
  'arrivals-status': { args: []; reply: { ok: true; review: ReviewScope } };
  'arrivals-list': { args: []; reply: Reply<Arrivals & { hidden?: true }, { items?: [] }> };
  'arrivals-thumb': { args: [{ id: string; stepId: string }]; reply: ThumbReply };
  'arrivals-admit': { args: [{ id: string; expectUpdatedAt?: string }]; reply: AdmitReply };
  'arrivals-discard': { args: [{ id: string }]; reply: { ok: true; id: string } | ReviewFailure };

  'arrivals-process-thumb': { args: [{ id: string; index: number }]; reply: ThumbReply };
  'arrivals-process-open': {
    args: [{ id: string }];
    reply: Reply<Omit<OpenedProcess, 'slug'> & { slug: null; held: HeldProcessFacts }>;
  };
  'arrivals-process-update': { args: [HeldProcessUpdate]; reply: Reply<{ id: string; held: true }> };
  'arrivals-process-admit': { args: [{ id: string; seen?: SeenProcess }]; reply: ProcessAdmitReply };
  'arrivals-process-ungroup': { args: [{ id: string }]; reply: Reply<{ id: string }> };
  'arrivals-process-remove-member': {
    args: [{ id: string; docId: string }];
    reply: Reply<{ changed: number; dissolved: number; failed?: number }>;
  };
  'arrivals-process-group': {
    args: [{ ids: string[]; title: string; author?: string; department?: string }];
    reply: Reply<{ id: string; title: string }>;
  };

  'document-publish-version': { args: [{ token: string; expectUpdatedAt: string }]; reply: PublishReply };
  'document-discard-proposal': { args: [{ token: string }]; reply: Reply };
}
