// Listing the library, and arranging its folders.

import type { LibraryListing } from '../listing.ts';
import type { Failure, Reply } from '../reply.ts';

/** A listing carries no `ok`; a failure carries an empty library. */
export type LibraryListReply =
  (LibraryListing & { ok?: undefined }) | (Failure & Pick<LibraryListing, 'departments' | 'tree'>);

/** `code` is "not-empty" for a folder that cannot be deleted yet, else the file system's. */
export type FolderReply<Good = unknown> = Reply<Good, { code?: string; retryable?: boolean }>;

export interface LibraryRequests {
  'library-list': { args: []; reply: LibraryListReply };
  'library-keep-downloaded-note': { args: []; reply: { show: false } | { show: true; folder: string } };
  'folder-create': { args: [{ parentRel: string; name: string }]; reply: FolderReply<{ rel: string }> };
  'folder-rename': { args: [{ rel: string; newName: string }]; reply: FolderReply<{ rel: string }> };
  'folder-delete': { args: [{ rel: string }]; reply: FolderReply };
  'folder-move': { args: [{ rel: string; destParentRel: string }]; reply: FolderReply<{ rel: string }> };
  'folder-set-active': { args: [{ rel: string }]; reply: FolderReply<{ activeFolder: string }> };
  /** The reply's `slug` is the file's stem in its new folder. */
  'doc-move': { args: [{ slug: string; destRel: string }]; reply: FolderReply<{ rel: string; slug: string }> };
}

export type LibraryEvents = Record<never, never>;
