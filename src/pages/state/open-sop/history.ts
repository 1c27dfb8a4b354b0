// The undo history of the open SOP. Records are never changed in place, so a snapshot is the record itself.

import { type EditorDoc, type EditorStep, pictureOf } from './steps.ts';

const EDIT_HISTORY_LIMIT = 10;
const EDIT_COALESCE_MS = 800;

export interface EditHistory {
  /** Oldest first. */
  snapshots: readonly EditorDoc[];
  lastRecordedAt: number;
}

export const NO_HISTORY: EditHistory = { snapshots: [], lastRecordedAt: 0 };

/** The history after a change to `before`. A run of typing adds one snapshot in 800 ms. */
export function recordChange(history: EditHistory, before: EditorDoc, now: number, coalesce: boolean): EditHistory {
  const { snapshots, lastRecordedAt } = history;
  if (coalesce && snapshots.length > 0 && now - lastRecordedAt <= EDIT_COALESCE_MS) return history;
  return { snapshots: [...snapshots, before].slice(-EDIT_HISTORY_LIMIT), lastRecordedAt: now };
}

/** Gives the step's picture file, which the next save drops from the package, to every snapshot that shows it. */
export function keepPicture(history: EditHistory, lost: EditorStep, dataUrl: string): EditHistory {
  const shows = (step: EditorStep) => step.id === lost.id && pictureOf(step) === pictureOf(lost);
  const snapshots = history.snapshots.map((doc) => ({
    ...doc,
    steps: doc.steps.map((step) => (shows(step) ? { ...step, image_data: dataUrl } : step)),
  }));
  return { ...history, snapshots };
}

export function undoChange(history: EditHistory, live: EditorDoc): { history: EditHistory; doc: EditorDoc } | null {
  const snapshot = history.snapshots.at(-1);
  if (!snapshot) return null;
  // Only what the user writes goes back. Versions, flags and the change log belong to the file as it is now.
  const { title, overview, warnings, tags, author, department, category, created_at } = snapshot;
  const now = new Map(live.steps.map((step) => [step.id, step]));
  const steps = snapshot.steps.map((step) => restoredStep(step, now.get(step.id)));
  return {
    // Typing that follows an undo starts a run of its own.
    history: { snapshots: history.snapshots.slice(0, -1), lastRecordedAt: Number.NEGATIVE_INFINITY },
    doc: { ...live, title, overview, warnings, tags, author, department, category, created_at, steps },
  };
}

/** A save keeps a step's stored picture unless told otherwise, so an undone picture change has to say so. */
function restoredStep(then: EditorStep, now: EditorStep | undefined): EditorStep {
  if (then === now) return then;
  if (now && pictureOf(now) === pictureOf(then)) {
    const { frame_path, edited_path, image_edited, photo_removed, replaces_photo, blurred } = now;
    return { ...then, frame_path, edited_path, image_edited, photo_removed, replaces_photo, blurred };
  }
  if (then.image_data) return { ...then, replaces_photo: true };
  return pictureOf(then) ? then : { ...then, photo_removed: true };
}
