// The one SOP that is open in the editor: its record, its save status, and the work that has not reached it yet.
// Every edit installs a new record, so "did it change meanwhile?" is a comparison of two references.

import { type DocStatus, hasUnsavedChanges } from '../../rules/save.ts';
import { createStore } from '../store.ts';
import { watchSteps } from './step-watch.ts';
import type { EditorDoc } from './steps.ts';

/** The edit that Cancel can take back. It keeps its id when a save moves the SOP to a copy. */
export interface EditMarker {
  id: string;
  /** Settles when the main process is ready to keep the file as it was; never rejects. */
  begun: Promise<unknown>;
}

export interface OpenSopState {
  activeId: string | null;
  activeDoc: EditorDoc | null;
  docStatus: DocStatus;
  /** Opened from a file outside the library: never saved. */
  isViewOnly: boolean;
  /** Rises whenever a record is opened or closed. Whoever waited and finds another number changes nothing. */
  openNo: number;
  /** Rises whenever earlier records stop being this one's past, so that nothing can be undone into them. */
  historyNo: number;
  /** Part of every picture address. It stays through the page's own saves, or each would fetch all pictures again. */
  pictureStamp: string;
  /** The title in the file; a blank one never replaces it. */
  storedTitle: string;
  marker: EditMarker | null;
  focusTitle: boolean;
  /** How many moves are waiting for the SOP to be whole. Meanwhile nothing can be edited and no timer runs. */
  settling: number;
  /** It closes as soon as its file holds all. Whatever would only tell the editor of that file is left out. */
  isClosing: boolean;
  /** A move has waited long enough to be told. */
  slow: boolean;
  saving: boolean;
  /** Input that is not in the record yet: a tag half typed, a photo being read. */
  pendingInputs: number;
  /** Covers or masks that are shown, and enter the record only when it settles. */
  unwrittenBlurs: boolean;
}

/** Puts uncommitted input into the record. Before an autosave `leaving` is false: the user may still be typing it. */
export type Flush = (leaving: boolean) => void;

export type OpenSopStore = ReturnType<typeof createOpenSop>;

const CLOSED = {
  activeId: null,
  activeDoc: null,
  isViewOnly: false,
  pictureStamp: '',
  storedTitle: '',
  marker: null,
  focusTitle: false,
  isClosing: false,
};

export function createOpenSop() {
  const { set, get, subscribe } = createStore<OpenSopState>({
    ...CLOSED,
    docStatus: 'draft',
    openNo: 0,
    historyNo: 0,
    settling: 0,
    slow: false,
    saving: false,
    pendingInputs: 0,
    unwrittenBlurs: false,
  });
  const flushes = new Set<Flush>();
  const arriving = new Set<Promise<unknown>>();
  let flushing = false;

  const nextRecord = () => ({ docStatus: 'saved' as const, openNo: get().openNo + 1, historyNo: get().historyNo + 1 });
  const fromFile = (doc: EditorDoc) => ({ activeDoc: doc, pictureStamp: doc.updated_at, storedTitle: doc.title });

  /** Counts up until the returned function is called. */
  function count(counter: 'settling' | 'pendingInputs'): () => void {
    let counted = true;
    set({ [counter]: get()[counter] + 1 });
    return () => {
      if (counted) set({ [counter]: get()[counter] - 1 });
      counted = false;
    };
  }

  return {
    get,
    subscribe,
    subscribeToStep: watchSteps({ get, subscribe }),

    openRecord(
      id: string,
      doc: EditorDoc,
      how: Partial<Pick<OpenSopState, 'isViewOnly' | 'marker' | 'focusTitle'>> = {},
    ) {
      set({ ...CLOSED, ...how, ...fromFile(doc), ...nextRecord(), activeId: id });
    },
    closeRecord: () => set({ ...CLOSED, ...nextRecord() }),
    markDocEdited: (doc: EditorDoc) => set({ activeDoc: doc, docStatus: 'edited' }),
    /** For what has reached the file by another road than a save. */
    amend: (doc: EditorDoc) => set({ activeDoc: doc }),
    /** False while a move waits, except for the flush that the move itself asks for. */
    takesEdits: () => get().settling === 0 || flushing,
    setUnwrittenBlurs: (unwrittenBlurs: boolean) => set({ unwrittenBlurs }),
    beginSettling: () => count('settling'),
    setClosing: (isClosing: boolean) => set({ isClosing }),

    // What the saver learns.
    setSaving: (saving: boolean) => set({ saving }),
    setSlow: (slow: boolean) => set({ slow }),
    setStoredTitle: (storedTitle: string) => set({ storedTitle }),
    markSaved: (doc: EditorDoc) => set({ activeDoc: doc, docStatus: 'saved' }),
    markSaveFailed: () => set({ docStatus: 'save-error' }),
    moveToCopy: (id: string) => set({ activeId: id, historyNo: get().historyNo + 1 }),

    /** An editor registers while it holds input of its own; meanwhile the window counts as having unsaved work. */
    registerFlush(flush: Flush): () => void {
      flushes.add(flush);
      const uncount = count('pendingInputs');
      return () => {
        flushes.delete(flush);
        uncount();
      };
    },
    flushEditors(leaving: boolean) {
      flushing = true;
      for (const flush of [...flushes]) {
        try {
          flush(leaving);
        } catch (error) {
          console.error('An editor could not hand over its input:', error);
        }
      }
      flushing = false;
    },

    /** Work that will still change the record or its file. Leaving waits for it. */
    expect<T>(work: Promise<T>): Promise<T> {
      const uncount = count('pendingInputs');
      arriving.add(work);
      return work.finally(() => {
        arriving.delete(work);
        uncount();
      });
    },
    expected: () => [...arriving],
  };
}

/** Whether closing the window now could lose something. */
export function holdsUnsavedWork(state: OpenSopState): boolean {
  const isOutsideRecord = state.pendingInputs > 0 || state.unwrittenBlurs;
  return state.activeId !== null && (hasUnsavedChanges(state) || state.saving || isOutsideRecord);
}
