// The way to the Duplicates screen, and what keeps the marks and the count of possible duplicates fresh.

import type { DupScope, ScanScope } from '../../shared/requests/duplicates.ts';
import { useStore, watchStore } from '../state/store.ts';
import type { App } from './app.ts';
import { useApp } from './context.ts';
import { goToPlace } from './leave.ts';

/** The folder to which the search is limited; '' for the whole library. */
const searchedFolder = (scope: DupScope, libraryRel: string) => (scope === 'folder' ? libraryRel : '');

export const scanScope = (folderRel: string): ScanScope => ({ scope: folderRel ? 'folder' : 'library', folderRel });

export function useSearchedFolder(): string {
  const { duplicates, library } = useApp().stores;
  const scope = useStore(duplicates, (state) => state.scope);
  return useStore(library, ({ libraryRel }) => searchedFolder(scope, libraryRel));
}

export function openDuplicates(app: App, focusDocId: string | null = null): Promise<boolean> {
  app.stores.duplicates.focusOn(focusDocId);
  return goToPlace(app, 'duplicates');
}

async function refreshFlagged(app: App, folderRel: string): Promise<void> {
  const isLatest = app.latest('dup-flagged');
  const ask = (rel: string) => app.bridge.dupFlagged(scanScope(rel)).catch(() => null);
  const inScope = await ask(folderRel);
  const whole = folderRel && isLatest() ? await ask('') : inScope;
  if (isLatest()) app.stores.duplicates.showFlagged(inScope?.ok ? inScope.ids : [], whole?.ok ? whole.count : 0);
}

export function followDuplicates(app: App): void {
  const { duplicates, library, openSop } = app.stores;
  const folderRel = () => searchedFolder(duplicates.get().scope, library.get().libraryRel);
  let isStale = false;

  /** The question costs a listing, so behind the editor it waits until that is closed. */
  function refresh(): void {
    isStale = openSop.get().activeId !== null;
    if (library.get().listing === null) {
      app.latest('dup-flagged');
      duplicates.showFlagged([], 0);
    } else if (!isStale) {
      void refreshFlagged(app, folderRel());
    }
  }

  app.bridge.onDupFingerprintsUpdated(duplicates.recompute);
  watchStore(library, ({ listing }) => listing, refresh);
  watchStore(library, folderRel, refresh);
  watchStore(duplicates, ({ scope, recomputeTick }) => `${scope} ${recomputeTick}`, refresh);
  watchStore(
    openSop,
    ({ activeId }) => activeId,
    () => isStale && refresh(),
  );
}
