// The only way in which the editor changes the open SOP, and its undo history.
// The operations belong to one opening of one SOP: whoever still holds them afterwards changes nothing.

import type { Clock } from '../../../shared/clock.ts';
import type { HeldPaths } from '../../rules/blur/text-blurs.ts';
import type { BlursState } from '../blurs.ts';
import { createStore, watchStore } from '../store.ts';
import { type EditHistory, followPicture, NO_HISTORY, recordChange, travel } from './history.ts';
import type { OpenSopStore } from './open-sop.ts';
import {
  type EditorDoc,
  type EditorStep,
  fileOfPicture,
  newPhotoPatch,
  newStep,
  newStepId,
  pictureOf,
  removedPhotoPatch,
  type StepKind,
  stepIndex,
  withLostFiles,
  withStepDeleted,
  withStepInserted,
  withStepMoved,
} from './steps.ts';

type DocFields = Partial<Omit<EditorDoc, 'steps'>>;
/** A function sees the newest state, and gives null when there is nothing to change. */
type Patch<Target, Fields> = Fields | ((target: Target) => Fields | null);

export interface EditSessionDeps {
  openSop: OpenSopStore;
  holds: { get(): Pick<BlursState, 'held'>; setHeld(held: HeldPaths): void };
  clock: Clock;
  /** The picture file that a step shows, as a data URL; null when it cannot be read. */
  copyPicture(step: EditorStep): Promise<string | null>;
}

export type EditSession = ReturnType<typeof createEditSession>;
export type EditorApi = ReturnType<EditSession['operations']>;

export function createEditSession({ openSop, holds, clock, copyPicture }: EditSessionDeps) {
  const { set, ...store } = createStore<EditHistory>(NO_HISTORY);
  watchStore(
    openSop,
    (state) => state.historyNo,
    () => set(NO_HISTORY),
  );

  function install(doc: EditorDoc) {
    const before = openSop.get().activeDoc?.steps ?? [];
    openSop.markDocEdited(doc);
    for (const step of withLostFiles(before, doc.steps)) keepForHistory(step);
  }

  function keepForHistory(lost: EditorStep) {
    const { historyNo } = openSop.get();
    void copyPicture(lost).then((image_data) => {
      if (image_data && openSop.get().historyNo === historyNo) set(followPicture(store.get(), lost, { image_data }));
    });
  }

  /** Each operation says whether it changed the SOP. `index` is where the caller last saw the step. */
  function operations(openNo: number) {
    const ownDoc = () =>
      openSop.get().openNo === openNo && !openSop.get().isViewOnly ? openSop.get().activeDoc : null;
    const editableDoc = () => (openSop.takesEdits() ? ownDoc() : null);
    const stateOf = (doc: EditorDoc) => ({ doc, held: holds.get().held });

    function change(doc: EditorDoc, fields: Partial<EditorDoc> | null, run?: unknown): boolean {
      if (!fields) return false;
      set(recordChange(store.get(), stateOf(doc), run));
      install({ ...doc, ...fields });
      return true;
    }

    function go(way: 'undo' | 'redo'): boolean {
      const doc = editableDoc();
      const gone = doc && travel(store.get(), stateOf(doc), way);
      if (!gone) return false;
      set(gone.history);
      holds.setHeld(gone.state.held);
      install(gone.state.doc);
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
      run?: unknown,
    ): boolean {
      const fields = found && (typeof patch === 'function' ? patch(found.step) : patch);
      if (!found || !fields) return false;
      const { doc, step, index } = found;
      return change(doc, { steps: doc.steps.with(index, { ...step, ...fields }) }, run);
    }

    return {
      /** Changes that follow each other in one `run` are undone together. */
      patchDoc(patch: Patch<EditorDoc, DocFields>, run?: unknown): boolean {
        const doc = editableDoc();
        return doc !== null && change(doc, typeof patch === 'function' ? patch(doc) : patch, run);
      },

      patchStep: (stepId: string, patch: Patch<EditorStep, Partial<EditorStep>>, run?: unknown, index?: number) =>
        patchFound(findStep(editableDoc(), stepId, index), patch, run),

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
        return found !== null && change(found.doc, { steps: withStepDeleted(found.doc.steps, found.index) });
      },

      deletePhoto: (stepId: string, index?: number) =>
        patchFound(findStep(editableDoc(), stepId, index), removedPhotoPatch),

      /** The photo was given before any leave began, so the leave waits for it and it still lands. */
      putPhoto(stepId: string, reading: Promise<string | null>): Promise<boolean> {
        const put = (dataUrl: string | null) =>
          dataUrl !== null && patchFound(findStep(ownDoc(), stepId), newPhotoPatch(dataUrl));
        return editableDoc() ? openSop.expect(reading.then(put)) : Promise.resolve(false);
      },

      /** Masks the words of blurs in these texts, until the blurs are written. */
      hold(held: HeldPaths): boolean {
        const doc = editableDoc();
        if (!doc) return false;
        set(recordChange(store.get(), stateOf(doc), undefined));
        holds.setHeld(held);
        return true;
      },

      undo: () => go('undo'),
      redo: () => go('redo'),
    };
  }

  /** A save has given the record's pictures other files, or made files of them. */
  function followSave(sent: EditorDoc, stored: EditorDoc) {
    const now = new Map(stored.steps.map((step) => [step.id, step]));
    for (const step of sent.steps) {
      const saved = now.get(step.id);
      if (saved && pictureOf(saved) !== pictureOf(step)) set(followPicture(store.get(), step, fileOfPicture(saved)));
    }
  }

  /** For a change that hides something: no way leads back to a record from before it. */
  function overwrite(doc: EditorDoc) {
    set(NO_HISTORY);
    openSop.markDocEdited(doc);
  }

  return { ...store, operations, followSave, overwrite };
}
