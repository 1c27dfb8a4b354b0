// The rooms that every other one leans on: the gate, the account, the library with its documents, and the shell.

import path from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { LOGO_MAX_PIXELS } from '../../shared/org-logo.ts';
import { type Accounts, createAccounts } from '../accounts/accounts.ts';
import { createDocuments, type Documents } from '../documents/documents.ts';
import type { Duplicates } from '../duplicates/duplicates.ts';
import type { EventLog } from '../event-log/event-log.ts';
import { createGate, type Gate } from '../gate/gate.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import { isSharedLibrary } from '../gate/library-rights.ts';
import { libraryLane, writePolicyOf } from '../gate/write-route.ts';
import { createNetFetch } from '../kit/net-fetch.ts';
import { resolveUnderRoot } from '../library/folders/folder-names.ts';
import { createLibrary, type Library } from '../library/library.ts';
import { docIdOrNull } from '../packages/ids.ts';
import { createPackages } from '../packages/packages.ts';
import { CACHE_DIRNAME, createFrameCache } from '../pictures/frame-cache.ts';
import { createSandboxDecoder } from '../pictures/sandbox-decoder.ts';
import type { ProcessRequestsRoom } from '../process-requests/process-requests.ts';
import { createReview, type Review } from '../review/review.ts';
import { type AiClient, createAiClient } from '../shell/ai/ai-client.ts';
import { type Run, runFolders } from '../shell/run.ts';
import { moveFavorites } from '../shell/settings/favorites.ts';
import { createPreferencesStore } from '../shell/settings/preferences-file.ts';
import type { ReplaceShortcuts } from '../shell/settings/shortcut-requests.ts';
import { createShell, type Shell } from '../shell/shell.ts';
import { createStorage, type Storage } from '../storage/storage.ts';
import { createVersions, type Versions } from '../versions/versions.ts';
import { type EventLogWing, type FoundEngine, shadowWith } from './event-log.ts';

/** What the core asks of rooms that are built after it. */
export interface LaterRooms {
  replaceShortcuts: ReplaceShortcuts;
  duplicates(): Duplicates;
  processes(): ProcessRequestsRoom;
  logging(): EventLogWing;
  engine?: FoundEngine;
}

export type Core = ReturnType<typeof wireCore>;

export function wireCore(desktop: Desktop, run: Run, later: LaterRooms, makeAccounts = createAccounts) {
  const { log, submitLog, clock } = run;
  const folders = runFolders(desktop.life);
  const userDataDir = folders.userData;
  const netFetch = createNetFetch({
    fetch: desktop.network.fetch,
    isReady: () => !desktop.life.loading,
    print: run.print,
  });

  const send: SendEvent = (event, ...payload) => shell.send(event, ...payload);
  /** Whoever deletes a file wants no copy of its pictures left in our cache. */
  const trash = (file: string) => desktop.system.toTrash(file).then(() => pictures.clearCache());
  const root = () => storage.root();
  const isDefaultRoot = () => storage.resolution().isDefault;
  const capabilities = () => accounts.roles.current();
  const scheduleFingerprint = (pkg: string) => later.duplicates().scheduleFingerprint(pkg);
  const activeOrg = () => accounts.orgPicker.activeOrgId();
  const lane = () => libraryLane({ ...accounts.roles.laneFacts(), userId: accounts.orgPicker.personalOrgId() });
  /** A personal library is governed like a team's, but its folder is its owner's alone. */
  const isSharedWithOthers = (): boolean => isSharedLibrary(capabilities()) && lane() !== 'personal';

  const preferences = createPreferencesStore(path.join(userDataDir, 'prefs.json'));
  const shadow = later.engine && shadowWith(later.engine, preferences.readRawPreferences(), userDataDir);
  const record: EventLog['record'] = (event, payload) => later.logging().eventLog.record(event, payload);

  const gate: Gate = createGate({
    opinions: shadow?.writeOpinions,
    messages: desktop.messages,
    log,
    activeOrg,
    getCapabilities: capabilities,
    draftState: (slug) => documents.draftState(slug),
    route: () => ({
      policy: writePolicyOf(process.env),
      library: { ...accounts.roles.laneFacts(), userId: accounts.arrivalsOwner.userId() },
    }),
  });

  const decode = createSandboxDecoder({ desktop, clock });
  const pictures = createFrameCache({
    dir: path.join(userDataDir, CACHE_DIRNAME),
    decode,
    progress: (report) => send('image-prep-progress', report),
    print: run.print,
  });

  const accounts: Accounts = makeAccounts({
    guardedHandle: gate.guardedHandle,
    send,
    log,
    userDataDir,
    vault: desktop.vault,
    fetch: netFetch('auth'),
    activeRoot: root,
    identity: () => storage.identity,
    setAiToken: (token) => ai.setToken(token),
    signOutOnUpdate: desktop.life.packaged,
    windowIsVisible: () => shell.mainWindow()?.visible === true,
    getOwnChannel: () => preferences.readRawPreferences().releaseChannel,
    convertLogo: (bytes) => pictures.reencodePng(bytes, { maxPixels: LOGO_MAX_PIXELS }),
    clearPictures: pictures.clearCache,
    onCapabilities: () => library.index.whenBuilt(() => documents.rescueKeptEdits('capabilities')),
  });
  const serviceAddress = accounts.workerBase;
  const ai: AiClient = createAiClient({ fetch: netFetch('ai'), serviceAddress, activeOrg, send, clock });

  const { managedSettings } = accounts;
  preferences.setPreferencesOverlay({ apply: managedSettings.effective, filterUpdate: managedSettings.filterUpdate });

  const storage: Storage = createStorage({
    guardedHandle: gate.guardedHandle,
    send,
    log,
    folders,
    trash,
    capabilities,
    sessionKey: accounts.roles.sessionKey,
    register: accounts.lookUp,
    onIdentity: accounts.noteIdentity,
    afterIdentity: accounts.proofs.afterIdentity,
  });

  const ownPackages = createPackages({ libraryRoot: root, schemaLog: run.schemaLog });
  const packages = shadow?.packages.shadowed(ownPackages) ?? ownPackages;
  /** The window opens before the library is indexed; what it asks about the library waits until then. */
  const guardedHandle: GuardedHandle = (channel, handler) =>
    gate.guardedHandle(channel, (...call) => library.index.whenBuilt(() => handler(...call)));
  const forLibraryRooms = {
    guardedHandle,
    packages,
    root,
    isDefaultRoot,
    userDataDir,
    log: submitLog,
    startupLog: log,
  };

  const library: Library = createLibrary({
    ...forLibraryRooms,
    onMoved: (from, to) => moveFavorites(preferences, from, to),
    onSopMoved: (pkg) => versions.recordMove(pkg),
    driftOf: (lineageId) => versions.drift.driftOf(lineageId),
    waitingProposals: () => review.waitingProposals(),
    approvals: { wasApproved: (id) => review.wasApproved(id), trash },
    resolvePackage: (token) => documents.resolveExistingPackage(token),
    underLineageLock: (lineageId, work) => documents.lineageLocks.run(lineageId, work),
  });

  const documents: Documents = createDocuments({
    ...forLibraryRooms,
    send,
    library,
    trash,
    capabilities,
    review: () => review.forDocuments,
    workingDir: folders.working,
    frameRoots: storage.frameRoots,
    preferences: preferences.getPreferences,
    accountName: accounts.displayName,
    looseOpenPath: (token) => shell.looseOpenPath(token),
    decide: gate.decide,
    onNewSop: (pkg) => versions.recordNewSop(pkg),
    onSopDeleted: (lineageId) =>
      Promise.all([record('doc-deleted', { lineageId }), versions.beforeHistoryGoes(lineageId)]),
    onBlurred: (lineageId) =>
      Promise.allSettled([pictures.clearCache(), lineageId && later.duplicates().dropExplanations(lineageId)]),
    keepsOldTitle: (sop) => later.processes().keepsOldTitle(sop),
    saveOpinion: shadow?.saveOpinion,
    scheduleFingerprint,
    pruneDuplicateRecords: (lineageId) => later.duplicates().pruneLineage(lineageId),
    backfillHistory: (manifest, pkg) => versions.backfillHistory(manifest, pkg),
    currentVersion: (opened, siblings) => versions.currentVersion(opened, siblings),
  });
  const versions: Versions = createVersions({
    ...forLibraryRooms,
    onMerged: (pair) => later.duplicates().onMerged(pair),
    send,
    library,
    documents,
    trash,
    capabilities,
    ai,
    review: () => review.forVersions,
    record,
    mintMergeRecord: (merge) => later.logging().eventLog.mint('lineage-merged', merge),
    onHistoryRead: (read) => later.logging().onHistoryRead?.(read),
  });
  const review: Review = createReview({
    ...forLibraryRooms,
    ...{ library, documents, versions, trash, capabilities, decode },
    processes: later.processes,
    onPackage: scheduleFingerprint,
    owner: accounts.arrivalsOwner,
    reviewerName: () => accounts.displayName() ?? preferences.getPreferences().default_author ?? '',
  });

  /** A file that was opened from the system may be newer than the index, or still be in the cloud. */
  async function idOfPackage(file: string): Promise<string | null> {
    const id = docIdOrNull((await packages.readManifest(file))?.id);
    if (id && library.index.pathOf(id) !== file) await library.index.refresh();
    if (!id || library.index.pathOf(id) !== file) void documents.watchUnreadableChanged([file]);
    return id;
  }

  const shell: Shell = createShell({
    desktop,
    run,
    gate,
    preferences,
    serviceAddress,
    idOfPackage: async (file) => library.index.whenBuilt(() => idOfPackage(file)),
    resolveUnderRoot,
    libraryRoot: root,
    frameRoots: storage.frameRoots,
    managedView: managedSettings.view,
    sanitizeImage: pictures.sanitizeImage,
    replaceShortcuts: later.replaceShortcuts,
  });

  const rooms = { gate, accounts, ai, preferences, storage, packages, library, documents, versions, pictures, shell };
  return {
    ...rooms,
    review,
    desktop,
    run,
    folders,
    netFetch,
    guardedHandle,
    send,
    root,
    trash,
    capabilities,
    isSharedWithOthers,
    shadow,
  };
}
