// How far a newer release has come. The top bar and the settings both show it.

import { createStore } from './store.ts';

export interface UpdateStatus {
  phase: 'idle' | 'checking' | 'not-available' | 'available' | 'downloading' | 'downloaded' | 'error';
  version: string;
  percent: number;
  message: string;
}

export type UpdateStore = ReturnType<typeof createUpdateStore>;

export function createUpdateStore() {
  const { set, ...store } = createStore<UpdateStatus>({ phase: 'idle', version: '', percent: 0, message: '' });
  return {
    ...store,
    enter: (phase: UpdateStatus['phase'], facts: Partial<Omit<UpdateStatus, 'phase'>> = {}) => set({ phase, ...facts }),
  };
}
