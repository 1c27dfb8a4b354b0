// What selecting, moving, inserting and removing do to a process that is being edited. Each gives a new record.
// An insert point is named by the step before it: -1 is the one before the first step.

import { clamp } from '../../../shared/numbers.ts';
import { type NoteText, noteText } from '../../../shared/process.ts';
import { isBlankNote, isSameForm, type NoteEditStep, type ProcessEditStep, type ProcessForm } from './process-form.ts';

export interface AddPane {
  afterIdx: number;
  /** The lineages of the picked SOPs, in the order of picking: a new version keeps its place among them. */
  added: readonly string[];
  previewId: string | null;
}

export interface ProcessEdit {
  form: ProcessForm;
  /** The form as editing began. */
  baseline: ProcessForm;
  selection: number;
  /** The note that is being written. A new one has no snapshot to go back to. */
  noteEdit: { key: string; snapshot: NoteText | null } | null;
  addPane: AddPane | null;
  /** The steps that have just come from the adding pane. */
  freshKeys: ReadonlySet<string>;
}

export function beginProcessEdit(form: ProcessForm, selection = 0): ProcessEdit {
  return { form, baseline: form, selection, noteEdit: null, addPane: null, freshKeys: new Set() };
}

export const isDirty = ({ form, baseline, addPane }: ProcessEdit): boolean =>
  Boolean(addPane?.added.length) || !isSameForm(form, baseline);

/** -1 in an empty list. */
export const clampSelection = (selection: number, count: number) => clamp(selection, 0, count - 1);

export const changeForm = (edit: ProcessEdit, change: Partial<ProcessForm>): ProcessEdit => ({
  ...edit,
  form: { ...edit.form, ...change },
});

export function removeStep(edit: ProcessEdit, index: number): ProcessEdit {
  const { form, selection, noteEdit } = edit;
  const step = form.steps[index];
  if (!step || step.type === 'unsupported') return edit;
  const steps = form.steps.toSpliced(index, 1);
  return {
    ...changeForm(edit, { steps }),
    selection: selection > index ? selection - 1 : Math.max(0, clampSelection(selection, steps.length)),
    noteEdit: noteEdit?.key === step.key ? null : noteEdit,
  };
}

/** Changes the note that is being written. */
export function writeNote(edit: ProcessEdit, text: Partial<NoteText>): ProcessEdit {
  const isIt = (step: ProcessEditStep) => step.type === 'text' && step.key === edit.noteEdit?.key;
  return changeForm(edit, { steps: edit.form.steps.map((step) => (isIt(step) ? { ...step, ...text } : step)) });
}

export function finishNote(edit: ProcessEdit, how: 'done' | 'cancel'): ProcessEdit {
  const index = edit.form.steps.findIndex(({ key }) => key === edit.noteEdit?.key);
  const note = edit.form.steps[index];
  if (!edit.noteEdit || note?.type !== 'text') return edit;
  const { snapshot } = edit.noteEdit;
  if (!snapshot && (how === 'cancel' || isBlankNote(note))) return removeStep(edit, index);
  return { ...(snapshot && how === 'cancel' ? writeNote(edit, snapshot) : edit), noteEdit: null };
}

/** A note that is being written is done once another step is selected. */
export function selectStep(edit: ProcessEdit, index: number): ProcessEdit {
  const selected = { ...edit, selection: index };
  return edit.form.steps[index]?.key === edit.noteEdit?.key ? selected : finishNote(selected, 'done');
}

/** Selects the step and, when it is a note, begins to write it. */
export function pressStep(edit: ProcessEdit, index: number): ProcessEdit {
  const step = edit.form.steps[index];
  const selected = selectStep(edit, index);
  if (step?.type !== 'text' || selected.noteEdit) return selected;
  return { ...selected, noteEdit: { key: step.key, snapshot: noteText((field) => step[field]) } };
}

export function moveStep(edit: ProcessEdit, from: number, to: number): ProcessEdit {
  const { steps } = edit.form;
  const step = steps[from];
  if (!step || step.type === 'unsupported' || !steps[to] || from === to) return edit;
  return selectStep(changeForm(edit, { steps: steps.toSpliced(from, 1).toSpliced(to, 0, step) }), to);
}

/** The first of them is selected. */
function insertSteps(edit: ProcessEdit, afterIdx: number, added: ProcessEditStep[]): ProcessEdit {
  const { steps } = edit.form;
  const at = Math.min(afterIdx + 1, steps.length);
  return { ...changeForm(edit, { steps: steps.toSpliced(at, 0, ...added) }), selection: at };
}

export function addNote(edit: ProcessEdit, afterIdx: number, note: NoteEditStep): ProcessEdit {
  const inserted = finishNote(insertSteps(edit, afterIdx, [note]), 'done');
  return { ...inserted, noteEdit: { key: note.key, snapshot: null } };
}

export function openAddPane(edit: ProcessEdit, afterIdx: number): ProcessEdit {
  const finished = finishNote(edit, 'done');
  // A blank new note has just left the list. The place is still the one that was pressed.
  const before = new Set(edit.form.steps.slice(0, afterIdx + 1).map(({ key }) => key));
  const place = finished.form.steps.findLastIndex(({ key }) => before.has(key));
  return { ...finished, addPane: { afterIdx: place, added: [], previewId: null } };
}

export const previewSop = (edit: ProcessEdit, previewId: string): ProcessEdit =>
  edit.addPane ? { ...edit, addPane: { ...edit.addPane, previewId } } : edit;

export function togglePick(edit: ProcessEdit, lineageId: string, previewId: string): ProcessEdit {
  if (!edit.addPane) return edit;
  const { afterIdx, added } = edit.addPane;
  const picks = added.includes(lineageId) ? added.filter((other) => other !== lineageId) : [...added, lineageId];
  return { ...edit, addPane: { afterIdx, added: picks, previewId } };
}

/** Closes the pane; `steps` go in where it was opened. */
export function closeAddPane(edit: ProcessEdit, steps: ProcessEditStep[] = []): ProcessEdit {
  if (!edit.addPane || steps.length === 0) return { ...edit, addPane: null };
  const freshKeys = new Set(steps.map(({ key }) => key));
  return { ...insertSteps(edit, edit.addPane.afterIdx, steps), addPane: null, freshKeys };
}

export const lineagesIn = ({ steps }: Pick<ProcessForm, 'steps'>): ReadonlySet<string | null> =>
  new Set(steps.flatMap((step) => (step.type === 'sop' ? [step.ref_lineage_id] : [])));
