// What the reader shows of an SOP, and how each answer to loading it changes that.

import type { LoadReply } from '../../shared/requests/documents.ts';
import type { DocumentView } from '../../shared/sop-view.ts';
import { isStillSyncingFailure, openFailureMessage, syncingOpenMessage } from './open-answers.ts';

export type Reading =
  | { status: 'loading' }
  /** `updating`: the file is newer than this, or cannot be read just now. */
  | { status: 'shown'; doc: DocumentView; updating: boolean }
  | { status: 'downloading' | 'failed'; message: string };

export const LOADING: Reading = { status: 'loading' };

/** A reload that fails never takes the page away from somebody who is following its steps. */
export function readingAfter(before: Reading, answer: LoadReply): Reading {
  if (answer.ok) return { status: 'shown', doc: answer, updating: answer.stale === true };
  if (before.status === 'shown') return { ...before, updating: true };
  return answer.cancelled || isStillSyncingFailure(answer)
    ? { status: 'downloading', message: syncingOpenMessage(answer) }
    : { status: 'failed', message: openFailureMessage(answer) };
}
