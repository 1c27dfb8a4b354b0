// Writes what the pipeline reports into the job's record.

import { counted } from '../../../../shared/counted.ts';
import type { TimeRange } from '../../../../shared/recording.ts';
import { DETAILS, type ImportJob, minuteClock, type StageKey } from '../../../../shared/video-import.ts';
import type { PipelineProgress, ScanReport } from '../contract.ts';
import { enterStage } from './snapshot.ts';

type Kind = PipelineProgress['stage'];
/**
 * Picks the report of one stage from the union: `RecordOf<'heard'>` has `from` and `to`.
 */
type RecordOf<K extends Kind> = Extract<PipelineProgress, { stage: K }>;

/**
 * Kinds that are missing here, such as `heard` or `model`, fill in their fields without moving the
 * job to another stage.
 */
const STAGE_OF: Partial<Record<Kind, StageKey>> = Object.freeze({
  opened: 'reading',
  picture: 'reading',
  audio: 'reading',
  candidates: 'finding',
  transcript: 'transcribing',
  judging: 'judging',
  generate: 'writing',
  draft: 'adding',
});

/** These come so often that the page hears of only some. */
const FREQUENT: ReadonlySet<Kind> = new Set(['picture', 'audio', 'heard', 'model', 'privacy', 'ai-answer', 'generate']);

/**
 * Copies the two bounds, so that other fields of a report do not get into the job's record.
 */
const rangeOf = ({ start, end }: TimeRange): TimeRange => ({ start, end });
const stretches = (count: number) => `${count} ${count === 1 ? 'stretch' : 'stretches'}`;
/**
 * `total` must not be zero; both callers check that first. Rounding can reach the end early: 199
 * of 200 is 99.5 and gives 100.
 */
const percent = (done: number, total: number) => Math.min(100, Math.round((100 * done) / total));

/**
 * Rounds before it compares, so 59.6 becomes 60 and is shown as a clock time, not as "60 s".
 * Negative lengths become "0 s".
 */
function lengthText(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  return whole < 60 ? `${whole} s` : minuteClock(whole);
}

function readingProgress(job: ImportJob, { read, duration }: RecordOf<'picture'>): void {
  // Written this way round so that NaN is turned away as well as zero and negative durations.
  if (!(duration > 0)) return;
  const seconds = Math.min(duration, Math.max(0, read));
  // Neither figure ever falls. With a duration of 200, a read of 50 gives 50 seconds and 25
  // percent, and a later report of 40 leaves both as they are.
  job.readSeconds = Math.max(job.readSeconds ?? 0, Math.round(seconds));
  job.pct = Math.max(job.pct ?? 0, percent(seconds, duration));
}

/**
 * Starts the count again from zero. Ranges of 0 to 30 and 90 to 140.4 make a total of 80 seconds.
 */
function beginHearing(job: ImportJob, ranges: TimeRange[]): void {
  const total = Math.round(ranges.reduce((sum, { start, end }) => sum + end - start, 0));
  job.hearing = { done: 0, total, ranges: ranges.map(rangeOf) };
  job.detail = `${lengthText(total)} of the video to transcribe`;
}

function hearingProgress(job: ImportJob, { from, to }: RecordOf<'heard'>): void {
  const { hearing } = job;
  if (!hearing) return;
  // A span that runs backwards adds nothing, and overlapping spans cannot pass the total: at 70 of
  // 80, a span from 60 to 75 would make 85 and is held at 80.
  hearing.done = Math.min(hearing.total, hearing.done + Math.max(0, to - from));
  hearing.at = to;
  job.detail = `${lengthText(hearing.done)} of ${lengthText(hearing.total)} transcribed`;
}

function scanProgress(job: ImportJob, { done, total, preparing }: ScanReport, now: number): void {
  if (preparing || !total) {
    job.detail = preparing ? 'Preparing to read the screens' : 'Reading the screens';
    return;
  }
  job.detail = `Reading ${counted(total, 'screen')} so your blurs carry to each · ${done} of ${total}`;
  // The same total continues the record and its start time. Another total means a new scan, timed
  // from this report.
  const scan = job.scan?.total === total ? job.scan : { total, done, startedAt: now, pct: 0, etaMs: null };
  scan.done = Math.max(scan.done, done);
  scan.pct = percent(scan.done, total);
  const spent = now - scan.startedAt;
  // The average time per finished screen times the screens left: 10 of 40 after 5000 ms is 500 ms
  // each, so 15000 ms to go. Null on the first report, when no time has passed yet.
  const estimate = scan.done > 0 && spent > 0 ? Math.round((spent / scan.done) * (total - scan.done)) : null;
  scan.etaMs = scan.done >= total ? 0 : estimate;
  job.scan = scan;
}

/**
 * A procedure is recognised by its exact start, so reports must repeat the value that the plan
 * gave.
 */
const procedureAt = (job: ImportJob, start: number) => job.write?.procedures.find((each) => each.start === start);

function writingProgress(job: ImportJob, { start, frames, done, total, calls }: RecordOf<'generate'>, now: number) {
  // Set by the first report and kept by later ones.
  if (job.write) job.write.startedAt ??= now;
  const procedure = procedureAt(job, start);
  if (procedure) {
    procedure.started = true;
    // Reports without a count stand for 0, and the larger value wins, so a late or partial report
    // cannot set the procedure back.
    procedure.done = Math.max(procedure.done, done ?? 0);
    procedure.answered = Math.max(procedure.answered, calls ?? 0);
  }
  if (frames !== undefined) job.detail = counted(frames, 'screen');
  // Replaces the sentence above when a report has both `frames` and `total`.
  if (total !== undefined) job.detail = `${done} of ${total} screens written`;
}

function stepsWritten(job: ImportJob, { start, add }: RecordOf<'steps'>): void {
  // The job's sum grows even when no planned procedure has this start.
  job.steps += add;
  const procedure = procedureAt(job, start);
  if (!procedure) return;
  procedure.steps = (procedure.steps ?? 0) + add;
  // Once its steps are in, a procedure counts as fully written, whatever the last `generate`
  // report said.
  procedure.done = procedure.frames;
}

/**
 * The returned value is not used; each `return` just ends its case. The job is changed in place
 * because the run, the herald and `status` share the object.
 */
function fillIn(job: ImportJob, record: PipelineProgress, now: number): unknown {
  const { timeline } = job;
  const set = (fields: Partial<ImportJob>) => Object.assign(job, fields);
  switch (record.stage) {
    case 'opened':
      return set({ videoSeconds: Math.round(record.duration), pct: job.pct ?? 0 });
    case 'picture':
      return readingProgress(job, record);
    case 'candidates': {
      const count = record.regions.length;
      return set({
        timeline: { ...timeline, duration: record.duration, candidates: record.regions.map(rangeOf) },
        detail: count > 0 ? `${stretches(count)} to look at` : 'No procedure on screen',
      });
    }
    case 'transcript':
      return beginHearing(job, record.ranges);
    case 'model':
      // A null sentence clears the notice.
      return set({ waitingFor: record.sentence ?? undefined });
    case 'heard':
      return hearingProgress(job, record);
    case 'regions':
      return set({ timeline: { ...timeline, regions: record.regions } });
    case 'judging':
      return set({ phase: 'judging', detail: `${DETAILS.judging} in ${stretches(record.regions)} of activity` });
    case 'faces':
      return set({ faces: record.look });
    case 'privacy':
      return scanProgress(job, record, now);
    case 'again':
      return set({ detail: DETAILS.again });
    case 'ai-wait':
      // Rounded up and at least 1: 1200 ms reads "2 s", and 0 ms reads "1 s".
      return set({ detail: `${DETAILS.waiting}… ${Math.max(1, Math.ceil(record.ms / 1000))} s` });
    case 'ai-answer':
      // Clears the text only if it is still the waiting one, so a detail written since then
      // survives.
      return job.detail.startsWith(DETAILS.waiting) && set({ detail: '' });
    case 'procedure': {
      // A second try finds them again.
      const others = timeline.procedures.filter(({ start, end }) => end <= record.start || start >= record.end);
      // Earlier ranges that overlap the new one have been left out. Ranges that merely touch stay:
      // 10 to 20 is kept when 20 to 30 arrives. The list is in order of arrival, not of time.
      return set({ timeline: { ...timeline, procedures: [...others, rangeOf(record)] } });
    }
    case 'scope': {
      // When writing more, the earlier choices stay in the timeline; otherwise the new ones
      // replace them.
      const written = job.continued ? timeline.chosen : [];
      return set({ timeline: { ...timeline, chosen: [...written, ...record.chosen.map(rangeOf)] } });
    }
    case 'plan': {
      // Spread last, so these starting values win over fields of the same name in the plan.
      // `steps` stays null until the first steps arrive.
      const untouched = { done: 0, answered: 0, started: false, steps: null };
      return set({
        phase: 'writing',
        write: { procedures: record.procedures.map((one) => ({ ...one, ...untouched })) },
      });
    }
    case 'generate':
      return writingProgress(job, record, now);
    case 'steps':
      return stepsWritten(job, record);
    default:
      return undefined;
  }
}

/** How soon the page should hear of it; null when nothing has changed. */
export function applyProgress(job: ImportJob, record: PipelineProgress, now: number): 'now' | 'soon' | null {
  // These two leave the record alone; `onProgress` has already passed them to `herald.live`.
  if (record.stage === 'preview' || record.stage === 'frame') return null;
  const stage = STAGE_OF[record.stage];
  // When the stage may not be entered, the whole report is dropped, its fields included.
  if (stage && !enterStage(job, stage, now)) return null;
  fillIn(job, record, now);
  return FREQUENT.has(record.stage) ? 'soon' : 'now';
}
