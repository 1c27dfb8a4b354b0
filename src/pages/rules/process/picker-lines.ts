// The lines of the SOP picker, top to bottom: folders with their SOPs, or the SOPs alone as cards.

import type { LibraryFolder, LibraryTree, ListingRow } from '../../../shared/listing.ts';
import { childFolders, itemsUnderFolder, LIBRARY_ROOT_REL } from '../folders.ts';
import {
  filterLibraryItems,
  isSopItem,
  type LibraryItem,
  type LibrarySort,
  libraryItemKey,
  NO_FILTERS,
  sortLibraryItems,
} from '../library-items.ts';

export const PICKER_ROOT_KEY = '/';

export interface PickerNode {
  /** The folder's path, or `PICKER_ROOT_KEY` for the SOPs that lie in no folder. */
  key: string;
  name: string | null;
  docs: ListingRow[];
  children: PickerNode[];
  /** The SOPs in it and below it that match the search; all of them without one. */
  found: number;
}

export type PickerLine = { key: string; depth: number } & (
  | { node: PickerNode; open: boolean; row?: undefined }
  | { row: ListingRow }
);

/** Not the copies: a step refers to an SOP, whose current version it shows. */
function matching(items: LibraryItem[], query: string, sort: LibrarySort): ListingRow[] {
  return sortLibraryItems(filterLibraryItems(items, { ...NO_FILTERS, query }), sort)
    .filter(isSopItem)
    .filter((row) => !row.unreadable && !row.copy);
}

/** While searching, folders without a match are left out. */
export function buildPickerTree(tree: LibraryTree, query: string, sort: LibrarySort): PickerNode[] {
  const subfolders = childFolders(tree);
  const nodesIn = (path: string) =>
    (subfolders.get(path) ?? []).map(nodeOf).filter(({ found }) => found > 0 || !query.trim());

  function nodeOf({ path, name, docs: own }: LibraryFolder): PickerNode {
    const docs = matching(own, query, sort);
    const children = nodesIn(path);
    return { key: path, name, docs, children, found: children.reduce((sum, { found }) => sum + found, docs.length) };
  }

  const docs = matching(tree.rootDocs, query, sort);
  const loose = { key: PICKER_ROOT_KEY, name: null, docs, children: [], found: docs.length };
  return [...nodesIn(LIBRARY_ROOT_REL), ...(docs.length > 0 ? [loose] : [])];
}

const lineOf = (row: ListingRow, depth: number): PickerLine => ({ key: `sop:${libraryItemKey(row)}`, depth, row });

export function treeLines(nodes: PickerNode[], isOpen: (key: string) => boolean, depth = 0): PickerLine[] {
  return nodes.flatMap((node) => {
    const head = { key: `folder:${node.key}`, depth, node, open: isOpen(node.key) };
    if (!head.open) return [head];
    return [head, ...node.docs.map((row) => lineOf(row, depth + 1)), ...treeLines(node.children, isOpen, depth + 1)];
  });
}

export function cardLines(tree: LibraryTree, query: string, sort: LibrarySort): PickerLine[] {
  return matching(itemsUnderFolder(tree, LIBRARY_ROOT_REL), query, sort).map((row) => lineOf(row, 0));
}
