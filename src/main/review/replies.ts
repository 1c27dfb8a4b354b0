// The answers that several of Review's requests give.

import { failure } from '../../shared/reply.ts';
import type { MarkerNote, ReviewFailure } from '../../shared/requests/review.ts';

/**
 * One object serves every such answer, so it is frozen.
 */
export const NOT_YOURS = Object.freeze(failure('Review is not available to you in this library.'));
export const NOT_WAITING = 'This SOP is no longer waiting for review.';
export const CHANGED_SINCE_SEEN = 'This changed after you opened it. Review it again before approving it.';

const ALREADY: Record<MarkerNote['op'], string> = {
  approve: 'being approved',
  discard: 'being discarded',
  approved: 'approved',
  discarded: 'discarded',
};

/**
 * A note with the op `approve` and an empty `by` gives “Already being approved by someone else.”
 * Without a note nobody is known to have acted, and the text only says that nothing waits.
 */
export const alreadyText = (note: MarkerNote | null): string =>
  note ? `Already ${ALREADY[note.op]} by ${note.by || 'someone else'}.` : NOT_WAITING;

/**
 * The note goes along beside the sentence, null included, so the caller need not read the text.
 */
export const already = (note: MarkerNote | null): ReviewFailure => ({ ...failure(alreadyText(note)), already: note });
