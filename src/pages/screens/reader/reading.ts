// What the reader shows of an SOP, and how each answer to loading it changes that.

import type { LoadReply } from '../../../shared/requests/documents.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { isStillSyncingFailure, openFailureMessage, syncingOpenMessage } from '../../rules/open-answers.ts';

export type Reading =
  | { status: 'loading' }
  /** `outdated`: this is not what the file holds now; `error` says why, unless a newer one is simply on its way. */
  | { status: 'shown'; doc: DocumentView; outdated: boolean; error?: string }
  | { status: 'downloading' | 'failed'; message: string };

export const LOADING: Reading = { status: 'loading' };

/** A reload that fails never takes the page away from somebody who is following its steps. */
export function readingAfter(before: Reading, answer: LoadReply): Reading {
  if (answer.ok) return { status: 'shown', doc: answer, outdated: answer.stale === true };
  const isOnItsWay = answer.cancelled || isStillSyncingFailure(answer);
  if (before.status === 'shown') {
    return { ...before, outdated: true, error: isOnItsWay ? undefined : openFailureMessage(answer) };
  }
  return isOnItsWay
    ? { status: 'downloading', message: syncingOpenMessage(answer) }
    : { status: 'failed', message: openFailureMessage(answer) };
}
