// Rows and trees of a library listing, written in few words.

import type { LibraryTree, ListingRow, ProcessRow } from '../../../src/shared/listing.ts';

/**
 * Fills in complete rows from a title and the few facts a test cares about, then sorts rows into a
 * tree by folder path. The title doubles as the id, so rows in one listing need different titles
 * or an `id` of their own.
 */
const UNSIGNED = { folder: '', created_at: '', updated_at: '', author: '', department: '', syncing: false };

export function sopRow(title: string, facts: Partial<ListingRow> = {}): ListingRow {
  const file = { id: title, filename: `${title}.json`, html_filename: null, lineage_id: null };
  return { ...UNSIGNED, ...file, title, version: '1.0', versionCount: 1, category: '', tags: [], ...facts };
}

export function processRow(title: string, facts: Partial<ProcessRow> = {}): ProcessRow {
  const file = { id: title, slug: title, filename: `${title}.osproc` };
  return { ...UNSIGNED, ...file, type: 'process', title, step_count: 3, ...facts };
}

/** Folder path → what lies directly in it; '' is the root. */
export function treeOf(contents: Record<string, (ListingRow | ProcessRow)[]>): LibraryTree {
  // The key in `contents` overrides any `folder` the row had.
  const folderAt = (path: string) => {
    const items = (contents[path] ?? []).map((item) => ({ ...item, folder: path }));
    const names = path.split('/');
    // Only SOP rows have `tags` and only process rows have `type`, which tells them apart.
    const [docs, processes] = [items.filter((item) => 'tags' in item), items.filter((item) => 'type' in item)];
    return { path, name: names.at(-1) ?? '', depth: names.length, docs, processes };
  };
  const root = folderAt('');
  // `filter(Boolean)` leaves out the empty key, whose rows are already at the root.
  return {
    rootDocs: root.docs,
    rootProcesses: root.processes,
    folders: Object.keys(contents).filter(Boolean).map(folderAt),
  };
}
