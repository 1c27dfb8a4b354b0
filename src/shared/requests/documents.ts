// Requests and events of one SOP: loading, saving, cancelling an edit, creating a blank one, deleting.

import type { Failure, Reply } from '../reply.ts';
import type { SaveReply, SaveRequest } from '../save.ts';
import type { DocumentView } from '../sop-view.ts';

export interface LoadOptions {
  /** Accept the last working copy while the package syncs, and the current version for an outdated id. */
  allowStale?: true;
}

export interface LoadFailure extends Failure {
  cancelled?: undefined;
  syncing?: true;
  retryable?: boolean;
  /** With `syncing`: "not-downloaded", "hydrate-timeout", "changed-during-read" and the like. */
  reason?: string;
  hydrateFailed?: true;
  /** A held SOP that a reviewer has already dealt with. */
  gone?: true;
}

export interface LoadCancelled {
  ok: false;
  cancelled: true;
  error?: undefined;
}

export type LoadReply = DocumentView | LoadFailure | LoadCancelled;

export type CancelRefusal =
  'invalid' | 'kept-copy' | 'no-snapshot' | 'gone' | 'changed-elsewhere' | 'refused' | 'write-failed';

export type EditCancelReply = { ok: true; changed: boolean; restored?: true } | { ok: false; reason: CancelRefusal };

export type DiscardBlankReply =
  { ok: true; discarded: true } | { ok: false; discarded?: false; kept?: true; error?: string };

export interface CreateBlankRequest {
  author?: string;
  department?: string;
}

export interface NewDocument {
  id: string;
  slug: string;
  title: string;
  /** Relative to the library root, which is ""; absent for a held SOP. */
  folder?: string;
  held?: true;
}

export interface DocumentRequests {
  'document-load': { args: [slug: string, options?: LoadOptions]; reply: LoadReply };
  'document-load-cancel': { args: [slug: string]; reply: { ok: boolean } };
  'document-open-path': { args: [token: string]; reply: DocumentView | LoadFailure };
  'document-save': { args: [request: SaveRequest]; reply: SaveReply };
  'document-delete': { args: [slug: string]; reply: { ok: true } | LoadFailure };
  'document-edit-begin': {
    args: [request: { slug: string }];
    reply: { ok: true } | { ok: false; reason: 'no-file' };
  };
  'document-edit-end': { args: [request: { slug: string }]; reply: { ok: true } };
  'document-edit-cancel': { args: [request: { slug: string; check: boolean }]; reply: EditCancelReply };
  'document-discard-blank': { args: [slug: string]; reply: DiscardBlankReply };
  'document-create-blank': { args: [request: CreateBlankRequest]; reply: Reply<NewDocument> };
}

export interface DocumentEvents {
  'document-hydrating': { slug: string };
  'document-hydrated': { slug: string; silent?: boolean };
}
