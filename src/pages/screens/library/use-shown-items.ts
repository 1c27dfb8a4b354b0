// The items on screen: everything below the current folder, sorted, then narrowed by search and filters.

import { useMemo, useState } from 'react';
import type { LibraryTree } from '../../../shared/listing.ts';
import { itemsUnderFolder } from '../../rules/folders.ts';
import {
  filterLibraryItems,
  isFiltering,
  type LibraryFilters,
  type LibrarySort,
  listAuthors,
  NO_FILTERS,
  sortLibraryItems,
} from '../../rules/library-items.ts';
import type { LibraryActions } from './actions.ts';
import { type LibraryView, loadLibraryViewPref, saveLibraryViewPref } from './view-preference.ts';

/** The search is the host's, so that other screens can start one. */
type Search = Pick<LibraryFilters, 'query' | 'includeKeywords'> & { tagSearches: number };

export type ShownItems = ReturnType<typeof useShownItems>;

export function useShownItems(tree: LibraryTree, rel: string, search: Search, onSearch: LibraryActions['search']) {
  const [sort, setSort] = useState<LibrarySort>('newest');
  const [view, setView] = useState(loadLibraryViewPref);
  const [chosen, setChosen] = useState(NO_FILTERS);
  const { query, includeKeywords, tagSearches } = search;
  const [knownSearches, setKnownSearches] = useState(tagSearches);
  if (tagSearches !== knownSearches) {
    setKnownSearches(tagSearches);
    setChosen(NO_FILTERS);
  }
  const filters = useMemo(() => ({ ...chosen, query, includeKeywords }), [chosen, query, includeKeywords]);

  // Sorted before it is filtered, so that a typed letter costs one pass and no sort.
  const scope = useMemo(() => sortLibraryItems(itemsUnderFolder(tree, rel), sort), [tree, rel, sort]);
  const authors = useMemo(() => listAuthors(scope), [scope]);
  const items = useMemo(() => filterLibraryItems(scope, filters), [scope, filters]);

  return {
    items,
    scopeIsEmpty: scope.length === 0,
    authors,
    filters,
    filtering: isFiltering(filters),
    setFilters(change: Partial<LibraryFilters>) {
      const next = { ...filters, ...change };
      setChosen(next);
      onSearch(next.query, next.includeKeywords);
    },
    sort,
    setSort: (next: LibrarySort) => setSort(next),
    view,
    setView(next: LibraryView) {
      setView(next);
      saveLibraryViewPref(next);
    },
  };
}
