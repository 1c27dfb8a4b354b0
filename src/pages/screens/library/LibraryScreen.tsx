// The library screen: joins the stores and commands to the banners and the browser below them.

import { CircleAlert } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { App } from '../../commands/app.ts';
import { useApp } from '../../commands/context.ts';
import { startNewSop } from '../../commands/draft.ts';
import {
  bulkDeleteSops,
  createLibraryFolder,
  deleteLibraryFolder,
  deleteProcess,
  deleteSop,
  moveToFolder,
  refreshLibrary,
  renameLibraryFolder,
  setSaveLocation,
  toggleFavorite,
} from '../../commands/library.ts';
import { selectSop } from '../../commands/open.ts';
import { newProcess, openProcess } from '../../commands/process/open.ts';
import { mergeSelected, unmergeSop } from '../../commands/versions/lineage.ts';
import { nearestFolder } from '../../rules/folders.ts';
import { refOfRow } from '../../rules/process/process-nav.ts';
import type { LibraryState, ShownListing } from '../../state/library.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Obstacle } from '../../ui/Obstacle.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import type { LibraryActions } from './actions.ts';
import { LibraryBanners } from './banners/LibraryBanners.tsx';
import { LibraryExplorer } from './LibraryExplorer.tsx';
import { VideoDrop } from './VideoDrop.tsx';
import './LibraryScreen.css';

/**
 * Chooses among three states of the store. With neither listing nor error the library is still
 * loading; an error alone fills the screen; with a listing the explorer shows, even when there is
 * an error as well.
 */
export function LibraryScreen() {
  const library = useStore(useApp().stores.library);
  const { listing, listingError, capabilities } = library;
  // `listing && listingError` sends the error to the banners only when there is an older listing
  // to call stale. Without a listing the value is null, and Unlisted shows the message instead, so
  // it never appears twice.
  return (
    <VideoDrop className="library-screen">
      {(listing || listingError) && (
        <LibraryBanners capabilities={capabilities} staleBecause={listing && listingError} />
      )}
      {listing ? <ConnectedExplorer {...library} listing={listing} /> : <Unlisted error={listingError} />}
    </VideoDrop>
  );
}

/**
 * Stands in for the explorer as long as there is no listing, both before the first answer and
 * after a failure.
 */
function Unlisted({ error }: { error: string | null }) {
  const app = useApp();
  const [retrying, setRetrying] = useState(false);
  // Null means that no answer has come yet. The hooks above must stay ahead of this return, as
  // React needs them in every render.
  if (error === null) return <Loading>Loading your library…</Loading>;

  // The result of the refresh isn't read here. The screen moves on when the store gets a listing
  // or another error; `retrying` only drives the button.
  async function retry() {
    setRetrying(true);
    await refreshLibrary(app);
    setRetrying(false);
  }
  return (
    <Obstacle icon={CircleAlert} failed title="Your library didn’t open" message={error}>
      <Button busy={retrying && 'Trying…'} onClick={retry}>
        Try again
      </Button>
    </Obstacle>
  );
}

/**
 * Takes `listing` and `libraryRel` out of the state because the explorer must not get the stored
 * folder as it is, but `rel`, which is checked against the tree.
 */
function ConnectedExplorer({ listing, libraryRel, ...library }: LibraryState & { listing: ShownListing }) {
  const app = useApp();
  // Keeps one actions object for as long as the app is the same, so the explorer doesn't get new
  // functions with each change of the store.
  const actions = useMemo(() => actionsOf(app), [app]);
  // The stored folder may be missing from a newer tree, for instance after it was deleted or
  // renamed. Everything below works with `rel`, so the screen is right in this very render, before
  // the store has caught up.
  const rel = useMemo(() => nearestFolder(listing.tree, libraryRel), [listing, libraryRel]);

  // The top bar follows when the folder is gone, and new SOPs go into whichever one is on screen.
  useEffect(() => {
    // Writes only when the two differ; once the store holds `rel`, the effect has nothing more to
    // do and can't go round in circles.
    if (rel !== libraryRel) app.stores.library.showFolder(rel);
  }, [app, rel, libraryRel]);
  // Runs on mount and whenever `rel` changes. `void` drops the promise, since an effect may return
  // only a cleanup function or nothing.
  useEffect(() => void setSaveLocation(app, rel), [app, rel]);

  // Picks out the one field that is needed, the ids that the explorer marks as possible
  // duplicates.
  const dupFlaggedIds = useStore(app.stores.duplicates, ({ flaggedIds }) => flaggedIds);
  return (
    <LibraryExplorer
      listing={listing}
      rel={rel}
      favorites={library.favorites}
      rights={library.rights}
      query={library.searchQuery}
      includeKeywords={library.searchIncludeKeywords}
      tagSearches={library.tagSearches}
      hydratingId={library.hydratingId}
      dupFlaggedIds={dupFlaggedIds}
      actions={actions}
    />
  );
}

/**
 * Ties the commands to this app, so the components below need neither the app nor the stores.
 * `showFolder`, `search` and `tell` are handed on as bare functions and must work without their
 * owner as `this`.
 */
function actionsOf(app: App): LibraryActions {
  const { library } = app.stores;
  return {
    newSop: () => startNewSop(app),
    openSop: (id) => selectSop(app, id),
    deleteSop: (id, title) => deleteSop(app, id, title),
    newProcess: () => newProcess(app),
    // Opening needs only a reference made from the row, while deleting takes the whole row.
    openProcess: (row) => openProcess(app, refOfRow(row)),
    deleteProcess: (row) => deleteProcess(app, row),
    deleteSops: (ids) => bulkDeleteSops(app, ids),
    mergeSops: (ids) => mergeSelected(app, ids),
    unmergeSop: (token, title) => unmergeSop(app, { token, title }),
    move: (subject, destRel, destLabel) => moveToFolder(app, subject, destRel, destLabel),
    showFolder: library.showFolder,
    createFolder: (parentRel, name) => createLibraryFolder(app, parentRel, name),
    renameFolder: (rel, name) => renameLibraryFolder(app, rel, name),
    deleteFolder: (rel, name) => deleteLibraryFolder(app, rel, name),
    toggleFavorite: (rel, isFavorite) => toggleFavorite(app, rel, isFavorite),
    search: library.setSearch,
    tell: app.toast,
  };
}
