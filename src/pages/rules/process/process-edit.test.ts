/*
 * The edit functions are chained on a four-step process, and the resulting record is printed as
 * one string that shows order, selection and unsaved changes together. Two further tests cover the
 * date that a new process is saved with and the width limits of the step list.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sopRow } from '../../../../test/support/pages/library-rows.ts';
import { clampLeftWidth } from './pane-widths.ts';
import {
  addNote,
  beginProcessEdit,
  closeAddPane,
  finishNote,
  isDirty,
  moveStep,
  openAddPane,
  type ProcessEdit,
  pressStep,
  removeStep,
  togglePick,
  writeNote,
} from './process-edit.ts';
import { blankForm, buildProcessSave, newNoteStep, newSopStep } from './process-form.ts';

/**
 * The title doubles as the lineage, so two steps made from "A" count as the same SOP although
 * their keys differ.
 */
const sop = (title: string) => newSopStep(sopRow(title, { lineage_id: title }), '');
const rename = (edit: ProcessEdit, text_title: string) => writeNote(edit, { text_title });
const blankAfter = (edit: ProcessEdit, afterIdx: number) => addNote(edit, afterIdx, newNoteStep(''));

/** The steps' names, the selected one in brackets; then "*" when there is something to save. */
function shown(edit: ProcessEdit): string {
  const names = edit.form.steps.map((step) =>
    step.type === 'sop' ? step.title_snapshot : Reflect.get(step, 'text_title'),
  );
  return names.map((name, at) => (at === edit.selection ? `[${name}]` : name)).join(' ') + (isDirty(edit) ? ' *' : '');
}

// The time zone set by the date test must not leak into other tests.
afterEach(() => void vi.unstubAllEnvs());

// Every case starts from A, A, n, B with the first step selected. Where a blank new note is
// dropped, the indexes after it shift: the note goes in at 0, so B is pressed at 4 and ends up
// selected at 3. Likewise the pane is opened after index 2, the second A, which becomes index 1
// once the note has gone, so C and D land between it and n.
test.each<[string, (edit: ProcessEdit) => ProcessEdit, string]>([
  ['swapping two steps of one SOP', (edit) => moveStep(edit, 0, 1), 'A [A] n B'],
  ['a move beyond the end', (edit) => moveStep(edit, 0, 4), '[A] A n B'],
  ['removing the last, selected step', (edit) => removeStep(pressStep(edit, 3), 3), 'A A [n] *'],
  ['a note changed and changed back', (edit) => rename(rename(pressStep(edit, 2), 'x'), 'n'), 'A A [n] B'],
  [
    'Cancel, after a second click on the note',
    (edit) => finishNote(pressStep(rename(pressStep(edit, 2), 'x'), 2), 'cancel'),
    'A A [n] B',
  ],
  ['Cancel on a new note', (edit) => finishNote(rename(blankAfter(edit, -1), 'x'), 'cancel'), '[A] A n B'],
  ['leaving a blank new note for a later step', (edit) => pressStep(blankAfter(edit, -1), 4), 'A A n [B]'],
  [
    'adding SOPs below a blank new note',
    (edit) => closeAddPane(openAddPane(blankAfter(edit, -1), 2), [sop('C'), sop('D')]),
    'A A [C] D n B *',
  ],
  ['a pick that has not gone in yet', (edit) => togglePick(openAddPane(edit, 0), 'C', 'c1'), '[A] A n B *'],
])('%s', (_, change, expected) => {
  const steps = [sop('A'), sop('A'), { ...newNoteStep(''), text_title: 'n' }, sop('B')];
  expect(shown(change(beginProcessEdit({ ...blankForm({ author: '', department: '' }, 0), steps })))).toBe(expected);
});

// 04:00 UTC on 6 March is 20:00 on 5 March in Los Angeles, so taking the UTC day would give the
// wrong date.
test('a process that is made on a Californian evening is dated that day', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const form = blankForm({ author: '', department: '' }, Date.parse('2026-03-06T04:00:00Z'));
  expect(buildProcessSave(form).createdAt).toBe('2026-03-05T00:00:00');
});

// At 1280 the default is a third, 427, and the most is 1280 - 10 - 420 = 850. With the rail
// beside, 340 comes off first: 1260 / 3 = 420, and at most 830.
test.each([
  [null, 1280, false, 427],
  [2000, 1280, false, 850],
  [100, 1280, false, 380],
  [null, 1600, true, 420],
  [2000, 1600, true, 830],
])('the list asked for %s px of %i', (wanted, windowWidth, railBeside, width) => {
  expect(clampLeftWidth(wanted, windowWidth, railBeside)).toBe(width);
});
