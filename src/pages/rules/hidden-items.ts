// A deleted SOP leaves the screen at once, but a listing that was already on its way still holds it.
// So it is kept out of every listing until one arrives that was asked for after the delete had ended.

import type { LibraryTree, ListingRow } from '../../shared/listing.ts';

/** A delete that never answers must not hide an SOP for good. */
const MAX_AGE_MS = 300_000;

export function createHiddenItemsTracker(now: () => number) {
  const hidden = new Map<string, { at: number; settledTicket: number }>();
  let lastTicket = 0;

  return {
    hide(ids: string[]): void {
      for (const id of ids) hidden.set(id, { at: now(), settledTicket: Number.POSITIVE_INFINITY });
    },
    settled(ids: string[]): void {
      for (const id of ids) {
        const entry = hidden.get(id);
        if (entry) entry.settledTicket = lastTicket;
      }
    },
    unhide(ids: string[]): void {
      for (const id of ids) hidden.delete(id);
    },
    /** The ticket of a listing that is about to be asked for. */
    listingStarted: (): number => ++lastTicket,
    /** The tree of the listing with that ticket, as it may be shown. */
    apply(tree: LibraryTree, ticket: number): LibraryTree {
      for (const [id, { at, settledTicket }] of hidden) {
        if (ticket > settledTicket || now() - at > MAX_AGE_MS) hidden.delete(id);
      }
      if (hidden.size === 0) return tree;
      const shown = (rows: ListingRow[]) => rows.filter((row) => !hidden.has(row.id));
      return {
        ...tree,
        rootDocs: shown(tree.rootDocs),
        folders: tree.folders.map((folder) => ({ ...folder, docs: shown(folder.docs) })),
      };
    },
  };
}
