// The only way in which the editor changes the open SOP, and its undo history.
// The operations belong to one opening of one SOP: whoever still holds them afterwards changes nothing.

import type { Clock } from '../../../shared/clock.ts';
import { createStore, watchStore } from '../store.ts';
import { type EditHistory, keepPicture, NO_HISTORY, recordChange, undoChange } from './history.ts';
import type { OpenSopStore } from './open-sop.ts';
import {
  type EditorDoc,
  type EditorStep,
  newPhotoPatch,
  newStep,
  newStepId,
  pictureOf,
  removedPhotoPatch,
  type StepKind,
  stepIndex,
  withStepDeleted,
  withStepInserted,
  withStepMoved,
} from './steps.ts';

type DocFields = Partial<Omit<EditorDoc, 'steps'>>;
/** A function sees the newest state, and gives null when there is nothing to change. */
type Patch<Target, Fields> = Fields | ((target: Target) => Fields | null);

export interface EditSessionDeps {
  openSop: OpenSopStore;
  clock: Clock;
  /** The picture file that a step shows, as a data URL; null when it cannot be read. */
  copyPicture(step: EditorStep): Promise<string | null>;
}

export type EditSession = ReturnType<typeof createEditSession>;
export type EditorApi = ReturnType<EditSession['operations']>;

export function createEditSession({ openSop, clock, copyPicture }: EditSessionDeps) {
  const { set, ...store } = createStore<EditHistory>(NO_HISTORY);
  watchStore(
    openSop,
    (state) => state.historyNo,
    () => set(NO_HISTORY),
  );

  /** The next save drops the file from the package, so Undo needs a copy of its own. */
  function keepForUndo(lost: EditorStep) {
    if (lost.image_data || !pictureOf(lost)) return;
    const { historyNo } = openSop.get();
    void copyPicture(lost).then((dataUrl) => {
      if (dataUrl && openSop.get().historyNo === historyNo) set(keepPicture(store.get(), lost, dataUrl));
    });
  }

  /** Each operation says whether it changed the SOP. `index` is where the caller last saw the step. */
  function operations(openNo: number) {
    const ownDoc = () =>
      openSop.get().openNo === openNo && !openSop.get().isViewOnly ? openSop.get().activeDoc : null;
    const editableDoc = () => (openSop.takesEdits() ? ownDoc() : null);

    function change(doc: EditorDoc, fields: Partial<EditorDoc> | null, coalesce = false): boolean {
      if (!fields) return false;
      set(recordChange(store.get(), doc, clock.elapsed(), coalesce));
      openSop.markDocEdited({ ...doc, ...fields });
      return true;
    }

    function findStep(doc: EditorDoc | null, stepId: string, hint?: number) {
      const index = doc ? stepIndex(doc.steps, stepId, hint) : -1;
      const step = doc?.steps[index];
      return doc && step ? { doc, step, index } : null;
    }

    function patchFound(
      found: ReturnType<typeof findStep>,
      patch: Patch<EditorStep, Partial<EditorStep>>,
      coalesce = false,
    ): boolean {
      const fields = found && (typeof patch === 'function' ? patch(found.step) : patch);
      if (!found || !fields) return false;
      const { doc, step, index } = found;
      change(doc, { steps: doc.steps.with(index, { ...step, ...fields }) }, coalesce);
      if (fields.replaces_photo || fields.photo_removed) keepForUndo(step);
      return true;
    }

    return {
      patchDoc(patch: Patch<EditorDoc, DocFields>, coalesce = false): boolean {
        const doc = editableDoc();
        return doc !== null && change(doc, typeof patch === 'function' ? patch(doc) : patch, coalesce);
      },

      patchStep: (stepId: string, patch: Patch<EditorStep, Partial<EditorStep>>, coalesce = false, index?: number) =>
        patchFound(findStep(editableDoc(), stepId, index), patch, coalesce),

      /** `afterIndex` −1 is the top. */
      insertHere(afterIndex: number, kind: StepKind): boolean {
        const doc = editableDoc();
        const step = newStep(newStepId(clock.now()), kind);
        return doc !== null && change(doc, { steps: withStepInserted(doc.steps, afterIndex, step) });
      },

      moveStep(stepId: string, toIndex: number, index?: number): boolean {
        const found = findStep(editableDoc(), stepId, index);
        const steps = found && withStepMoved(found.doc.steps, found.index, toIndex);
        return found !== null && change(found.doc, steps && { steps });
      },

      deleteStep(stepId: string, index?: number): boolean {
        const found = findStep(editableDoc(), stepId, index);
        if (!found) return false;
        change(found.doc, { steps: withStepDeleted(found.doc.steps, found.index) });
        keepForUndo(found.step);
        return true;
      },

      deletePhoto: (stepId: string, index?: number) =>
        patchFound(findStep(editableDoc(), stepId, index), removedPhotoPatch),

      /** The photo was given before any leave began, so the leave waits for it and it still lands. */
      putPhoto(stepId: string, reading: Promise<string | null>): Promise<boolean> {
        const put = (dataUrl: string | null) =>
          dataUrl !== null && patchFound(findStep(ownDoc(), stepId), newPhotoPatch(dataUrl));
        return editableDoc() ? openSop.expect(reading.then(put)) : Promise.resolve(false);
      },

      undo(): boolean {
        const doc = editableDoc();
        const undone = doc && undoChange(store.get(), doc);
        if (!undone) return false;
        set(undone.history);
        openSop.markDocEdited(undone.doc);
        return true;
      },
    };
  }

  /** For a change that hides something: no way leads back to a record from before it. */
  function overwrite(doc: EditorDoc) {
    set(NO_HISTORY);
    openSop.markDocEdited(doc);
  }

  return { ...store, operations, overwrite };
}
