// Where in the program the user is. Only the commands that leave a place may change it: they save or ask first.

import type { Screen } from '../rules/screens.ts';
import { createStore } from './store.ts';

/** A new SOP that is being staged and has no file yet. */
export interface AiProcessDraft {
  mode: 'new';
}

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
    closeDraft: () => set({ aiProcess: null }),
  };
}
