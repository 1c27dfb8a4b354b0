// What the write guard adds to a payload for its handler. Whatever a page sends under these keys is removed first,
// so behind the guard they can be trusted.

import { fieldsOf, isOneOf, textOrNull } from '../../shared/plain.ts';

export const DRAFT_KEY = '__draft';
export const ROUTE_KEY = '__route';

const DRAFT_STATES = ['established', 'draft', 'live-draft', 'unknown'] as const;
export type DraftState = (typeof DRAFT_STATES)[number];

/** The SOP's draft state at the moment the write was allowed, and the package it was read from. */
export interface DraftBinding {
  state: DraftState;
  path: string | null;
  /** The package is a change held in review. */
  held?: boolean;
}

/** The change is to be held for review instead of being written into the library. */
export interface ReviewMark {
  route: 'review';
  lane: 'shared';
}

export const REVIEW_MARK: ReviewMark = Object.freeze({ route: 'review', lane: 'shared' });

/** Null on channels whose rule reads no draft state. */
export function draftBindingOf(payload: unknown): DraftBinding | null {
  const { state, path, held } = fieldsOf<DraftBinding>(fieldsOf(payload)[DRAFT_KEY]);
  return isOneOf(DRAFT_STATES, state) ? { state, path: textOrNull(path), held: held === true } : null;
}

export function reviewMarkOf(payload: unknown): ReviewMark | null {
  return fieldsOf<ReviewMark>(fieldsOf(payload)[ROUTE_KEY]).route === 'review' ? REVIEW_MARK : null;
}

/** The right to write a draft was granted for one package; it does not pass to another that took its place. */
export function draftBindingHolds(binding: DraftBinding | null | undefined, resolvedPath: string | null): boolean {
  return binding?.state !== 'draft' || (Boolean(binding.path) && binding.path === resolvedPath);
}
