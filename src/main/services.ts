// What the story of main.ts asks of the long-lived services. wiring.ts builds them.

import type { Documents } from './documents/documents.ts';
import type { Gate } from './gate/gate.ts';
import type { Shell } from './shell/shell.ts';
import type { Storage } from './storage/storage.ts';
import type { LibraryChange } from './storage/watcher/burst.ts';

export interface Services {
  gate: Pick<Gate, 'finishWrites' | 'report' | 'unanswered'>;
  shell: Pick<Shell, 'editsWereGivenUp' | 'launch' | 'onMainWindow' | 'openArguments' | 'send' | 'servePages'>;
  storage: Pick<
    Storage,
    'consolidate' | 'resolution' | 'root' | 'rootLine' | 'startWatcher' | 'stopWatcher' | 'sweepCrashTemps'
  > & { establishIdentity(reason: string): Promise<unknown> };
  versions: { finishLeftPlans(): Promise<unknown>; libraryChanged(): void };
  /** One-time conversions of libraries from older releases. Each answers a record for the log. */
  migrations: Record<'toPackages' | 'assignIds' | 'assignLineage', () => Promise<unknown>>;
  capture: { start(): void; releaseShortcuts(): void; cancelBuilds(): void };
  accounts: {
    /** Not while the program loads: it may ask the key store and the service. */
    start(): void;
    handTokenToAi(): void;
  };
  library: {
    sweepRewriteTmp(): Promise<void>;
    buildIdIndex(): Promise<unknown>;
    followChange(change: LibraryChange): Promise<unknown>;
  };
  documents: Pick<
    Documents,
    | 'discardOpenEdits'
    | 'forgetOpenEdits'
    | 'rescueKeptEdits'
    | 'stopMaterializationWatches'
    | 'watchUnreadableChanged'
    | 'wipeAtStart'
  >;
  location: { clearHalfCopies(): Promise<void>; cancelMove(): void };
  libraryDownload: { start(): Promise<unknown>; scheduleAfterChange(): void };
  fingerprintSweep: { schedule(reason: string, afterMs: number, change?: LibraryChange): void };
  embedding: { dispose(): void };
  updater: { start(): void };
  reconcileSweep: { schedule(reason: string): void };
  eventLog: { leaveLibrary(): Promise<void> };
  popouts: { closeAll(): void };
  video: { dispose(): void };
  stepBlur: { shutDown(): unknown };
  importJobs: { shutDown(): void };
}
