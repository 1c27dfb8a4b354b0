// The process page: the process on screen, its edit, and the context that the reader gets from it.

import type { OpenedProcess } from '../../shared/requests/processes.ts';
import type { HeldProcessFacts } from '../../shared/requests/review.ts';
import { isDirty, type ProcessEdit } from '../rules/process/process-edit.ts';
import { type ProcessNav, type ProcessRef, withDocRenamed } from '../rules/process/process-nav.ts';
import { createStore } from './store.ts';

export type LoadedProcess = Omit<OpenedProcess, 'slug'> & { slug: string | null; held?: HeldProcessFacts };

/** A question that stands inside the page. */
export interface InlineQuestion {
  text: string;
  no: string;
  yes: string;
  /** Yes loses something. */
  danger?: true;
}

export interface ProcessState {
  /** Grows with every process that is shown or left: an answer for an earlier visit is dropped. */
  visit: number;
  /** Null for a process that has not been saved yet. */
  ref: ProcessRef | null;
  loaded: LoadedProcess | null;
  loading: boolean;
  loadError: string;
  /** While reading. An edit has its own. */
  selection: number;
  edit: ProcessEdit | null;
  saving: boolean;
  saveError: string;
  question: (InlineQuestion & { answer(yes: boolean): void }) | null;
  /** The process or its SOPs are on their way from cloud storage. */
  download: { token: string; done: number; total: number } | null;
  /** The process from which the SOP in the reader was opened. */
  processNav: ProcessNav | null;
}

export type ProcessStore = ReturnType<typeof createProcessStore>;

const NO_PAGE = {
  ref: null,
  loaded: null,
  loading: false,
  loadError: '',
  selection: 0,
  edit: null,
  saving: false,
  saveError: '',
  question: null,
  download: null,
  processNav: null,
};

export const hasUnsavedProcess = ({ edit }: ProcessState): boolean => edit !== null && isDirty(edit);

export function createProcessStore() {
  const { set, ...store } = createStore<ProcessState>({ ...NO_PAGE, visit: 0 });
  const closeQuestion = () => store.get().question?.answer(false);
  let asked: Promise<boolean> = Promise.resolve(false);

  return {
    ...store,
    /** Drops all that the page held, unsaved or not. */
    reset(next: Partial<Pick<ProcessState, 'ref' | 'selection' | 'edit' | 'processNav'>> = {}) {
      closeQuestion();
      set({ ...NO_PAGE, ...next, visit: store.get().visit + 1 });
    },
    /** An SOP of the process that is being worked through has a new id. */
    renameInNav(fromId: string, toId: string) {
      const { processNav } = store.get();
      if (processNav) set({ processNav: withDocRenamed(processNav, fromId, toId) });
    },
    loadStarted: () => set({ loading: true, loadError: '' }),
    loadEnded: (outcome: { loaded: LoadedProcess } | { loadError: string }) =>
      set({ ...outcome, loading: false, download: null }),
    setDownload: (download: ProcessState['download']) => set({ download }),
    select: (selection: number) => set({ selection }),

    beginEdit: (edit: ProcessEdit) => set({ edit }),
    /** Nothing changes while a save runs: it would not be in the file. */
    change(how: (edit: ProcessEdit) => ProcessEdit) {
      const { edit, saving, saveError } = store.get();
      if (!edit || saving) return;
      const next = how(edit);
      set({ edit: next, saveError: next.form.title === edit.form.title ? saveError : '' });
    },
    stopEdit() {
      closeQuestion();
      set({ edit: null, saving: false, saveError: '', selection: store.get().edit?.selection ?? 0 });
    },
    saveStarted() {
      closeQuestion();
      set({ saving: true, saveError: '' });
    },
    saveFailed: (saveError: string) => set({ saving: false, saveError }),

    /** One question at a time. Asked again while it is open, both get its answer; closed another way, it says no. */
    ask(question: InlineQuestion): Promise<boolean> {
      if (store.get().question?.text === question.text) return asked;
      closeQuestion();
      asked = new Promise((resolve) => {
        function answer(yes: boolean) {
          set({ question: null });
          resolve(yes);
        }
        set({ question: { ...question, answer } });
      });
      return asked;
    },
    closeQuestion,
  };
}
