// Which of the library's items a search and the filters keep, and in which order they are shown.

import type { ListingRow, ProcessRow } from '../../shared/listing.ts';

export type LibraryItem = ListingRow | ProcessRow;
export type LibrarySort = 'newest' | 'alphabetical';

/** An empty text is no filter. The dates are YYYY-MM-DD, and both are inside the range. */
export interface LibraryFilters {
  query: string;
  includeKeywords: boolean;
  type: 'both' | 'sops' | 'processes';
  creator: string;
  dateFrom: string;
  dateTo: string;
}

export const NO_FILTERS: LibraryFilters = Object.freeze({
  query: '',
  includeKeywords: false,
  type: 'both',
  creator: '',
  dateFrom: '',
  dateTo: '',
});

let collator: Intl.Collator | undefined;

/** Numbers count as numbers: "Line 2" comes before "Line 10". */
export function compareTexts(a: string, b: string): number {
  // Made on first use: loading the language's rules would hold up the first screen.
  collator ??= new Intl.Collator(undefined, { numeric: true });
  return collator.compare(a, b);
}

export const isProcessItem = (item: LibraryItem): item is ProcessRow => 'type' in item;
export const isSopItem = (item: LibraryItem): item is ListingRow => !isProcessItem(item);

/** Tells an item from every other. Where an id is missing or may be shared, the place of the file does. */
export function libraryItemKey(item: LibraryItem): string {
  return isSopItem(item) && !item.idConflict ? item.id : `${item.folder}/${item.filename}`;
}

// File names from a Mac spell "é" in two characters, a keyboard in one.
const folded = (text: string) => text.normalize().trim().toLowerCase();

export function isFiltering({ query, type, creator, dateFrom, dateTo }: LibraryFilters): boolean {
  return type !== 'both' || Boolean(query.trim() || creator || dateFrom || dateTo);
}

export function filterLibraryItems(items: LibraryItem[], filters: LibraryFilters): LibraryItem[] {
  if (!isFiltering(filters)) return items;
  const words = folded(filters.query).split(/\s+/).filter(Boolean);
  const creator = folded(filters.creator);
  return items.filter(
    (item) =>
      (filters.type === 'both' || isProcessItem(item) === (filters.type === 'processes')) &&
      (!creator || folded(item.author) === creator) &&
      wasCreatedWithin(item, filters) &&
      hasWords(item, words, filters.includeKeywords),
  );
}

function hasWords(item: LibraryItem, words: string[], includeKeywords: boolean): boolean {
  if (words.length === 0) return true;
  const tags = includeKeywords && isSopItem(item) ? item.tags : [];
  const haystack = folded([item.title, item.department, item.folder, ...tags].join(' '));
  return words.every((word) => haystack.includes(word));
}

function wasCreatedWithin(item: LibraryItem, { dateFrom, dateTo }: LibraryFilters): boolean {
  if (!dateFrom && !dateTo) return true;
  const date = /^\d{4}-\d{2}-\d{2}/.exec(item.created_at)?.[0];
  return date !== undefined && date >= dateFrom && (!dateTo || date <= dateTo);
}

function newestFirst(a: LibraryItem, b: LibraryItem): number {
  if (a.syncing !== b.syncing) return a.syncing ? 1 : -1;
  const [stampA, stampB] = [a.updated_at || a.created_at, b.updated_at || b.created_at];
  if (stampA !== stampB) return stampA > stampB ? -1 : 1;
  return compareTexts(a.filename, b.filename) || compareTexts(a.title, b.title);
}

export function sortLibraryItems(items: LibraryItem[], sort: LibrarySort): LibraryItem[] {
  return items.toSorted(sort === 'newest' ? newestFirst : (a, b) => compareTexts(a.title, b.title));
}

/** Names that differ only in case count once, as they were first met. */
export function listAuthors(items: LibraryItem[]): string[] {
  const names = new Map<string, string>();
  for (const { author } of items) {
    const key = folded(author);
    if (key && !names.has(key)) names.set(key, author.trim());
  }
  return [...names.values()].sort(compareTexts);
}
