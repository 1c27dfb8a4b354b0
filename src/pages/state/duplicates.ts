// What the library, the top bar and the reader show of possible duplicates.

import type { DupScope } from '../../shared/requests/duplicates.ts';
import { recall, remember } from './page-storage.ts';
import { createStore } from './store.ts';

export interface DuplicatesState {
  /** The SOP that the Duplicates screen opens on. */
  focusDocId: string | null;
  scope: DupScope;
  /** The SOPs that stand in a pair, within the scope. */
  flaggedIds: ReadonlySet<string>;
  /** The pairs of the whole library. */
  pending: number;
  /** Raised whenever fingerprints change or a pair is settled. */
  recomputeTick: number;
}

export type DuplicatesStore = ReturnType<typeof createDuplicatesStore>;

const SCOPE_KEY = 'ostrel_dup_scope';

export function createDuplicatesStore() {
  const { set, ...store } = createStore<DuplicatesState>({
    focusDocId: null,
    scope: recall(SCOPE_KEY) === 'folder' ? 'folder' : 'library',
    flaggedIds: new Set(),
    pending: 0,
    recomputeTick: 0,
  });
  return {
    ...store,
    focusOn: (focusDocId: string | null) => set({ focusDocId }),
    setScope(scope: DupScope) {
      remember(SCOPE_KEY, scope);
      set({ scope });
    },
    /** The same ids again draw nothing anew. */
    showFlagged(ids: readonly string[], pending: number) {
      const { flaggedIds } = store.get();
      const isSame = ids.length === flaggedIds.size && ids.every((id) => flaggedIds.has(id));
      set({ flaggedIds: isSame ? flaggedIds : new Set(ids), pending });
    },
    recompute: () => set({ recomputeTick: store.get().recomputeTick + 1 }),
  };
}
