// The open library: what is in it, what the user may do there, and where in it they are looking.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import type { Clock } from '../../shared/clock.ts';
import type { LibraryListing } from '../../shared/listing.ts';
import type { Favorite } from '../../shared/requests/shell.ts';
import { createHiddenItemsTracker } from '../rules/hidden-items.ts';
import { type LibraryRights, toLibraryRights } from '../rules/rights.ts';
import { createStore } from './store.ts';

export type ShownListing = Pick<LibraryListing, 'tree' | 'rootName'>;

export interface LibraryState {
  /** The last listing that succeeded, without the SOPs that are being deleted. */
  listing: ShownListing | null;
  /** Why the newest listing failed; null once one succeeds. */
  listingError: string | null;
  favorites: readonly Favorite[];
  capabilities: CapabilitiesView | null;
  rights: LibraryRights;
  /** The folder on screen; '' is the root. */
  libraryRel: string;
  searchQuery: string;
  searchIncludeKeywords: boolean;
  /** Counts the searches for a tag, which begin without the filters that were set before. */
  tagSearches: number;
  /** The SOP that is on its way from cloud storage. */
  hydratingId: string | null;
}

export type LibraryStore = ReturnType<typeof createLibraryStore>;

const UNLISTED = {
  listing: null,
  listingError: null,
  favorites: [],
  libraryRel: '',
  searchQuery: '',
  searchIncludeKeywords: false,
  hydratingId: null,
};

export function createLibraryStore(clock: Clock) {
  const { set, ...store } = createStore<LibraryState>({
    ...UNLISTED,
    tagSearches: 0,
    capabilities: null,
    rights: toLibraryRights(null),
  });
  const hidden = createHiddenItemsTracker(clock.elapsed);
  // Listings run side by side. Their tickets tell which was asked for last, whichever answers last.
  let newest: { answer: ShownListing | null; ticket: number } = { answer: null, ticket: 0 };
  let stale = false;

  function showNewest(change: Partial<LibraryState> = {}) {
    const { answer, ticket } = newest;
    set({ ...change, listing: answer && { rootName: answer.rootName, tree: hidden.apply(answer.tree, ticket) } });
  }

  return {
    ...store,
    listingStarted() {
      stale = false;
      return hidden.listingStarted();
    },
    /** The library has changed, and no listing has been asked for since. */
    isStale: () => stale,
    markStale() {
      stale = true;
    },
    showListing(answer: ShownListing, ticket: number) {
      if (ticket < newest.ticket) return;
      newest = { answer, ticket };
      showNewest({ listingError: null });
    },
    listingFailed(listingError: string, ticket: number) {
      if (ticket > newest.ticket) set({ listingError });
    },
    hideDocs(ids: string[]) {
      hidden.hide(ids);
      showNewest();
    },
    deletesEnded(deleted: string[], failed: string[]) {
      hidden.settled(deleted);
      hidden.unhide(failed);
      showNewest();
    },
    setFavorites: (favorites: readonly Favorite[]) => set({ favorites }),
    setCapabilities: (capabilities: CapabilitiesView | null) =>
      set({ capabilities, rights: toLibraryRights(capabilities) }),
    showFolder: (libraryRel: string) => set({ libraryRel }),
    searchTag: (tag: string) =>
      set({ libraryRel: '', searchQuery: tag, searchIncludeKeywords: true, tagSearches: store.get().tagSearches + 1 }),
    setSearch: (searchQuery: string, searchIncludeKeywords: boolean) => set({ searchQuery, searchIncludeKeywords }),
    setHydrating: (hydratingId: string | null) => set({ hydratingId }),
    /** For another library or user. Listings of the old one that are still on their way are dropped too. */
    forget() {
      newest = { answer: null, ticket: hidden.listingStarted() };
      set(UNLISTED);
    },
  };
}
