// Says where in an import a failure happened: "Writing the steps · procedure 2:05–3:10 · step-writing call: …"

import { errorMessage } from '../../../../shared/errors.ts';
import type { TimeRange } from '../../../../shared/recording.ts';
import { minuteClock, STAGE_LABELS } from '../../../../shared/video-import.ts';
import { isCancelled } from '../../../kit/cancelled.ts';
import { AiCallError, CeilingError } from './failures.ts';
import { type CallKind, UnusableReplyError, type VideoAiRequest } from './request.ts';

/**
 * Partial, because 'hint' has no label; a failure of that kind is placed by phase and range alone.
 */
const CALL_LABEL: Partial<Record<CallKind, string>> = Object.freeze({
  triage: 'finding-procedures',
  gap: 'coverage-re-check',
  split: 'split-check',
  gen: 'step-writing',
  clarity: 'clarity-check',
  title: 'title',
});

type Phase = 'judging' | 'writing';

/**
 * Marks an error that already tells its place, so that an outer catch does not put a second place
 * before it.
 */
class LocatedError extends Error {}

/**
 * Cancellations pass through unchanged, so callers can still recognise them by isCancelled.
 * Anything else is wrapped, with the original kept as cause for isCeiling and requestInVain.
 */
export function annotate(error: unknown, phase: Phase, range?: TimeRange): unknown {
  if (isCancelled(error) || error instanceof LocatedError) return error;
  // False for errors that carry no call kind and undefined for a kind without a label; the filter
  // below drops both.
  const call = (error instanceof AiCallError || error instanceof UnusableReplyError) && CALL_LABEL[error.kind];
  const place = [
    STAGE_LABELS[phase],
    range && `procedure ${minuteClock(range.start)}–${minuteClock(range.end)}`,
    call && `${call} call`,
  ];
  return new LocatedError(`${place.filter(Boolean).join(' · ')}: ${errorMessage(error)}`, { cause: error });
}

/** For `catch`. */
export const where =
  (phase: Phase, range?: TimeRange) =>
  (error: unknown): never => {
    throw annotate(error, phase, range);
  };

/**
 * One step down is enough, since annotate never wraps a LocatedError in another.
 */
const causeOf = (error: unknown) => (error instanceof LocatedError ? error.cause : error);

export const isCeiling = (error: unknown): boolean => causeOf(error) instanceof CeilingError;

/** The request that got no reply of use, if that is what went wrong. */
export function requestInVain(error: unknown): VideoAiRequest | null {
  // Looks under the place, so this works on errors from before and after annotate.
  const cause = causeOf(error);
  return cause instanceof UnusableReplyError ? cause.request : null;
}
