// The card that keeps an import in view while the user works in the library.

import { type ImportJob, jobElapsedMs } from '../../../shared/video-import.ts';
import { countNoun, dotted, durationClock } from './clocks.ts';
import { isPrivacyScanRunning, screenPhase, sopsOf } from './phases.ts';
import { videoStageLabel } from './progress.ts';

export interface DockCard {
  kind: 'start' | 'run' | 'ready' | 'needs' | 'paused' | 'done';
  title: string;
  line: string;
  /** The word on its button, which opens the import's screen unless `act` says more. */
  action: string;
  act?: 'retry' | 'review';
  /**
   * Left out where there is no progress to show, null where the running stage cannot be measured.
   */
  pct?: number | null;
}

/**
 * Called for a running job alone. The start and choose phases need the user and come first; after
 * them the presence of `privacy` decides whether the card tells of the stage or of the screens to
 * check.
 */
function runningCard(job: ImportJob, now: number): DockCard {
  const { file, privacy } = job;
  const { pct, what, left } = videoStageLabel(job, now);
  const elapsed = `${durationClock(jobElapsedMs(job, now))} so far`;
  const phase = screenPhase(job);
  if (phase === 'start') return { kind: 'start', title: 'Ready when you are', line: file, action: 'Open' };
  if (phase === 'choose') {
    const line = `Nothing in ${file} matched what you asked for`;
    return { kind: 'needs', title: 'Choose what to write', line, action: 'Choose' };
  }
  if (!privacy) return { kind: 'run', title: what, line: dotted(elapsed, left), action: 'Watch', pct };

  const blurs = privacy.blurs > 0 && `${countNoun(privacy.blurs, 'blur')} kept`;
  // Asked before the ready card, because the job can already await the check while screens are
  // still being read. With 12 of 40 screens read the card says "Reading screens"; at 40 of 40 the
  // scan counts as over and the card turns to "Ready to check".
  if (isPrivacyScanRunning(job)) {
    return { kind: 'run', title: 'Reading screens', line: dotted(elapsed, left, blurs), action: 'Open', pct };
  }
  const line = dotted(countNoun(privacy.frames, 'screen'), blurs, elapsed);
  return { kind: 'ready', title: 'Ready to check', line, action: 'Check', pct: 100 };
}

/** `isSeen`: the user knows how it ended. */
export function videoDockModel(job: ImportJob, isSeen: boolean, now: number): DockCard | null {
  const { file, state } = job;
  if (state === 'running') return runningCard(job, now);
  // Stands before the `isSeen` test, so a paused import keeps its card until it is retried or
  // dropped, even when the user has seen it.
  if (job.canRetry) {
    return {
      kind: 'paused',
      title: 'Paused. Nothing lost.',
      line: 'One tap to carry on',
      action: 'Try again',
      act: 'retry',
    };
  }
  if (state === 'cancelled' || isSeen) return null;

  const { length } = sopsOf(job);
  const sops = countNoun(length, 'SOP');
  if (state === 'failed') {
    // A failed import can still have SOPs in its result, so the line counts them before it says
    // that nothing was added.
    const line = dotted(file, length > 0 ? `${sops} in Review` : 'nothing was added');
    return { kind: 'needs', title: 'The import didn’t finish', line, action: 'See why' };
  }
  if (length === 0) return { kind: 'done', title: 'No procedure found', line: `In ${file}`, action: 'See why' };
  return { kind: 'done', title: `${sops} ready`, line: `From ${file}`, action: 'Review', act: 'review', pct: 100 };
}
