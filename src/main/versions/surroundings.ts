// What this room is handed by the rest of the program.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import type { PlainRecord } from '../../shared/plain.ts';
import type { Reply } from '../../shared/reply.ts';
import type { Waits } from '../../shared/requests/versions.ts';
import type { Documents } from '../documents/documents.ts';
import type { SendEvent } from '../gate/handle.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Library } from '../library/library.ts';
import type { SeenPackage } from '../packages/package-reader.ts';
import type { Packages } from '../packages/packages.ts';
import type { Asker } from '../shell/ai/ask-model.ts';
import type { LineageNode } from './lineage/nodes.ts';
import type { MintMergeRecord } from './merging/merge.ts';
import type { Store } from './store.ts';

export type VersionEvent =
  | ('version-created' | 'prior-deleted' | 'tip-deleted' | 'version-split' | 'doc-placed')
  | ('lineage-merged' | 'lineage-unmerged');

/** A version that somebody asks for. */
export interface WantedVersion {
  versionKind: string;
  origin: 'existing' | 'scratch' | 'restore';
  author: string;
  /** The earlier version that a restore brings back. */
  restored?: SeenPackage;
}

/** What this room asks of Review, which is built after it. The caller holds the lineage's lock. */
export interface VersionsInReview {
  /** Whether the token names an SOP that waits there, in anybody's folder. */
  isHeld(token: string): Promise<boolean>;
  holdVersion(tip: SeenPackage, wanted: WantedVersion): Promise<Reply<Waits>>;
  propose(tip: SeenPackage, wanted: WantedVersion): Promise<Reply<Waits>>;
}

/** A lineage as it was read for its history. */
export interface HistoryRead {
  lineageId: string;
  current: string | null;
  nodes: LineageNode[];
  tipPath: string;
}

export interface VersionsSurroundings {
  packages: Packages;
  library: Library;
  documents: Documents;
  ai: Asker;
  userDataDir: string;
  /** The files of the library that is open now. */
  store(): Store;
  capabilities(): CapabilitiesView;
  trash(path: string): Promise<void>;
  send: SendEvent;
  log: LogLine;
  startupLog: LogLine;

  review(): VersionsInReview;
  /** Hears of what has happened to a lineage. */
  record?(event: VersionEvent, payload: PlainRecord | Promise<PlainRecord | null>): Promise<unknown>;
  /** The versions that somebody deleted, or made SOPs of their own. Null when that cannot be told just now. */
  versionsThatLeft?(): Promise<ReadonlySet<unknown> | null>;
  /** Asked before a merge writes anything, so that the hash of its record can stand in its layer. */
  mintMergeRecord?: MintMergeRecord;
  /** Must return at once. */
  onHistoryRead?(read: HistoryRead): void;
  onMerged?(pair: Record<'lineageA' | 'lineageB', string> & Record<'by' | 'titleA' | 'titleB', string | null>): unknown;
}
