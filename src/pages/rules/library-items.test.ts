/*
 * Checks how library items are filtered, sorted, keyed and listed by author. The filter and author
 * tests share one set of rows, whose odd blanks, spellings and dates each serve a case; the
 * sorting and key tests build their own. Results are compared by title, so the order counts as
 * well.
 */
import { expect, test } from 'vitest';
import { processRow, sopRow } from '../../../test/support/pages/library-rows.ts';
import {
  filterLibraryItems,
  type LibraryFilters,
  type LibraryItem,
  libraryItemKey,
  listAuthors,
  NO_FILTERS,
  sortLibraryItems,
} from './library-items.ts';

const titles = (items: LibraryItem[]) => items.map(({ title }) => title);

const ITEMS = [
  sopRow('Pump valve check', { author: ' Ann ', created_at: '2024-03-05T23:59:00Z', tags: ['Hydraulics'] }),
  sopRow('Pump check', { author: 'ann', created_at: '2024-03-06T00:00:00Z', folder: 'Cafe\u0301' }),
  sopRow('ab', { department: 'cd', author: 'Bob', created_at: 'last spring', updated_at: '2024-03-05T10:00:00Z' }),
  processRow('Onboarding', { created_at: '2024-03-04' }),
];

// Each row changes only the filters it names. "cd ab" matches in any word order across title and
// department, but "bc" does not, because the fields are joined with a space. The composed "é"
// finds the folder spelt with two characters. A day's end at 23:59 is still inside the range, as
// only the date part is compared, and "last spring" fails any date filter.
test.each<[Partial<LibraryFilters>, string[]]>([
  [{ query: 'valve  PUMP' }, ['Pump valve check']],
  [{ query: 'hydraulics' }, []],
  [{ query: 'hydraulics', includeKeywords: true }, ['Pump valve check']],
  [{ query: 'cd ab' }, ['ab']],
  [{ query: 'bc' }, []],
  [{ query: 'caf\u00e9' }, ['Pump check']],
  [{ creator: 'Ann' }, ['Pump valve check', 'Pump check']],
  [{ dateFrom: '2024-03-05', dateTo: '2024-03-05' }, ['Pump valve check']],
  [{ dateTo: '2024-03-05' }, ['Pump valve check', 'Onboarding']],
  [{ type: 'processes' }, ['Onboarding']],
  [{ type: 'sops', dateTo: '2024-03-05' }, ['Pump valve check']],
])('the filters %j keep %j', (filters, kept) => {
  expect(titles(filterLibraryItems(ITEMS, { ...NO_FILTERS, ...filters }))).toEqual(kept);
});

test('blanks, or the keywords switch alone, filter nothing', () => {
  // The very same array must come back, not an equal copy.
  expect(filterLibraryItems(ITEMS, { ...NO_FILTERS, query: '  ', includeKeywords: true })).toBe(ITEMS);
});

test('newest first: then the undated, and what is still syncing last', () => {
  const items = [
    sopRow('syncing', { syncing: true, updated_at: '2026-01-01' }),
    sopRow('undated'),
    sopRow('twin b', { updated_at: '2024-01-01' }),
    sopRow('twin a', { updated_at: '2024-01-01', created_at: '2020-01-01' }),
    sopRow('never changed', { created_at: '2025-01-01' }),
  ];
  // "never changed" is placed by its creation date. The twins share an update stamp, so their
  // creation dates don't matter and the names decide.
  expect(titles(sortLibraryItems(items, 'newest'))).toEqual([
    'never changed',
    'twin a',
    'twin b',
    'undated',
    'syncing',
  ]);
});

test('by name, case does not count and numbers count as numbers', () => {
  const items = ['Line 10', 'line 2', 'Zinc', 'Äpfel'].map((title) => sopRow(title));
  expect(titles(sortLibraryItems(items, 'alphabetical'))).toEqual(['Äpfel', 'line 2', 'Line 10', 'Zinc']);
});

test('a creator is listed once, as first met', () => {
  expect(listAuthors(ITEMS)).toEqual(['Ann', 'Bob']);
});

test('files that share an id still have keys of their own', () => {
  const twins = ['a', 'b'].flatMap((folder) => [
    sopRow('Twin', { folder, idConflict: true }),
    processRow('Twin', { folder }),
  ]);
  // The two SOPs have a conflicting id, so like the processes they are keyed by folder and file
  // name.
  expect(new Set(twins.map(libraryItemKey)).size).toBe(4);
});
