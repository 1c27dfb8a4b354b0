// How far a running import is: its stage in words, with a percentage and the time left.

import { sum } from '../../../shared/numbers.ts';
import { DETAILS, type ImportJob, STAGE_LABELS } from '../../../shared/video-import.ts';
import { countNoun, dotted, estimateRemainingMs, percentOf, secondsClock, timeLeftLabel } from './clocks.ts';
import { privacyMode } from './phases.ts';

/**
 * Shares of the bar in `readyProgress`, which divides by their sum, so they need not add up to
 * 100. A finished reading stands for 50 of 85, or 59 percent.
 */
const WEIGHTS = Object.freeze({ reading: 50, listening: 35 });
/** For a part that is under way and cannot say how far. */
const GUESSED_PCT = 30;

/**
 * `pct` is null where the stage cannot be measured, and `left` is empty where no time can be told.
 * Callers must handle each on its own, as a known percentage can come without a time.
 */
export interface StageLabel {
  pct: number | null;
  what: string;
  left: string;
}

/**
 * A finished scan gives null, so callers fall through to the stage. It does not look at `privacy`,
 * unlike `isPrivacyScanRunning`.
 */
const runningScan = ({ scan }: ImportJob) => (scan && scan.done < scan.total ? scan : null);

/**
 * Each procedure is capped at its own frames before the sum, so a surplus in one cannot hide what
 * another lacks: 12 of 10 and 5 of 20 make 15 of 30. Without a `write` record both sums are 0.
 */
function screensWritten({ write }: ImportJob) {
  const procedures = write?.procedures ?? [];
  return {
    done: sum(procedures.map(({ frames, done }) => Math.min(frames, done))),
    total: sum(procedures.map(({ frames }) => frames)),
  };
}

export function videoStageLabel(job: ImportJob, now: number): StageLabel {
  // The default for `hearing` gives a total of 0, which reads as 0 percent with no time left.
  const { stage, write, hearing = { done: 0, total: 0 } } = job;
  const scan = runningScan(job);
  const stageStart = job.stages.find(({ key }) => key === stage)?.startedAt;
  // Projects the pace so far onto the rest: 40 of 100 done in 10 s leaves 15 s. `since` can be
  // replaced where the work did not begin with the stage.
  const measured = (what: string, { done, total }: { done: number; total: number }, since = stageStart) => ({
    pct: percentOf(done, total),
    what,
    left: timeLeftLabel(estimateRemainingMs(done, total, since, now)),
  });

  // Goes before the stages, because a scan can run while the job already stands in another one,
  // such as judging. It brings its own percentage and estimate.
  if (scan) return { pct: scan.pct, what: 'Reading screens', left: timeLeftLabel(scan.etaMs) };
  if (stage === 'reading') return measured(STAGE_LABELS.reading, { done: job.pct ?? 0, total: 100 });
  if (stage === 'finding') return { pct: null, what: STAGE_LABELS.finding, left: '' };
  if (stage === 'transcribing') return measured(STAGE_LABELS.transcribing, hearing);
  // Timed from the start of this write-up, not of the stage: 20 of 60 screens in 5 s leaves 10 s.
  // Without a `write` record the stage falls through to the last line.
  if (stage === 'writing' && write) {
    return measured(`Writing ${countNoun(write.procedures.length, 'SOP')}`, screensWritten(job), write.startedAt);
  }
  if (stage === 'adding') return { pct: 100, what: STAGE_LABELS.adding, left: '' };
  return { pct: null, what: job.detail === DETAILS.again ? DETAILS.again : STAGE_LABELS.judging, left: '' };
}

/** Before the model is asked. `local`: nothing has left this computer. */
export function readyProgress(job: ImportJob, now: number) {
  const { stage } = job;
  const { pct, left } = videoStageLabel(job, now);
  // A job with no stage yet counts as reading.
  const isReading = stage === null || stage === 'reading' || stage === 'finding';
  const isListening = stage === 'transcribing';
  const isChecked = privacyMode(job) === 'manual';
  // Finding without a percentage counts as fully read; an earlier stage without one gets the
  // guess, so the bar does not stand at zero.
  const read = isReading ? (job.pct ?? (stage === 'finding' ? 100 : GUESSED_PCT)) : 100;
  const heard = isListening ? Math.min(99, pct ?? 0) : Number(!isReading) * 100;
  // Reading at 40 percent gives 40 × 50 / 85, rounded to 24. Listening at 50 percent gives (100 ×
  // 50 + 50 × 35) / 85, rounded to 79.
  return {
    pct: Math.round((read * WEIGHTS.reading + heard * WEIGHTS.listening) / (WEIGHTS.reading + WEIGHTS.listening)),
    left: isReading || isListening ? left : '',
    tail: isChecked ? 'Then you check it.' : 'Then we write your SOPs.',
    local: isChecked || isReading || isListening,
  };
}

/** From the first request to the landing. `quiet` is said when no time left is known. */
export function writingPhase(job: ImportJob, now: number) {
  // A detail that starts with the waiting text is passed on whole and takes the place of the usual
  // quiet line.
  const waiting = job.detail.startsWith(DETAILS.waiting) ? job.detail : '';
  const unmeasured = (head: string, quiet: string) => ({ head, quiet: waiting || quiet, pct: null, left: '' });
  if (job.stage === 'writing') {
    const { pct, left } = videoStageLabel(job, now);
    return { head: job.continued ? 'Writing more SOPs' : 'Writing your SOPs', quiet: waiting, pct, left };
  }
  if (job.stage === 'adding') return { head: 'Adding them for review', quiet: 'Almost there.', pct: 100, left: '' };
  if (job.detail === DETAILS.again) return unmeasured(DETAILS.again, 'Almost there.');
  // Reached when a scan is still going after the user has moved on, so the blurs are named before
  // the judging.
  if (runningScan(job)) return unmeasured('Finishing your blurs', 'Putting your blurs on the last screens.');
  return unmeasured(STAGE_LABELS.judging, 'Reading what was said.');
}

/** Beside the header of the writing phase. */
export function progressCountLine(job: ImportJob): string {
  const scan = runningScan(job);
  if (scan) return `${scan.done} of ${countNoun(scan.total, 'screen')} read`;
  const { done, total } = screensWritten(job);
  if (job.stage === 'writing' && total > 0) return `${done} of ${countNoun(total, 'screen')} written`;
  // Other details are held back, since the judging stage also carries texts that `writingPhase`
  // already shows.
  return job.stage === 'judging' && job.detail.startsWith(DETAILS.judging) ? job.detail : '';
}

export function procedureCountLine({ write, steps }: ImportJob): string {
  if (!write?.procedures.length) return '';
  return dotted(countNoun(write.procedures.length, 'procedure'), steps > 0 && `${countNoun(steps, 'step')} so far`);
}

export function lengthLine({ videoSeconds, timeline }: ImportJob): string {
  const seconds = videoSeconds || timeline.duration;
  return seconds ? `${secondsClock(seconds)} long` : '';
}
