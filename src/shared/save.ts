// What travels when an edit is saved, and what the page shows once its own save has come back.

import type { Failure } from './reply.ts';
import type { DocumentView, EditPayload } from './sop-view.ts';
import { stepTexts } from './step-texts.ts';

export interface SaveRequest {
  /** The token under which the page has the SOP open. */
  slug: string;
  data: EditPayload;
  finalize: boolean;
  /** `updated_at` of the file on which the page's text stands; absent when that is not known. */
  basedOn?: string;
}

interface Wrote {
  ok: true;
  id: string | null;
  step_count: number;
  warning?: string;
  dropped_tags?: string[];
  savedUpdatedAt: string | null;
  /** The SOP as it is stored now. Pictures that are no files stay with the page. */
  record?: DocumentView;
}

export interface SavedInPlace extends Wrote {
  forked?: undefined;
  finalized?: true;
}

/** The package had changed elsewhere, so the edit went into a copy beside it. */
export interface SavedAsCopy extends Wrote {
  forked: true;
  id: string;
  slug: string;
  forkNotice: string;
  heldForReview?: true;
}

export interface SaveFailure extends Failure {
  retryable?: boolean;
  /** Why the package was not written over. */
  notSealed?: string;
  invalidPayload?: true;
  refused?: true;
  code?: string;
  syncing?: true;
  reason?: string;
}

export type SaveReply = SavedInPlace | SavedAsCopy | SaveFailure;

/** What the page shows after its own save when nobody typed since: the service's record, the user's texts. */
export function adoptSaved(sent: DocumentView, fresh: DocumentView, tagsWereDropped: boolean): DocumentView {
  const { title, overview, warnings, author, department, category, created_at } = sent;
  const mine = new Map(sent.steps.map((step) => [step.id, step]));
  return {
    ...fresh,
    title,
    overview,
    warnings,
    author,
    department,
    category,
    created_at,
    tags: tagsWereDropped ? fresh.tags : sent.tags,
    steps: fresh.steps.map((step) => ({ ...step, ...stepTexts(mine.get(step.id) ?? step) })),
  };
}

export const FORK_NOTICE =
  'This SOP changed on another computer while you had it open, so your edit was kept beside it as a copy.';
