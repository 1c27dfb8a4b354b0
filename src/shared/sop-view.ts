// An SOP as the pages see it, and the edit they send back. Neither is the manifest: the view gives
// every field a definite type, and the edit is merged into what is stored, so unknown fields survive.

import type { Mark } from './marks.ts';
import type { StepText } from './step-texts.ts';

/** The part of a picture to show, in fractions of the whole. Stored hints may lack any field. */
export interface CropView {
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  w?: number;
  h?: number;
  source?: string;
}

export interface BlurStrokeView {
  points: { x: number; y: number }[];
  lineWidth: number;
}

export interface StepView {
  id: string;
  /** A loaded section header has 0, one made on the page has null: both mean "no number". */
  step_number: number | null;
  /** An absolute path into the working copy; "" without a picture. */
  frame_path: string;
  instruction: string;
  notes: string;
  image_caption: string;
  /** Only on steps that carry one. */
  heading?: string;
  has_screenshot: boolean;
  /** A loaded step always has one (the whole picture when none is stored); the editor clears it to null. */
  crop_hint: CropView | null;
  /** A picture that is no file: one that the manifest holds inline, or that the page has yet to save. A data URI. */
  image_data: string | null;
  /** The file of an added, turned or blurred picture, in the working copy. It is shown in place of `frame_path`. */
  edited_path?: string;
  image_edited: boolean;
  annotations: Mark[];
  blur_strokes?: BlurStrokeView[];
  is_section_header: boolean;
}

export interface ChangelogView {
  version: string;
  date: string;
  change: string;
  version_id?: string;
  version_kind?: string;
}

export interface DocumentView {
  ok: true;
  /** The package's file stem. */
  slug: string;
  id: string | null;
  lineage_id: string | null;
  parent_version_id: string | null;
  version_seq: number;
  version_kind: string | null;
  version_pending: boolean;
  pending_publish: boolean;
  proposed_by: string;
  /** The manifest's `updated_at`, else its `created_at`, else "". */
  updated_at: string;
  title: string;
  author: string;
  department: string;
  category: string;
  created_at: string;
  version: string;
  /** The code of the language that it is written in; English when absent. */
  authoring_language?: string;
  is_illustrated: boolean;
  overview: string;
  warnings: string[];
  changelog: ChangelogView[];
  /** The source document's own change history. It is shown nowhere; a blur looks for its words in it. */
  imported_history?: string;
  tags: string[];
  steps: StepView[];
  /** Waits in Review. */
  held?: true;
  /** The outdated id that was asked for. */
  redirectedFrom?: string;
  /** The last working copy, shown while the package still syncs. */
  stale?: true;
  syncReason?: string;
  viewOnly?: true;
  isPriorVersion?: true;
}

/** What the editor says about a step's picture, for the one save that carries the change. */
export interface PictureFlags {
  /** `image_data` hides something: it replaces the stored picture, which leaves the package. */
  blurred?: boolean;
  /** `image_data` is another photo: it replaces the stored picture, which leaves the package. */
  replaces_photo?: boolean;
  /** Counts only when neither `frame_path` nor `image_data` is sent. */
  photo_removed?: boolean;
}

/** A step is matched to the stored one by its id. Missing texts are stored as "". */
export interface StepEdit extends PictureFlags, Partial<Record<StepText, string | null>> {
  id?: string | null;
  has_screenshot?: boolean | null;
  is_section_header?: boolean | null;
  crop_hint?: CropView | null;
  frame_path?: string | null;
  /** Counts only for a step that has no edited picture in the file, such as a deleted one that Undo brought back. */
  edited_path?: string | null;
  annotations?: Mark[] | null;
  blur_strokes?: BlurStrokeView[] | null;
  image_data?: string | null;
  /** Sent by the editor, not read. */
  orig_step_num?: number;
}

/** Absent fields keep what is stored. `steps` is the whole list: a stored step that is not named is gone. */
export interface EditPayload {
  title?: string;
  overview?: string;
  warnings?: string[];
  tags?: string[];
  /** `date` is the day of `created_at`, as YYYY-MM-DD. */
  meta?: { author?: string; department?: string; category?: string; date?: string };
  steps: StepEdit[];
}
