// Which folder is the library, who it is, and what may be done in it.

import type { CapabilitiesView } from '../capabilities.ts';
import type { LibraryIdentityView } from '../library-identity.ts';

export interface StorageLocation {
  ok: true;
  activeRoot: string;
  defaultRoot: string;
  configuredRoot: string | null;
  isDefault: boolean;
  /** False when the chosen folder could not be used at the start, so that the default one stands in. */
  available: boolean;
  canMove: boolean;
  canCreate: boolean;
  pathLocked: boolean;
  pathLockedBy: string | null;
}

export interface StorageRequests {
  'storage-get-location': { args: []; reply: StorageLocation };
  'library-identity-get': { args: []; reply: LibraryIdentityView };
  'library-capabilities-get': { args: []; reply: CapabilitiesView };
}

export interface StorageEvents {
  'library-changed': undefined;
  'arrivals-changed': undefined;
  'library-identity-changed': LibraryIdentityView;
}
