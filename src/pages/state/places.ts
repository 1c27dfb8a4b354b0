// Where in the program the user is. Only the commands that leave a place may change it: they save or ask first.

import type { AiProcessDraft } from '../rules/capture/draft.ts';
import type { Screen } from '../rules/screens.ts';
import { createStore } from './store.ts';

export interface PlacesState {
  screen: Screen;
  aiProcess: AiProcessDraft | null;
}

export type PlacesStore = ReturnType<typeof createPlacesStore>;

export function createPlacesStore() {
  const { set, ...store } = createStore<PlacesState>({ screen: 'library', aiProcess: null });
  return {
    ...store,
    showScreen: (screen: Screen) => set({ screen }),
    openDraft: (aiProcess: AiProcessDraft) => set({ aiProcess, screen: 'sop' }),
    /** Without a draft nothing happens. */
    changeDraft(change: (draft: AiProcessDraft) => Partial<AiProcessDraft>) {
      const { aiProcess } = store.get();
      if (aiProcess) set({ aiProcess: { ...aiProcess, ...change(aiProcess) } });
    },
    closeDraft: () => set({ aiProcess: null }),
  };
}
