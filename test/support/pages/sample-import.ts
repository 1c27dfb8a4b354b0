// Snapshots of a video import, as the main process makes them.

import type { PipelineProgress } from '../../../src/main/video/import/contract.ts';
import { applyProgress } from '../../../src/main/video/import/job/progress.ts';
import { type Ending, end, newJob } from '../../../src/main/video/import/job/snapshot.ts';
import type { GoChoices, ImportJob } from '../../../src/shared/video-import.ts';

/**
 * Makes jobs by running a fixed series of progress reports through the main process's own
 * `newJob`, `applyProgress` and `end`, so the snapshots follow that code when it changes.
 * `importEnded` starts from a job that `importAt` has taken to the last report. The same two
 * ranges run through the reports and the offers, which keeps them in agreement.
 */
const RANGES = [
  { start: 20, end: 140 },
  { start: 400, end: 560 },
];
export const OFFERS = RANGES.map((range, i) => ({ i, title: ['Add a user', 'Export a report'][i] ?? '', ...range }));
const SOP = { id: 'held-1', title: 'Add a user', steps: 9 };

/**
 * The order matters, because `importAt` replays from the start up to a stage.
 */
const REPORTS: PipelineProgress[] = [
  { stage: 'opened', duration: 600 },
  { stage: 'picture', read: 240, duration: 600 },
  { stage: 'candidates', duration: 600, regions: RANGES },
  { stage: 'transcript', ranges: RANGES },
  { stage: 'heard', from: 20, to: 90, lines: [] },
  { stage: 'judging', regions: 2 },
  ...RANGES.map((range): PipelineProgress => ({ stage: 'procedure', ...range })),
  { stage: 'plan', procedures: OFFERS.map((offer) => ({ ...offer, frames: 30, calls: 3 })) },
  { stage: 'generate', start: 20, done: 20, total: 30, calls: 1 },
];

export const GO: GoChoices = { hint: '', privacy: 'off', keepFaces: false };

/** After the reports up to this one, five seconds apart; `now` is five seconds after the last. */
export function importAt(
  last: PipelineProgress['stage'],
  fields: Partial<ImportJob> = {},
  now = Date.now(),
): ImportJob {
  // Takes the last match, so 'procedure', which occurs twice, includes both and gives eight
  // reports.
  const reports = REPORTS.slice(0, REPORTS.findLastIndex(({ stage }) => stage === last) + 1);
  // For 'candidates' there are three reports: the job starts 15 seconds before `now`, and they
  // fall 15, 10 and 5 seconds before it.
  const start = now - 5000 * reports.length;
  const job = newJob('v1', '/films/onboarding.mp4', start);
  for (const [at, report] of reports.entries()) applyProgress(job, report, start + 5000 * at);
  return { ...job, go: GO, ...fields };
}

export function importEnded(ending: Ending, landed: number, rest?: typeof OFFERS): ImportJob {
  const job = importAt('generate');
  const sops = Array.from({ length: landed }, (_, at) => ({ ...SOP, id: `held-${at + 1}` }));
  // `end` changes `job` in place. The 280 seconds are the two ranges together, 120 + 160, and 600
  // is the duration in the reports.
  end(job, ending, { sops, rest, candidates: 2, transcribedSeconds: 280, videoSeconds: 600 }, Date.now());
  // Overrides the elapsed time with a fixed one, so it does not depend on the clock.
  return { ...job, elapsedMs: 61_000 };
}

export const failed = (canRetry: boolean): Ending => ({
  state: 'failed',
  label: '',
  error: 'The service is away',
  canRetry,
});
