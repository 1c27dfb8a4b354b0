// Where in the program the user is. Only the commands that leave a place may change it: they save or ask first.

import type { AiProcessDraft } from '../rules/capture/draft.ts';
import type { Screen } from '../rules/screens.ts';
import { createStore } from './store.ts';

export type Place = 'duplicates' | 'review' | 'video';

export interface PlacesState {
  screen: Screen;
  /** What lies over the library. It stays under an SOP that is opened from it. */
  place: Place | null;
  aiProcess: AiProcessDraft | null;
}

export type PlacesStore = ReturnType<typeof createPlacesStore>;

export function createPlacesStore() {
  const { set, ...store } = createStore<PlacesState>({ screen: 'library', place: null, aiProcess: null });
  return {
    ...store,
    showScreen: (screen: Screen) => set({ screen }),
    showPlace: (place: Place | null) => set({ place }),
    openDraft: (aiProcess: AiProcessDraft) => set({ aiProcess, screen: 'sop' }),
    /** Without a draft nothing happens. */
    changeDraft(change: (draft: AiProcessDraft) => Partial<AiProcessDraft>) {
      const { aiProcess } = store.get();
      if (aiProcess) set({ aiProcess: { ...aiProcess, ...change(aiProcess) } });
    },
    closeDraft: () => set({ aiProcess: null }),
  };
}
