// The library folder as the rest of the program meets it: which folder it is, what is done to it at the start,
// and the requests that ask about it. None of the asynchronous steps fails; each logs its own lines.

import path from 'node:path';
import type { CapabilitiesView } from '../../shared/capabilities.ts';
import { type Cancel, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { LibraryIdentityView } from '../../shared/library-identity.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import type { LogLine } from '../kit/log-file.ts';
import { winutil } from './cloud/winutil.ts';
import { CONSOLIDATION_STATE_DIRNAME, consolidateRoot, describeCopies } from './consolidation/store-consolidation.ts';
import { sweepCrashTemps } from './crash-temp-sweep.ts';
import { createIdentityPublisher, type PublisherDeps } from './identity/identity-publisher.ts';
import { createIdentityRuns } from './identity/identity-runs.ts';
import { IDENTITY_STATE_DIRNAME, unlinkKnownRoots } from './identity/known-roots.ts';
import { locationFlags } from './identity/location-flags.ts';
import { isInnerLibrary } from './library-bounds.ts';
import {
  deriveFrameRoots,
  describeRoot,
  resolveActiveRoot,
  storageConfigPath,
  writeStorageConfig,
} from './storage-root.ts';
import type { LibraryChange } from './watcher/burst.ts';
import { createLibraryWatcher } from './watcher/watcher.ts';

const NEXT_LOOK_MS = 1000;

export interface StorageDeps {
  folders: { userData: string; documents: string; resources: string; working: string; temp: string };
  guardedHandle: GuardedHandle;
  send: SendEvent;
  log: LogLine;
  trash(file: string): Promise<void>;
  capabilities(): CapabilitiesView;
  /** Whether the user is in the middle of something that is saved to the library. */
  isWriting(): boolean;
  /** Told of every publication, after the page. */
  onIdentity(view: LibraryIdentityView, registrationKey: string | null): void;
  /** Told at the end of every run that found the library's id. */
  afterIdentity?(root: string): unknown;
  register?: PublisherDeps['register'];
  sessionKey?: () => string | null;
}

export function createStorage(deps: StorageDeps) {
  const { folders, guardedHandle, send, log, trash, capabilities } = deps;
  const defaultRoot = path.join(folders.documents, 'Ostrel');
  const configPath = storageConfigPath(folders.userData);
  let resolution = resolveActiveRoot({ configPath, defaultRoot });
  const root = () => resolution.root;
  let watcher: ReturnType<typeof createLibraryWatcher> | undefined;

  let cancelLook: Cancel | undefined;
  /** Whoever is writing when somebody moves the library ends it in this folder, and then it comes along. */
  const flags: typeof locationFlags = async (library) => {
    const found = await locationFlags(library);
    if (!found.movedTo || identity.current().movedTo || !deps.isWriting()) return found;
    cancelLook?.();
    cancelLook = systemClock.after(NEXT_LOOK_MS, () => void identity.recheck({ minIntervalMs: 0 }));
    return { ...found, movedTo: null };
  };
  const identity = createIdentityPublisher({
    getActiveRoot: root,
    flags,
    register: deps.register,
    sessionKey: deps.sessionKey,
    send(view) {
      send('library-identity-changed', view);
      deps.onIdentity(view, identity.registrationKey());
    },
  });
  const identityDir = path.join(folders.userData, IDENTITY_STATE_DIRNAME);
  const runs = createIdentityRuns({
    stateDir: identityDir,
    publisher: identity,
    getActiveRoot: root,
    log,
    trash,
    afterIdentity: deps.afterIdentity,
  });

  guardedHandle('library-identity-get', identity.current);
  guardedHandle('library-capabilities-get', capabilities);

  async function consolidate(cause: string): Promise<void> {
    const note: LogLine = (line) => log(`[store-consolidation] ${line}`);
    try {
      const stateDir = path.join(folders.userData, CONSOLIDATION_STATE_DIRNAME);
      const result = await consolidateRoot({ root: root(), stateDir, log: note, trash });
      const { phase, reason, drained, changed } = result;
      if (changed || !drained)
        note(`(${cause}): phase=${phase} reason=${reason} drained=${drained} ${describeCopies(result)}`);
      if (await isInnerLibrary(root())) await winutil.hide(path.join(root(), INTERNAL_PARENT));
    } catch (error) {
      note(`FAILED (${cause}): ${errorMessage(error)}`);
    }
  }

  return {
    root,
    defaultRoot,
    resolution: () => resolution,
    /** For `setStorageRoot` alone, which lets everything else follow. Throws, changing nothing, when it can't be stored. */
    useRoot(chosen: string): void {
      writeStorageConfig(configPath, chosen, new Date().toISOString());
      resolution = { root: chosen, isDefault: false, configuredRoot: chosen, available: true };
    },
    rootLine: () => describeRoot(resolution),
    frameRoots: () =>
      deriveFrameRoots({
        activeRoot: root(),
        appRoot: folders.resources,
        userDataDir: folders.userData,
        workingDir: folders.working,
        tmpDir: folders.temp,
      }),
    identity,
    consolidate,
    establishIdentity: (reason: string) => runs.runLibraryIdentity(root(), reason),
    /** The library has moved here: whoever opens another one and comes back must not land in the old folder. */
    async forgetOldPlaces(): Promise<void> {
      const { id } = identity.current();
      if (id) await unlinkKnownRoots(identityDir, id, { except: root() });
    },
    async sweepCrashTemps(): Promise<void> {
      const { removed } = await sweepCrashTemps(root());
      if (removed > 0) log(`[crash-temp-sweep] removed=${removed}`);
    },
    async startWatcher(onChange: (change: LibraryChange) => unknown): Promise<void> {
      const note: LogLine = (line) => log(`[watcher] ${line}`);
      watcher = createLibraryWatcher({
        getRoot: root,
        onChange,
        onDraftsChange: () => send('arrivals-changed'),
        onProposalsChange: () => send('library-changed'),
        onMoved: () => identity.recheck({ minIntervalMs: 0 }),
        log: note,
      });
      note(`start: ${JSON.stringify(await watcher.start())}`);
    },
    restartWatcher: async () => watcher?.restart().catch((error) => log(`[watcher] restart: ${errorMessage(error)}`)),
    stopWatcher: (): void => void watcher?.stop(),
  };
}

export type Storage = ReturnType<typeof createStorage>;
