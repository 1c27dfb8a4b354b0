// What the import's screen says in its header, its list of stages and its footer.

import { type ImportJob, STAGE_LABELS, type StageRecord } from '../../../shared/video-import.ts';
import { countNoun, dotted, formatSeconds, roundClock } from './clocks.ts';
import { addedSentence, checkIsAhead, privacyMode, screenPhase, sentNothing, sopsOf } from './phases.ts';
import { procedureCountLine, progressCountLine, readyProgress, writingPhase } from './progress.ts';

/**
 * Along a normal run `pct` moves up one scale shared by the phases: getting ready fills 0 to 40,
 * the check stands at 45, the choice at 50, writing fills 55 to 98, and done is 100. A change to
 * one share must keep clear of its neighbours, or the bar jumps back.
 */
export interface ScreenHeader {
  title: string;
  sub: string;
  /** Null while nobody can say. */
  pct: number | null;
}

function doneHeader(job: ImportJob): ScreenHeader {
  const { file, result } = job;
  const sops = sopsOf(job);
  // Counts the SOPs whose `review` is set. With a single SOP the sentence says "it needs", with
  // more it gives their number.
  const noted = sops.filter(({ review }) => review).length;
  const length = result?.videoSeconds ? ` for a ${formatSeconds(result.videoSeconds * 1000)} video` : '';
  const redacted = result?.privacy?.redacted ?? 0;
  const sub = dotted(
    `Took ${formatSeconds(job.elapsedMs)}${length}`,
    noted > 0 && `${sops.length === 1 ? 'it needs' : `${noted} need`} a closer look (automatic cleanup didn’t finish)`,
    redacted > 0 && `${countNoun(redacted, 'item')} blurred before sending`,
  );
  const title = sops.length > 0 ? `${countNoun(sops.length, 'SOP')} from ${file}` : `No procedure found in ${file}`;
  return { title, sub, pct: 100 };
}

function endedHeader(job: ImportJob): ScreenHeader {
  if (job.state === 'cancelled') return { title: `Import of ${job.file} cancelled`, sub: addedSentence(job), pct: 0 };
  // Adds a full stop where the reason ends in neither a full stop nor a question mark, so that the
  // next sentence can follow: "Disk full" becomes "Disk full." and "The service is away." stays.
  // An empty error gets the general reason.
  const reason = (job.error || 'Something went wrong').replace(/(?<![.?])$/, '.');
  return { title: `Could not import ${job.file}`, sub: `${reason} ${addedSentence(job)}`, pct: 0 };
}

function writingHeader(job: ImportJob, now: number): ScreenHeader {
  const { head, quiet, pct, left } = writingPhase(job, now);
  // `quiet` goes before the time left, so a waiting notice hides an estimate that no longer moves.
  const sub = dotted(quiet || (left && `About ${left}`), procedureCountLine(job), progressCountLine(job));
  // Maps 0 to 55, 33 to 69 and 100 to 98, which leaves the last step to the done header. Null is
  // passed on, not turned into a number.
  return { title: head, sub, pct: pct === null ? null : 55 + Math.round(pct * 0.43) };
}

function startNote({ stage, pct, waitingFor }: ImportJob): string {
  // False outside the reading stage, and then filtered out below. A null `pct` drops just the
  // number.
  const reading = stage === 'reading' && `${dotted('Reading on this computer', pct !== null && `${pct}%`)}.`;
  return [reading, waitingFor, 'Nothing is sent until you start.'].filter(Boolean).join(' ');
}

/**
 * True when the pause came during reading, before any phase was set. The header and the button
 * both ask this, so that they agree on whether work was kept.
 */
const mustReadAgain = ({ phase, stage }: ImportJob) => !phase && stage === 'reading';

/**
 * A set `phase` means that the import had got past reading and listening, so it is asked first.
 */
function whatPaused(job: ImportJob): string {
  if (job.phase) return job.phase === 'writing' ? 'writing your SOPs' : 'finding the procedures';
  return mustReadAgain(job) ? 'reading the video' : 'listening to the video';
}

export function screenHeader(job: ImportJob, now: number): ScreenHeader {
  // There is no default case, so a new `ScreenPhase` needs its own case here to give a header.
  switch (screenPhase(job)) {
    case 'start':
      return { title: 'Ready when you are', sub: startNote(job), pct: 0 };
    case 'ready': {
      const { pct, left, tail } = readyProgress(job, now);
      // `waitingFor` replaces the whole line, the time left as well as what comes next.
      const sub = job.waitingFor ?? (left ? `About ${left}. ${tail}` : tail);
      // Shrinks the progress to the first 40 points: 24 becomes 10.
      return { title: 'Getting it ready', sub, pct: Math.round(pct * 0.4) };
    }
    case 'review': {
      // The count is left out while `privacy` is not there.
      const count = job.privacy ? ` ${countNoun(job.privacy.frames, 'screen')} to check.` : '';
      const sub = `Nothing has been sent yet. Blur what should not leave this computer, then continue.${count}`;
      return { title: 'Check before sending', sub, pct: 45 };
    }
    case 'choose': {
      const sub = 'Nothing matched what you asked for. Pick the procedures to write.';
      return { title: 'Choose what to write', sub, pct: 50 };
    }
    case 'writing':
      return writingHeader(job, now);
    case 'done':
      return doneHeader(job);
    case 'paused': {
      const kept = mustReadAgain(job) ? 'Nothing has been sent.' : 'Everything read and checked is saved.';
      const sub = `We couldn’t finish ${whatPaused(job)}. ${kept}`;
      return { title: 'Paused. Nothing lost.', sub, pct: null };
    }
    case 'ended':
      return endedHeader(job);
  }
}

export interface StageRow {
  key: string;
  label: string;
  state: 'done' | 'now' | 'next';
  detail: string;
}

/**
 * Asked for the current row alone. A `hearing` with a total of 0 gives no clocks, which would read
 * "0:00 of 0:00".
 */
function liveDetail(job: ImportJob): string {
  const { stage, pct, hearing } = job;
  if (stage === 'reading' && pct !== null) return `${pct}%`;
  if (stage === 'transcribing' && hearing?.total) return `${roundClock(hearing.done)} of ${roundClock(hearing.total)}`;
  return stage === 'writing' ? procedureCountLine(job) : '';
}

function stageRow(job: ImportJob, { key, ms }: StageRecord): StageRow {
  const label = key === 'finding' ? 'Spotting activity' : STAGE_LABELS[key];
  // A set `ms` means that the stage has ended, whatever the job does now. Below a second the
  // detail is fixed, as 400 ms would otherwise round to "0 s".
  if (ms !== null) return { key, label, state: 'done', detail: ms < 1000 ? '<1 s' : formatSeconds(ms) };
  // The stage is entered when listening ends, but nothing is looked for until the user has had their say.
  const isHeld = key === 'judging' && (!job.go || job.awaiting === 'privacy' || checkIsAhead(job));
  // A held judging stage stays "next", so that it does not light up together with the Start row or
  // the check row.
  const isNow = job.state === 'running' && job.stage === key && !isHeld;
  return { key, label, state: isNow ? 'now' : 'next', detail: isNow ? liveDetail(job) : '' };
}

/**
 * This row has no stage record behind it; its state comes from `awaiting` and `checked`. A check
 * that ended without blurs is still done and says "0 blurs".
 */
function checkRow({ awaiting, checked }: ImportJob): StageRow {
  const row = { key: 'check', label: 'Check before sending' };
  if (awaiting === 'privacy') return { ...row, state: 'now', detail: 'Nothing sent yet' };
  return { ...row, state: checked ? 'done' : 'next', detail: checked ? countNoun(checked.blurs, 'blur') : '' };
}

export function screenStages(job: ImportJob): StageRow[] {
  const isChecked = privacyMode(job) === 'manual';
  const isDone = job.state === 'done';
  const { length } = sopsOf(job);
  // Empty until the user has started. "Sent as recorded" waits for `phase` to be set, because
  // before that nothing has been sent.
  const mode = job.go && (isChecked ? 'Check first' : !sentNothing(job) && 'Sent as recorded');
  const outcome = length > 0 ? countNoun(length, 'SOP') : 'No procedure found';
  // The check row goes right before judging, where the job stops for it, and just in manual mode.
  // Skipped stages get no row.
  const rows: StageRow[] = [
    { key: 'start', label: 'Start', state: screenPhase(job) === 'start' ? 'now' : 'done', detail: mode || '' },
    ...job.stages.flatMap((stage) => [
      ...(stage.key === 'judging' && isChecked ? [checkRow(job)] : []),
      ...(stage.skipped ? [] : [stageRow(job, stage)]),
    ]),
    { key: 'done', label: 'Done', state: 'next', detail: isDone ? outcome : '' },
  ];
  // Marks every row as done, the last one included, which is "next" up to here. The details stay
  // as they were built.
  return isDone ? rows.map((row) => ({ ...row, state: 'done' })) : rows;
}

export interface ScreenAction {
  kind: 'start' | 'choose' | 'review-go' | 'retry' | 'dismiss' | 'wait';
  label: string;
  reason: string;
}

/**
 * `checkFirst` matters in the start phase alone, where the user has not yet settled the mode.
 * After that the job itself tells it.
 */
export function screenAction(job: ImportJob, checkFirst: boolean): ScreenAction {
  const phase = screenPhase(job);
  const { length } = sopsOf(job);
  if (phase === 'start') {
    return checkFirst
      ? { kind: 'start', label: 'Start · check first', reason: 'You check every screen before anything is sent.' }
      : { kind: 'start', label: 'Start', reason: 'Nothing is sent until you start.' };
  }
  if (phase === 'choose') return { kind: 'choose', label: 'Write these', reason: '' };
  if (phase === 'paused') {
    // Must agree with the paused header, which makes the same distinction.
    const reason = mustReadAgain(job) ? 'The video is read again.' : 'Everything read and checked is kept.';
    return { kind: 'retry', label: 'Try again', reason };
  }
  if (phase === 'ended') return { kind: 'dismiss', label: 'Done', reason: addedSentence(job) };
  if (phase === 'done') {
    // With no SOP there is nothing to go to in Review, so the button just closes the import.
    if (length === 0) return { kind: 'dismiss', label: 'Done', reason: 'No procedure was found in this video.' };
    const reason = length === 1 ? 'Your SOP waits in Review.' : `Your ${length} SOPs wait in Review.`;
    return { kind: 'review-go', label: 'Go to Review', reason };
  }
  // Reached while the import works or waits for the check. The kind is "wait" in each of these
  // phases.
  const reason = checkIsAhead(job) ? 'You check the screens once they are read.' : 'Nothing needs you while it works.';
  return { kind: 'wait', label: 'Continue', reason };
}
