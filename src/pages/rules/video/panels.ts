// The words of the panels beside the live screen: the start form, the choice of procedures, and their progress.

import { clamp } from '../../../shared/numbers.ts';
import type { FacesLook, ImportJob, ProcedureProgress } from '../../../shared/video-import.ts';
import { countNoun, percentOf } from './clocks.ts';
import { sopsOf } from './phases.ts';

/**
 * Looked up by `faces.strip`, so a new strip value needs its phrase here.
 */
const STRIP_PLACES = Object.freeze({
  top: 'along the top',
  bottom: 'along the bottom',
  left: 'on the left',
  right: 'on the right',
});

/**
 * A missing `faces` differs from `found` being false: the first gives a conditional promise, the
 * second says outright that nothing is cropped.
 */
export function facesToggleLine(faces?: FacesLook): string {
  if (!faces) return 'Keeps only the shared screen, if there is a meeting.';
  return faces.found ? 'Keeps only the shared screen.' : 'No meeting found, so nothing is cropped.';
}

export function facesFoundHint(faces?: FacesLook): string {
  if (!faces?.found) return '';
  // A strip wins over a corner. With neither set, the hint falls back to the general wording
  // below.
  if (faces.strip) return `Meeting video found ${STRIP_PLACES[faces.strip]}.`;
  return faces.corner
    ? `Meeting window found at the ${faces.corner}.`
    : 'Meeting video found beside the shared screen.';
}

export type ChoiceKind = 'no-match' | 'rest';

/**
 * `hint` is used for "no-match" alone. With 3 procedures found there, selecting 3 gives "Write up
 * all 3" and selecting 2 gives "Write up 2". For "rest", a selection of 2 gives "Write up 2 more",
 * and an empty one drops the number.
 */
export function choiceWording(kind: ChoiceKind, hint: string, count: number, selected: number) {
  const procedures = countNoun(count, 'procedure');
  if (kind === 'rest') {
    return {
      title: `Also in this recording · ${procedures}`,
      line: 'We wrote what you asked for. These were found too — nothing was dropped.',
      primary: selected > 0 ? `Write up ${selected} more` : 'Write up',
      secondary: 'Not now',
    };
  }
  return {
    title: `Nothing in this recording matched “${hint}”`,
    line: `We found ${procedures} instead. Want the whole thing, or some of it?`,
    primary: selected === count ? `Write up all ${count}` : `Write up ${selected}`,
    secondary: 'Cancel import',
  };
}

export interface ProcedureRow {
  key: string;
  title: string;
  status: string;
  /** From 0 to 100. */
  progress: number;
}

function statusOf({ frames, done, started, steps }: ProcedureProgress): string {
  // Tests for null and not for zero, since a number of any size means the write-up has ended. It
  // goes first, because `done` may have reached `frames` by then as well.
  if (steps !== null) return countNoun(steps, 'step');
  // Every screen is through but the steps are not there yet, so a count such as "30 of 30 screens"
  // would look finished too early.
  if (done >= frames) return 'Tidying the steps';
  return started ? `${done} of ${frames} screens` : 'Waiting';
}

/** It stays below 100 until the steps are there, however many requests are answered. */
const progressOf = ({ steps, calls, answered }: ProcedureProgress) =>
  steps === null ? percentOf(clamp(answered, 0, calls - 1), calls) : 100;

/** What is being written; when all is done, the SOPs of every write-up. */
export function procedureListModel(job: ImportJob): ProcedureRow[] {
  if (job.state === 'done') {
    return sopsOf(job).map(({ id, title, steps }) => ({
      key: id,
      title,
      status: countNoun(steps, 'step'),
      progress: 100,
    }));
  }
  // Without a `write` record the list is empty. The start time serves as key, so a row keeps its
  // identity when its title arrives later. A row with 4 of 4 requests answered and `steps` still
  // null shows 75, as the answered count is held at 3 until the steps come.
  return (job.write?.procedures ?? []).map((procedure, at) => ({
    key: String(procedure.start),
    title: procedure.title || `Procedure ${at + 1}`,
    status: statusOf(procedure),
    progress: progressOf(procedure),
  }));
}
