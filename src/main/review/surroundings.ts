// What this room is handed by the rest of the program.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import type { Documents } from '../documents/documents.ts';
import type { AsWrite } from '../gate/running-writes.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Library } from '../library/library.ts';
import type { Decode } from '../pictures/pixels.ts';
import type { ProcessRequestsRoom } from '../process-requests/process-requests.ts';
import type { Store } from '../versions/store.ts';
import type { Versions } from '../versions/versions.ts';

/** The files of the open library, as one of the computers that share it sees them. */
export interface Area extends Store {
  /** This computer's tag. */
  machine: string;
  trash(path: string): Promise<void>;
  log: LogLine;
}

export interface ReviewSurroundings {
  area(): Area;
  library: Library;
  documents: Documents;
  versions: Versions;
  processes(): ProcessRequestsRoom;
  capabilities(): CapabilitiesView;
  /** The names of this user's owner folders, with and without a library's id. */
  owner: { keys(salt: string | null): string[]; legacyKeys(): string[] };
  reviewerName(): string;
  /** For whatever this room tidies while it only lists. */
  asWrite: AsWrite;
  userDataDir: string;
  decode: Decode;
  log: LogLine;
  /** Whether an SOP is known to have been deleted or merged into another. Without it, one that is missing was. */
  hasEnded?(lineageId: string): Promise<boolean>;
  /** Hears of each package that has come into Review or from there into the library. Must not throw. */
  onPackage?(file: string): void;
}
