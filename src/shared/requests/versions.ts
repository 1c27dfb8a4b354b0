// Requests about the versions of an SOP: making one, reading the history, restoring, deleting, merging and parting.

import type { Failure, Reply } from '../reply.ts';
import type { DocumentView } from '../sop-view.ts';
import type { LoadFailure } from './documents.ts';

export interface NewVersionChoice {
  /** A minor step or a major one. */
  versionKind: 'incremental' | 'replacement';
  /** With the present steps or with none. */
  origin: 'existing' | 'scratch';
  author?: string;
}

export interface HistoryRow {
  id: string;
  parent_version_id: string | null;
  version_seq: number;
  created_at: string;
  version: string;
  title: string;
  /** The package that was opened. */
  isTip: boolean;
  prior_lineage_id?: string | null;
  /** Its file is not on this computer. */
  syncing?: true;
  historyCached?: true;
  /** Nor is there a placeholder for it: it is still on its way, or was deleted. */
  missing?: true;
  /** It is a visible file beside the current version, with a row of its own in the library. */
  copy?: true;
  change?: string;
  version_kind?: string;
  modified_by?: string;
  author?: string;
  date?: string;
  /** It came in by a merge that can still be undone. */
  mergedIn?: true;
  unmergeLineageId?: string;
  unmergeTitle?: string;
}

export interface VersionHistory {
  lineageId: string | null;
  tipId: string | null;
  altVersionExists: boolean;
  skippedSyncing: number;
  dropped: number;
  /** Oldest first. */
  versions: HistoryRow[];
  isMerged: boolean;
  mergeDepth: number;
  nextUnmergeTitle: string;
}

/** One link of a lineage's chain. */
export interface Edge {
  version_id: string;
  parent_version_id: string | null;
  seq: number;
}

export interface VersionFailure extends Failure {
  /** Names the refusal for programs; `error` says it to people. */
  why?: string;
  held?: true;
  copy?: true;
}

type Answer<Good> = ({ ok: true } & Good) | VersionFailure;

export interface Committed {
  id: string;
  lineageId: string;
  parentId: string;
  versionSeq: number;
  version: string;
  version_kind: NewVersionChoice['versionKind'];
  origin: NewVersionChoice['origin'];
  change: string;
}

/** A new version that is not the current one yet: it waits in Review, or as a proposal. */
export interface Waits {
  id: string;
  version: string;
  heldForReview?: true;
  proposed?: true;
  proposalPath?: string;
  restoredFrom?: string;
}

export interface Restored {
  id: string;
  parentId: string | null;
  lineageId: string;
  version: string;
  version_kind: string;
  change: string;
  restoredFrom: string;
  restoredLabel: string | null;
  /** The restored version has left its old place in the history. */
  consumed: boolean;
  /** It was the first version, which always stays. */
  genesisPreserved: boolean;
}

export interface PriorDeleted {
  deletedId: string;
  relinked: string[];
  newParent: string | null;
  relinkedEdges: Edge[] | null;
}

export interface TipDeleted {
  deletedId: string;
  newTipId: string;
  newVersion: string;
}

export interface Renumbered {
  version_id: string;
  from: string | null;
  to: string;
}

export interface MergedLineages {
  lineageId: string;
  tipId: string;
  mergedCount: number;
  archivedOther: number;
  removedVisible: string | null;
  edges: Edge[] | null;
  renumbered: Renumbered[];
  /** Says what stayed behind. */
  warning?: string;
}

export interface Unmerged {
  /** The one that was taken out comes first. */
  lineages: { lineageId: string; tipId: string; count: number }[];
  poppedLineageId: string;
  poppedTipId: string;
  poppedTitle: string;
  remainingLayers: number;
  edges: Edge[] | null;
  mergeRecordHash: string | null;
}

export interface Split {
  extractedId: string;
  extractedLineageId: string;
  extractedPath: string;
  /** The current version was copied out, and the SOP is as it was. */
  fromTip?: true;
  relinked?: string[];
  newParent?: string | null;
  removedId?: string;
  edges?: Edge[] | null;
}

type OneVersion = { token: string; versionId: string };

export interface VersionRequests {
  'document-commit-version': {
    args: [request: { token: string; version_kind: string; origin: string; author?: string }];
    reply: Answer<Waits & Partial<Committed>>;
  };
  'document-finalize-version': {
    args: [request: { token: string; aiChangelog: boolean; onlyText?: boolean }];
    reply: Answer<{ finalized: boolean; changelog: boolean }>;
  };
  'document-update-changelog': {
    args: [request: OneVersion & { version: string; change: string }];
    reply: Answer<{ versionId: string; change: string }>;
  };
  'document-revert-to-version': {
    args: [request: OneVersion & { version_kind?: string; version?: string; author?: string }];
    reply: Answer<Waits & Partial<Restored>>;
  };
  'version-delete': { args: [request: OneVersion]; reply: Answer<PriorDeleted> };
  'version-delete-current': { args: [request: { token: string }]; reply: Answer<TipDeleted> };
  'lineage-merge': {
    args: [request: { keeperId: string; otherId: string; by: string | null }];
    reply: Answer<MergedLineages>;
  };
  'lineage-unmerge': { args: [request: { token: string; consumedLineageId: string | null }]; reply: Answer<Unmerged> };
  'lineage-split': { args: [request: OneVersion & { title: string }]; reply: Answer<Split> };
  'lineage-history': { args: [token: string]; reply: Reply<VersionHistory> };
  'document-load-version': { args: [request: OneVersion]; reply: DocumentView | LoadFailure };
}
