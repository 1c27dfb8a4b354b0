// The request that adds new content to an SOP, or replaces its steps in a new version.

import type { ContentSource } from '../content-sources.ts';
import type { SaveFailure } from '../save.ts';
import type { BlurHold, BuildRequest } from './capture.ts';

/** `anchor` is the place of the step before which the source's steps go, before any removal; null is the end. */
export interface SourceSpec {
  source: ContentSource;
  anchor: number | null;
}

/** Places count from 0 and include section headers. */
export interface MergeRequest extends BuildRequest {
  targetId: string;
  /** `updated_at` of the SOP in which the user chose the places. */
  basedOn?: string;
  source?: ContentSource;
  /** In place of `source`, except for "replace". */
  sources?: SourceSpec[];
  mode?: 'append' | 'insert' | 'replace';
  /** For one source that is inserted: its place after the removals. */
  index?: number | null;
  /** For one capture source: the anchor of each frame, by its key. */
  frameAnchors?: Record<string, number | null>;
  /** "replace" always makes a new version. */
  versionMode?: 'edit' | 'newVersion';
  delete_indices?: number[];
}

export interface Placement {
  anchor: number | null;
  /** The place after the removals. */
  index: number | null;
  addedCount: number;
  afterStepNumber: number;
}

export interface MergedContent {
  ok: true;
  id: string;
  slug: string;
  addedCount?: number;
  afterStepNumber?: number;
  placements?: Placement[];
  framesDropped?: number;

  // Of a new version.
  version?: string;
  version_kind?: string;
  change?: string;
  parentId?: string;
  lineageId?: string;
  stats?: object;
  replaced?: true;
  /** The change text is the model's. */
  haikuChangelog?: boolean;
  /** The parent version could not be read. */
  versionBaselineMissing?: true;
  versionChangelogSkipped?: true;
  /** A reprocess came out with the same words, and nothing was written. */
  noop?: true;

  // The SOP had changed elsewhere, so the result went into a copy beside it.
  forked?: true;
  forkNotice?: string;
}

/** The `notSealed` of a refusal because the SOP is no longer the one that the user saw. */
export const MOVED_ON = 'moved-on';

export type MergeReply = MergedContent | (BlurHold & SaveFailure);

export interface AuthoringRequests {
  'document-merge-content': { args: [request: MergeRequest]; reply: MergeReply };
}
