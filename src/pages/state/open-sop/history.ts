// The one undo history of the open SOP. Records are never changed in place, so a state holds the record itself.

import type { HeldPaths } from '../../rules/blur/text-blurs.ts';
import { type EditorDoc, type EditorStep, fileOfPicture, pictureOf } from './steps.ts';

/** Typing has no other history, so this must reach far back. */
const EDIT_HISTORY_LIMIT = 200;

/** All that an edit can change. */
export interface EditState {
  doc: EditorDoc;
  /** The texts in which blurs hold their words. */
  held: HeldPaths;
}

export interface EditHistory {
  /** What the next undo goes back to stands last; so with redo. */
  undo: readonly EditState[];
  redo: readonly EditState[];
  /** What the newest change was part of. */
  run: unknown;
}

export const NO_HISTORY: EditHistory = { undo: [], redo: [], run: undefined };

/** The history after a change to `before`. Changes that follow each other in one `run` are undone together. */
export function recordChange(history: EditHistory, before: EditState, run: unknown): EditHistory {
  if (run !== undefined && run === history.run) return history;
  return { undo: [...history.undo, before].slice(-EDIT_HISTORY_LIMIT), redo: [], run };
}

/** Tells every state that shows the step's picture where that is found from now on. */
export function followPicture(history: EditHistory, shown: EditorStep, found: Partial<EditorStep>): EditHistory {
  const isShown = (step: EditorStep) => step.id === shown.id && pictureOf(step) === pictureOf(shown);
  const follow = (state: EditState) => {
    const steps = state.doc.steps.map((step) => (isShown(step) ? { ...step, ...found } : step));
    return { ...state, doc: { ...state.doc, steps } };
  };
  return { ...history, undo: history.undo.map(follow), redo: history.redo.map(follow) };
}

export function travel(history: EditHistory, live: EditState, way: 'undo' | 'redo') {
  const state = history[way].at(-1);
  if (!state) return null;
  const back = way === 'undo' ? 'redo' : 'undo';
  const moved = { ...history, [way]: history[way].slice(0, -1), [back]: [...history[back], live], run: undefined };
  return { history: moved, state: { doc: restored(state.doc, live.doc), held: state.held } };
}

/** Only what the user writes goes back. Versions, flags and the change log belong to the file as it is now. */
function restored(then: EditorDoc, live: EditorDoc): EditorDoc {
  const { title, overview, warnings, tags, author, department, category, created_at } = then;
  const now = new Map(live.steps.map((step) => [step.id, step]));
  const steps = then.steps.map((step) => restoredStep(step, now.get(step.id)));
  return { ...live, title, overview, warnings, tags, author, department, category, created_at, steps };
}

/** A save keeps a step's stored picture unless told otherwise, so an undone picture change has to say so. */
function restoredStep(then: EditorStep, now: EditorStep | undefined): EditorStep {
  if (then === now) return then;
  if (now && pictureOf(now) === pictureOf(then)) return { ...then, ...fileOfPicture(now) };
  if (then.image_data) return { ...then, replaces_photo: true };
  return pictureOf(then) ? then : { ...then, photo_removed: true };
}
