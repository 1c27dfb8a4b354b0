// What the list and the right pane show of one step, while the process is read and while it is edited.

import { counted } from '../../../shared/counted.ts';
import type { ProcessStepView, VersionDrift } from '../../../shared/requests/processes.ts';
import { folderPathLabel } from '../folders.ts';
import type { AddPane } from './process-edit.ts';
import type { LineageRows, ProcessEditStep } from './process-form.ts';

/**
 * `kind`, and for an SOP also `state`, must be checked before the rest can be read: only an SOP
 * row in state `ok` carries a `docId`, so a row without one offers nothing to open.
 */
export type ProcessStepRow = { key: string; title: string; line: string } & (
  | { kind: 'unsupported' }
  | { kind: 'note'; body: string }
  | { kind: 'sop'; state: 'syncing' | 'missing' }
  | { kind: 'sop'; state: 'ok'; docId: string; drift: VersionDrift | null }
);

const PREVIEW_LENGTH = 300;
const AWAY_LINES = { syncing: 'Still downloading from your cloud storage', missing: 'No longer in this library' };

/**
 * The text is cut before its blanks are collapsed, so the regex works on 300 characters at most,
 * and a note with line breaks or runs of blanks gives a shorter preview.
 */
export const notePreview = (text: string) => text.slice(0, PREVIEW_LENGTH).replace(/\s+/g, ' ').trim();

function unsupportedRow(key: string, title: string): ProcessStepRow {
  const line = title.trim() ? `“${title.trim()}”, kept as it is` : 'Kept as it is';
  return { key, kind: 'unsupported', title: 'Needs a newer version of Ostrel', line };
}

function noteRow(key: string, title: string, body: string): ProcessStepRow {
  return { key, kind: 'note', title, line: notePreview(body), body };
}

/**
 * `||` and not `??`: an empty version is shown as 1.0 just as a null one is.
 */
const sopLine = (doc: { version: string | null; folder: string }, rootLabel: string) =>
  `v${doc.version || '1.0'} · ${folderPathLabel(rootLabel, doc.folder)}`;

export function readStepRow(view: ProcessStepView, index: number, rootLabel: string): ProcessStepRow {
  // The key is the position, so it names the same step only while the order stands still. Steps
  // being edited can move and bring their own key.
  const key = `r${index}`;
  if (view.state === 'unsupported') return unsupportedRow(key, view.title);
  if (view.type === 'text') return noteRow(key, view.textTitle, view.textBody);
  const { state, doc, drift, titleSnapshot } = view;
  // Unsupported steps have returned above, so the states left here are those that `AWAY_LINES` has
  // a sentence for.
  if (state !== 'ok') return { key, kind: 'sop', state, title: titleSnapshot || 'SOP', line: AWAY_LINES[state] };
  const title = doc.title || titleSnapshot || 'Untitled SOP';
  return { key, kind: 'sop', state, title, line: sopLine(doc, rootLabel), docId: doc.id, drift };
}

/** `opened`: the steps as the process was opened. Only they tell an SOP that is still in the cloud from one that has gone. */
export function editStepRow(
  step: ProcessEditStep,
  rows: LineageRows,
  rootLabel: string,
  opened: readonly ProcessStepView[] = [],
): ProcessStepRow {
  const { key } = step;
  if (step.type === 'unsupported') return unsupportedRow(key, step.title);
  if (step.type === 'text') return noteRow(key, step.text_title, step.text_body);
  // While editing, the title comes from the step's snapshot even when the SOP is found below;
  // reading prefers the SOP's present title.
  const title = step.title_snapshot || 'Untitled SOP';
  const doc = rows.get(step.ref_lineage_id ?? '');
  if (!doc) {
    // Rows alone cannot tell why an SOP is absent. Unless the same lineage was syncing when the
    // process was opened, the step counts as missing, and so does each unfound step when the
    // caller leaves `opened` out.
    const isAway = opened.some(
      (view) => view.state === 'syncing' && 'refLineageId' in view && view.refLineageId === step.ref_lineage_id,
    );
    const state = isAway ? 'syncing' : 'missing';
    return { key, kind: 'sop', state, title, line: AWAY_LINES[state] };
  }
  return { key, kind: 'sop', state: 'ok', title, line: sopLine(doc, rootLabel), docId: doc.id, drift: null };
}

export function stepCountText(steps: readonly ProcessEditStep[]): string {
  // `Object.groupBy` makes no key for a type that does not occur, hence the empty defaults.
  const { sop = [], text = [] } = Object.groupBy(steps, ({ type }) => type);
  const parts = [sop.length > 0 && counted(sop.length, 'SOP'), text.length > 0 && counted(text.length, 'note')];
  return parts.filter(Boolean).join(' · ') || 'No steps yet';
}

export function insertPointText(afterIdx: number, count: number): string {
  if (count === 0) return 'as the first steps';
  // `afterIdx` counts from 0, and a negative one means before the first step. With three steps, 2
  // gives “after step 3, at the end”, 0 gives “after step 1” and -1 gives “at the start”.
  if (afterIdx >= count - 1) return `after step ${count}, at the end`;
  return afterIdx < 0 ? 'at the start' : `after step ${afterIdx + 1}`;
}

/** The number that an SOP gets, or would get, when the picks go in. */
export function addedStepNumber({ afterIdx, added }: AddPane, lineageId: string | null): number {
  // The 2 is one for the step after `afterIdx` and one for counting from 1. With `afterIdx` 1 and
  // two picks, the picks become steps 3 and 4, and an SOP not yet picked would become step 5.
  const place = added.indexOf(lineageId ?? '');
  return afterIdx + 2 + (place < 0 ? added.length : place);
}
