// The manifest is the SOP itself: one JSON record for each version, with its text, steps and picture references.
// Inside a package the references are "frames/<name>"; in a working folder they are absolute paths.

import type { Mark } from './marks.ts';
import { isRecord, listOf, type PlainRecord, type Untested } from './plain.ts';

export type VersionKind = 'incremental' | 'replacement' | 'revert' | 'merge';

/** The part of a picture to show, in fractions of the picture. */
export interface CropHint {
  x: number;
  y: number;
  width: number;
  height: number;
  source?: string;
}

export interface BlurStroke {
  points: { x: number; y: number }[];
  lineWidth: number;
}

export interface Step {
  id?: string;
  /** Null on section headers; the other steps count 1, 2, 3 … */
  step_number?: number | null;
  heading?: string;
  instruction?: string;
  notes?: string;
  image_caption?: string;
  has_screenshot?: boolean;
  is_section_header?: boolean;
  frame_path?: string;
  annotated_path?: string;
  edited_path?: string;
  screenshot_b64?: string;
  image_b64?: string;
  image_data?: string;
  crop_hint?: CropHint | null;
  annotations?: Mark[];
  blur_strokes?: BlurStroke[];
  /** Older files join a step to its original frame by this number. Never written. */
  frame_index?: number;
}

export interface OriginalFrame {
  step_number?: number | null;
  step_id?: string;
  index?: number;
  original_path?: string;
  /** Null once the picture was blurred, so that no clear copy is shown. */
  display_path?: string | null;
  media_type?: string;
}

export interface ChangelogEntry {
  version: string;
  change: string;
  /** YYYY-MM-DD in local time. */
  date?: string;
  change_generated?: string;
  version_id?: string;
  version_kind?: VersionKind;
  modified_by?: string;
  edited_by_user?: boolean;
}

/** By its id, and the state in which it was deleted: another one may hold somebody's later work. */
export interface DeletedVersion {
  version_id: string;
  updated_at: string;
  /** The states from which that one was written. */
  edit_sessions: string[];
}

export interface VersionHistoryEntry extends Partial<Omit<ChangelogEntry, 'modified_by'>> {
  parent_version_id?: string | null;
  prior_lineage_id?: string | null;
  version_seq?: number;
  title?: string;
  user?: string;
}

export interface MergeLayer {
  seq: number;
  consumed_lineage_id: string;
  consumed_title?: string;
  merge_record?: string;
  pre_merge_changelog?: ChangelogEntry[];
  consumed_changelog?: ChangelogEntry[];
  renumbered?: { version_id: string; from: string | null; to: string }[];
}

/** Marks one side of a save collision that was set beside the other. */
export interface KeptCopyMarker {
  of: string | null;
  from: string | null;
  at: string | null;
}

/** A manifest as this program writes it. */
export interface Manifest {
  id: string;
  title: string;
  steps: Step[];
  original_frames?: OriginalFrame[];
  /** Where a freshly built SOP's captured pictures lay. Always empty inside a package. */
  frames_dir?: string;

  author?: string;
  department?: string;
  category?: string;
  subcategory?: string;
  overview?: string;
  warnings?: string[];
  tags?: string[];
  authoring_language?: string;
  created_at?: string;
  updated_at?: string;

  lineage_id?: string;
  parent_version_id?: string | null;
  version?: string;
  version_seq?: number;
  /** True while this version is a draft. */
  version_pending?: boolean;
  version_kind?: VersionKind;
  version_note?: string;
  version_history?: VersionHistoryEntry[];
  changelog?: ChangelogEntry[];
  deleted_versions?: DeletedVersion[];

  /** Advanced by every stamp, so that an open working copy can tell that its package changed. */
  manifest_rev?: number;
  parent_manifest_rev?: number | null;
  parent_opened_updated_at?: string | null;
  kept_copy?: KeptCopyMarker | null;
  edit_sessions?: string[];
  edit_sessions_at?: string | null;

  prior_lineage_id?: string | null;
  pre_merge_parent_version_id?: string | null;
  merge_layers?: MergeLayer[];
  pre_merge_changelog?: ChangelogEntry[];
  keeper_origin_changelog?: ChangelogEntry[];

  /** The run that moved the version to where it lies. */
  placed_by?: string;
  /** A sign of where the program last wrote the file. A copy that somebody has made lies elsewhere. */
  place?: string;

  parent_updated_at?: string | null;
  parent_content_sha256?: string;
  pending_publish?: boolean;
  proposed_by?: string;
  edit_of?: string;
  restored_from?: string;

  provenance?: { source_changelog_raw?: string; imported_at?: string; procedure_analysis?: string };
  embedding_fingerprint?: PlainRecord;
}

// Files come from other computers and other releases: any field may hold anything, and fields that
// are not known here must survive every rewrite. So what was read keeps these loose types.
export type StoredManifest = Untested<Manifest> & PlainRecord;
export type StoredStep = Untested<Step> & PlainRecord;
export type StoredFrame = Untested<OriginalFrame> & PlainRecord;

/** The steps that are records, as the very objects of the manifest. */
export const stepsOf = (manifest: Untested<Manifest>): StoredStep[] => listOf(manifest.steps).filter(isRecord);

export const framesOf = (manifest: Untested<Manifest>): StoredFrame[] =>
  listOf(manifest.original_frames).filter(isRecord);

/** The title with which a blank SOP begins, and which stands in for a missing one. */
export const BLANK_TITLE = 'Untitled SOP';
export const shownTitle = (title: string): string => title.trim() || BLANK_TITLE;
export const isUntitled = (title: string): boolean => shownTitle(title) === BLANK_TITLE;

/** That of an SOP made of screenshots, for as long as nobody gives it a better one. */
export const ILLUSTRATED_TITLE = 'Illustrated SOP';
/** Two SOPs that bear one of ours need have nothing in common. */
export const isOurTitle = (title: string): boolean => isUntitled(title) || title.trim() === ILLUSTRATED_TITLE;

/** The category and the one keyword of an SOP that was given none. */
export const DEFAULT_GROUP = 'General';

/** Whether somebody has given the SOP a category or keywords of its own. */
export const isFiled = ({ category, tags }: { category?: unknown; tags?: unknown }): boolean =>
  [category, ...listOf(tags)].some((name) => name && name !== DEFAULT_GROUP);

/** The cap for a new SOP. */
export const MAX_TAGS = 5;
/** The cap for a list that the user edits. */
export const TAG_SANITY_CEILING = 100;

/** Trimmed and unique without regard to case (the first form wins); `dropped` is what the cap left out. */
export function normalizeTagsDetailed(list: unknown, { max = Number.POSITIVE_INFINITY } = {}) {
  const distinct = new Map<string, string>();
  for (const entry of listOf(list)) {
    const tag = typeof entry === 'string' ? entry.trim() : '';
    if (tag !== '' && !distinct.has(tag.toLowerCase())) distinct.set(tag.toLowerCase(), tag);
  }
  const all = [...distinct.values()];
  const cap = max >= 0 ? max : all.length;
  return { tags: all.slice(0, cap), dropped: all.slice(cap) };
}

export const normalizeTags = (list: unknown, options?: { max?: number }): string[] =>
  normalizeTagsDetailed(list, options).tags;
