// The user's settings. What they changed and the main process has not yet confirmed is kept as a patch:
// only the patch is ever sent, and no record that arrives meanwhile overwrites it.

import type { Preferences } from '../../shared/preferences.ts';
import type { ManagedSettingsView } from '../../shared/requests/accounts.ts';
import { createStore } from './store.ts';

export interface SettingsState {
  /** The stored record with the patch on top. */
  prefs: Preferences;
  patch: Preferences;
  managed: ManagedSettingsView | null;
  /** A stored record has arrived. Until then `prefs` says nothing about what the user chose. */
  loaded: boolean;
}

export type SettingsStore = ReturnType<typeof createSettingsStore>;

export function createSettingsStore() {
  const { set, ...store } = createStore<SettingsState>({ prefs: {}, patch: {}, managed: null, loaded: false });
  return {
    ...store,
    change(changes: Preferences) {
      const { prefs, patch } = store.get();
      set({ prefs: { ...prefs, ...changes }, patch: { ...patch, ...changes } });
    },
    /** Takes the main process's record. `sent` is the patch that it answers; keys changed again since then stay. */
    receive(stored: Preferences, managed: ManagedSettingsView, sent: Preferences = {}) {
      const isAnswered = (key: string, value: unknown) => key in sent && Reflect.get(sent, key) === value;
      const open = Object.entries(store.get().patch).filter(([key, value]) => !isAnswered(key, value));
      const patch: Preferences = Object.fromEntries(open);
      set({ prefs: { ...stored, ...patch }, patch, managed, loaded: true });
    },
  };
}
