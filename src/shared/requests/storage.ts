// Which folder is the library, who it is, and what may be done in it.

import type { CapabilitiesView } from '../capabilities.ts';
import type { LibraryIdentityView } from '../library-identity.ts';
import type { Reply } from '../reply.ts';

export interface StorageLocation {
  ok: true;
  activeRoot: string;
  defaultRoot: string;
  configuredRoot: string | null;
  isDefault: boolean;
  /** False when the chosen folder could not be used at the start, so that the default one stands in. */
  available: boolean;
  /** Why not: a code of the folder test. */
  reason?: string;
  canMove: boolean;
  canCreate: boolean;
  pathLocked: boolean;
  pathLockedBy: string | null;
}

export type RelocationMode = 'move' | 'create' | 'adopt';

/** Why the old folder stayed after a move. */
export type SourceKeptReason =
  'not-removable' | 'synced-folder' | 'skipped-items' | 'changed-since-copy' | 'trash-failed';

interface Moved {
  action: 'move';
  moved: true;
  files: number;
  bytes: number;
  sourceRemoved: boolean;
  sourceKeptReason: SourceKeptReason | null;
}

export type RootChanged = { activeRoot: string } & (
  | Moved
  | { action: 'create'; created: true }
  | {
      action: 'adopt';
      adopted: true;
      /** Files that were written in the folder that the library had left, and could not be brought along. */
      leftBehind?: number;
    }
  | { action: 'unchanged' }
);

export type LocationChangeReply = Reply<RootChanged | { canceled: true }, { status?: string; verdict?: string }>;

/** How far the copy of a library that moves has come. Counts are of files; `share` runs from 0 to 1. */
export interface LibraryMoveProgress {
  /** First what is being written gets to its end, also before another library is opened. Finishing can't be cancelled. */
  phase: 'waiting' | 'copying' | 'checking' | 'finishing';
  done: number;
  total: number;
  share: number;
}

export type DownloadFailure = 'unreadable' | 'offline' | 'timeout' | 'blocked' | 'incomplete';

/** How far the library has come down from the cloud. Counts are of the files that were online-only. */
export interface LibraryDownloadProgress {
  state: 'idle' | 'scanning' | 'local' | 'downloading' | 'done' | 'cancelled' | 'failed';
  done?: number;
  total?: number;
  bytes?: number;
  doneBytes?: number;
  failed?: number;
  reason?: DownloadFailure;
  /** Whether Windows was told to keep all of it on this device; null when that was not tried. */
  pinned?: boolean | null;
  keepDownloadedNote: boolean;
}

export interface StorageRequests {
  'storage-change-location': { args: []; reply: LocationChangeReply };
  'library-download-status': { args: []; reply: LibraryDownloadProgress };
  'library-download-start': { args: [{ confirmed: boolean }]; reply: LibraryDownloadProgress };
  'library-download-cancel': { args: []; reply: LibraryDownloadProgress };
  'library-marker-download-cancel': { args: []; reply: { ok: true } };
  'library-move-cancel': { args: []; reply: { ok: true } };
  /** Opens the folder to which somebody has moved the open library. */
  'library-follow-move': { args: []; reply: LocationChangeReply };
  /** Moves the library back into the open folder, which it has left. */
  'library-stay-here': { args: []; reply: LocationChangeReply };
  'storage-get-location': { args: []; reply: StorageLocation };
  'library-identity-get': { args: []; reply: LibraryIdentityView };
  'library-capabilities-get': { args: []; reply: CapabilitiesView };
}

export interface StorageEvents {
  'library-changed': undefined;
  'arrivals-changed': undefined;
  'library-download-progress': LibraryDownloadProgress;
  'library-marker-download': { active: boolean };
  /** Null when no library moves any more. */
  'library-move-progress': LibraryMoveProgress | null;
  'library-identity-changed': LibraryIdentityView;
}
