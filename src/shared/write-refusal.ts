// What a page gets in place of the handler's reply when a write to the library is not allowed.

import type { Failure } from './reply.ts';

/**
 * Frozen, and its keys are the whole set of codes, because RefusalCode is read from them: a
 * sentence added or dropped here changes at once what refusal() accepts.
 */
export const REFUSED_COPY = Object.freeze({
  read: 'You don’t have access to this library.',
  createSop: 'Your role in this library doesn’t let you add SOPs.',
  newVersion: 'Your role in this library doesn’t let you add versions.',
  replaceTip: 'Your role in this library doesn’t let you change the published SOP.',
  publish: 'Only an editor can publish in this library.',
  delete: 'Only an editor can delete in this library.',
  manageLibrary: 'Only an owner or admin of this library’s organization can do that.',
  undecided: 'Ostrel couldn’t confirm your access to this library, so nothing was changed.',
  'lane-unknown':
    'Ostrel couldn’t confirm how this library is shared yet, so nothing was changed. Try again once you’re online.',
  'library-moving': 'Ostrel is changing the library’s location. Try again when it has finished.',
  'library-moved': 'This library has moved to another folder. Open it there, and go on.',
  'review-only':
    'Changes in this library wait in Review, and this one can’t be sent there yet, so nothing was changed.',
});

export type RefusalCode = keyof typeof REFUSED_COPY;

interface RefusalFacts {
  channel?: string;
  action?: string;
  position?: string | null;
}

export interface WriteRefusal extends Failure, RefusalFacts {
  refused: true;
  code: RefusalCode;
}

/**
 * Looks the sentence up by its code and spreads the facts last: refusal('publish', { action: 'x'
 * }) gives ok false, refused true, code 'publish', the sentence about editors, and action 'x'.
 * Facts that were not passed leave no key behind. The object is frozen, so a caller who wants to
 * add something must copy it.
 */
export function refusal(code: RefusalCode, facts: RefusalFacts = {}): WriteRefusal {
  return Object.freeze({ ok: false, refused: true, code, error: REFUSED_COPY[code], ...facts });
}
