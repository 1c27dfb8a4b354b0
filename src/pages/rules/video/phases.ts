// Where a video import stands, and the few words about it that are said outside its screen.

import type { ImportJob, PrivacyMode, StageKey } from '../../../shared/video-import.ts';
import { countNoun } from './clocks.ts';

/** These run on this computer alone. */
const EARLY_STAGES: readonly (StageKey | 'done' | null)[] = [null, 'reading', 'finding', 'transcribing'];

export type ScreenPhase = 'start' | 'ready' | 'review' | 'choose' | 'writing' | 'done' | 'paused' | 'ended';

export const privacyMode = (job: ImportJob): PrivacyMode => job.go?.privacy ?? 'off';

export const isPrivacyScanRunning = ({ privacy, scan }: ImportJob): boolean =>
  privacy !== null && scan !== undefined && scan.done < scan.total;

/** The user wants to check the screens, and has not been shown them yet. */
export const checkIsAhead = (job: ImportJob): boolean => privacyMode(job) === 'manual' && !job.privacy && !job.checked;

export function screenPhase(job: ImportJob): ScreenPhase {
  if (job.state === 'done') return 'done';
  if (job.state !== 'running') return job.canRetry ? 'paused' : 'ended';
  if (job.preview && !job.go) return 'start';
  if (job.awaiting === 'privacy') return 'review';
  if (job.awaiting === 'choose') return 'choose';
  return EARLY_STAGES.includes(job.stage) || (job.stage === 'judging' && checkIsAhead(job)) ? 'ready' : 'writing';
}

/** As long as it only reads and listens. */
export const sentNothing = ({ phase }: ImportJob): boolean => !phase;

/** What a recording needs to become an SOP, when this one has given none. */
export function whyNoProcedure({ result, timeline }: ImportJob): string {
  if (timeline.procedures.length > 0) return 'No step was written from this video.';
  return result?.candidates
    ? 'What was said does not tell what to do on the screen. Say each step while you do it, or record without speech.'
    : 'The screen hardly changes in it. Record the whole task, from the first click to the result.';
}

/** While one runs or is paused, a new one would throw it away. */
export const isVideoBusy = (job: ImportJob | null): boolean => job?.state === 'running' || job?.canRetry === true;

export const sopsOf = (job: ImportJob) => job.result?.sops ?? [];

/** The SOP is of this import, whose screens the user has checked. */
export const wasChecked = (job: ImportJob | null, id: string): boolean =>
  job?.checked !== undefined && sopsOf(job).some((sop) => sop.id === id);

/** What an import that did not get to its end has left in Review. */
export function addedSentence(job: ImportJob, none = 'Nothing was added.'): string {
  const { length } = sopsOf(job);
  return length === 0 ? none : `${countNoun(length, 'SOP waits', 'SOPs wait')} in Review.`;
}

const isReadyToCheck = (job: ImportJob) => job.awaiting === 'privacy' && !isPrivacyScanRunning(job);

/** The toast for the step from one snapshot to the next. */
export function videoJobNotice(before: ImportJob | null, job: ImportJob): string {
  if (before?.id !== job.id) return '';
  if (isReadyToCheck(job) && !isReadyToCheck(before)) {
    return job.privacy?.blurs ? 'Ready to check. Your blurs are on every screen.' : 'Your recording is ready to check.';
  }
  if (job.awaiting === 'choose' && before.awaiting !== 'choose') {
    return 'Your video import needs you to choose what to write.';
  }
  if (before.state !== 'running') return '';
  if (job.state === 'done') {
    const { length } = sopsOf(job);
    if (length === 0) return `No procedure was found in ${job.file}.`;
    return `${countNoun(length, 'SOP')} from ${job.file} ${length === 1 ? 'is' : 'are'} ready for review.`;
  }
  if (job.state !== 'failed') return '';
  if (job.canRetry) return 'Your video import is paused. Nothing was lost.';
  return `The import of ${job.file} didn’t finish. ${addedSentence(job)}`;
}
