// The record of an import that the pages follow: how it begins, moves through its stages, waits and ends.

import path from 'node:path';
import {
  type ImportJob,
  type ImportResult,
  STAGE_LABELS,
  STAGES,
  type StageKey,
  type StageRecord,
} from '../../../../shared/video-import.ts';

const MAX_ERROR = 400;

const freshStages = (): StageRecord[] =>
  STAGES.map((key) => ({ key, label: STAGE_LABELS[key], startedAt: null, ms: null }));

const currentStage = (job: ImportJob) => job.stages.find(({ key }) => key === job.stage);
const stepsIn = (result?: ImportResult) => result?.sops.reduce((sum, sop) => sum + sop.steps, 0) ?? 0;

/**
 * The first measurement stands: closing a stage a second time does not lengthen it.
 */
function closeStage(job: ImportJob, now: number): void {
  const stage = currentStage(job);
  if (stage && stage.startedAt !== null) stage.ms ??= now - stage.startedAt;
}

function skipUnstarted(stages: StageRecord[]): void {
  for (const stage of stages) if (stage.startedAt === null) stage.skipped = true;
}

/** Stages only move forward. False when this one lies behind. */
export function enterStage(job: ImportJob, key: StageKey, now: number): boolean {
  if (job.stage === key) return true;
  const at = STAGES.indexOf(key);
  const stage = job.stages[at];
  // Before the first stage job.stage is null and findIndex gives -1, so any known stage may be
  // entered.
  if (!stage || at < job.stages.findIndex((each) => each.key === job.stage)) return false;
  closeStage(job, now);
  // Going from the stage at index 1 straight to the one at index 4 marks 2 and 3 as skipped; those
  // that have started keep their times.
  skipUnstarted(job.stages.slice(0, at));
  stage.startedAt ??= now;
  job.stage = key;
  job.label = stage.label;
  job.pct = null;
  return true;
}

export function newJob(id: string, videoPath: string, now: number): ImportJob {
  const job: ImportJob = {
    state: 'running',
    id,
    file: path.basename(videoPath),
    preview: true,
    startedAt: now,
    endedAt: null,
    pausedAt: null,
    pausedMs: 0,
    elapsedMs: 0,
    stage: null,
    stages: freshStages(),
    label: '',
    pct: null,
    detail: '',
    go: null,
    awaiting: null,
    privacy: null,
    choose: null,
    timeline: { duration: 0, candidates: [], regions: [], procedures: [], chosen: [] },
    steps: 0,
    retried: 0,
    continued: false,
    error: '',
    canRetry: false,
  };
  enterStage(job, 'reading', now);
  return job;
}

/** A further run of the same import. */
export function restart(job: ImportJob, from: StageKey, now: number): void {
  // Object.assign copies undefined too, which is how phase and write are cleared. The result
  // stays, and steps is counted from it again.
  const fresh: Partial<ImportJob> = {
    state: 'running',
    startedAt: now,
    endedAt: null,
    stage: null,
    stages: freshStages(),
    phase: from === 'judging' || from === 'writing' ? from : undefined,
    detail: '',
    error: '',
    canRetry: false,
    write: undefined,
    steps: stepsIn(job.result),
    ...(from === 'reading' && { readSeconds: 0 }),
  };
  Object.assign(job, fresh);
  enterStage(job, from, now);
}

/** The user's time at a gate counts in no clock and no estimate. */
export function resume(job: ImportJob, now: number): void {
  job.awaiting = null;
  job.choose = null;
  if (job.pausedAt === null) return;
  // A clock that was set back gives a pause of 0, not a negative one.
  const paused = Math.max(0, now - job.pausedAt);
  job.pausedAt = null;
  job.pausedMs += paused;
  // Starts move forward by the pause, so that now minus start leaves it out. Started at 1000 and
  // paused from 5000 to 8000, the job now starts at 4000; at 9000 it has run 5000.
  job.startedAt += paused;
  const stage = currentStage(job);
  // A closed stage already has its ms, which the pause cannot have touched; only the open one is
  // moved.
  if (stage && stage.startedAt !== null && stage.ms === null) stage.startedAt += paused;
  if (job.write?.startedAt !== undefined) job.write.startedAt += paused;
}

export type Ending =
  { state: 'done' } | { state: 'cancelled' } | { state: 'failed'; label: string; error: string; canRetry: boolean };

export function end(job: ImportJob, ending: Ending, result: ImportResult, now: number): void {
  // An import can end while it waits at a gate. The pause must be taken out first, or closeStage
  // would count it as working time.
  resume(job, now);
  job.state = ending.state;
  job.endedAt = now;
  job.detail = '';
  job.waitingFor = undefined;
  job.result = result;
  job.steps = stepsIn(result);
  if (ending.state === 'done') {
    // Must come before job.stage becomes 'done', because closeStage finds the open stage by that
    // key.
    closeStage(job, now);
    skipUnstarted(job.stages);
    job.stage = 'done';
    job.label = 'Done';
    job.pct = 100;
  } else if (ending.state === 'failed') {
    job.label = ending.label;
    job.error = ending.error.slice(0, MAX_ERROR);
    job.canRetry = ending.canRetry;
  } else {
    // As after a failure, job.stage and pct stay as they were, so the record still shows how far
    // the import came.
    job.label = 'Cancelled';
  }
}
