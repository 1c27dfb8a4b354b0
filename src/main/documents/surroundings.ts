// What this room is handed by the rest of the program. Each of its factories picks what it needs from here.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import type { Clock } from '../../shared/clock.ts';
import type { StoredManifest, VersionHistoryEntry } from '../../shared/manifest.ts';
import type { Preferences } from '../../shared/preferences.ts';
import type { Failure } from '../../shared/reply.ts';
import type { SendEvent } from '../gate/handle.ts';
import type { AsWrite } from '../gate/running-writes.ts';
import type { Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Library } from '../library/library.ts';
import type { Packages } from '../packages/packages.ts';
import type { BlurredSop, InReview } from './in-review.ts';
import type { SaveOpinion } from './saving/verdict.ts';

export interface DocumentsSurroundings {
  packages: Packages;
  library: Library;
  review(): InReview;
  userDataDir: string;
  /** The working area, in which SOPs are unpacked. */
  workingDir: string;
  root(): string;
  isDefaultRoot(): boolean;
  /** The folders from which a package may take pictures. */
  frameRoots(): readonly string[];
  capabilities(): CapabilitiesView;
  preferences(): Preferences;
  /** The name that a kept copy made on this computer carries. */
  accountName(): string | null;
  /** The file behind a token that stands for a package opened from outside the library. */
  looseOpenPath(token: string): string | null;
  /** For whatever this room writes to the library of its own accord. */
  asWrite: AsWrite;
  /** What the write guard would answer now: a refusal, or null. */
  decide(channel: 'document-save', payload: { slug: string }): Promise<unknown>;
  /** The list of earlier versions for a manifest that has none; null when it cannot be told. */
  backfillHistory(manifest: StoredManifest, pkg: string): Promise<VersionHistoryEntry[] | null>;
  /** Which of a package, the other visible files of its lineage and its archive is the current version. */
  currentVersion(
    opened: { tipManifest: StoredManifest; tipPath: string },
    siblings: readonly { path: string }[],
  ): Promise<{ id: string; archived: boolean } | null>;
  /** Hears of each new SOP once it is in the library. Must not fail. */
  onNewSop?(pkg: string): Promise<void>;
  /** Ends what was left half done on the versions of these SOPs; answers why it cannot. Takes locks. */
  finishVersionWork?(tokens: string[]): Promise<Failure | null>;
  /** Before the last file of an SOP goes. The answer is called once the deletion has ended. */
  beforeSopGoes?(pkg: string): Promise<() => Promise<void>>;
  /** Hears that the last file of a lineage has gone. Must not fail. */
  onSopDeleted?(lineageId: string): Promise<unknown>;
  /** Hears that something was blurred in an SOP, and drops what was made from it before. Must not fail. */
  onBlurred?(lineageId: string | null): Promise<unknown>;
  /** The blurs that an edit left unwritten, by the token of their SOP. Its next edit begins with them. */
  unwrittenBlurs?: {
    find(fits: (token: string) => boolean): unknown;
    keep(token: string, blurs: unknown): Promise<void>;
  };
  /** Gives an SOP's blurred title to the processes that use it. True when one keeps the old. Must not fail. */
  keepsOldTitle?(sop: Omit<BlurredSop, 'token'>): Promise<boolean>;
  saveOpinion?: SaveOpinion;
  /** Hears of a package whose text may be new. Must not fail. */
  scheduleFingerprint?(pkg: string): void;
  trash(path: string): Promise<void>;
  send: SendEvent;
  log: LogLine;
  startupLog: LogLine;
  files: Files;
  clock: Clock;
}

/** Enough to read and write the room's own files. */
export type Disk = Pick<DocumentsSurroundings, 'files' | 'clock'>;
