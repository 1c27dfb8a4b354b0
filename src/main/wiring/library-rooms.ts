// The rooms that keep the SOPs. A room reaches those that are built after it only through a function.

import type { Accounts } from '../accounts/accounts.ts';
import { createDocuments, type Documents } from '../documents/documents.ts';
import type { EventLog } from '../event-log/event-log.ts';
import type { Shadow } from '../event-log/shadow/shadow.ts';
import type { Gate } from '../gate/gate.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import { createLibrary, type Library } from '../library/library.ts';
import { docIdOrNull } from '../packages/ids.ts';
import { createPackages, type Packages } from '../packages/packages.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import type { Decode } from '../pictures/pixels.ts';
import { createReview, type Review } from '../review/review.ts';
import type { AiClient } from '../shell/ai/ai-client.ts';
import type { Run, runFolders } from '../shell/run.ts';
import { moveFavorites } from '../shell/settings/favorites.ts';
import type { PreferencesStore } from '../shell/settings/preferences-file.ts';
import type { Storage } from '../storage/storage.ts';
import { createVersions, type Versions } from '../versions/versions.ts';
import type { LaterRooms } from './core.ts';

/** What stands before them. */
export interface Ground {
  run: Run;
  folders: ReturnType<typeof runFolders>;
  gate: Gate;
  send: SendEvent;
  trash(file: string): Promise<void>;
  /**
   * A function and not a string, since the library can change its place while the program runs.
   * Ask for it at each use and do not keep the answer.
   */
  root(): string;
  capabilities: Accounts['roles']['current'];
  accounts: Accounts;
  ai: AiClient;
  preferences: PreferencesStore;
  storage: Storage;
  pictures: Pictures;
  decode: Decode;
  /**
   * Missing when no engine was found; packages and documents then work without it.
   */
  shadow?: Shadow;
  looseOpenPath(token: string): string | null;
}

export interface LibraryRooms {
  packages: Packages;
  library: Library;
  documents: Documents;
  versions: Versions;
  review: Review;
  /** Its requests wait for the library's index. */
  guardedHandle: GuardedHandle;
  /**
   * Null when the file's manifest gives no valid id.
   */
  idOfPackage(file: string): Promise<string | null>;
}

/**
 * The order of building is packages, library, documents, versions, review. The constants refer to
 * each other in both directions, so a reference to a later one must stay inside a function:
 * reading it while the rooms are being built would throw, as the constant has no value yet.
 */
export function wireLibraryRooms(ground: Ground, later: LaterRooms): LibraryRooms {
  const {
    run,
    folders,
    gate,
    send,
    trash,
    root,
    capabilities,
    accounts,
    ai,
    preferences,
    storage,
    pictures,
    decode,
    shadow,
  } = ground;
  const { log, submitLog } = run;
  // `later.duplicates()` is called at each use and not here, because that room does not exist yet.
  // The two functions below follow the same rule.
  const scheduleFingerprint = (pkg: string) => later.duplicates().scheduleFingerprint(pkg);
  const versionsThatLeft: EventLog['versionsThatLeft'] = () => later.logging().eventLog.versionsThatLeft();
  const record: EventLog['record'] = (event, payload) => later.logging().eventLog.record(event, payload);

  const ownPackages = createPackages({ libraryRoot: root, schemaLog: run.schemaLog });
  // From here on the rooms get this one, so with a shadow their package work goes through the
  // wrapped version. `ownPackages` itself should not be handed out.
  const packages = shadow?.packages.shadowed(ownPackages) ?? ownPackages;
  /** The window opens before the library is indexed; what it asks about the library waits until then. */
  const guardedHandle: GuardedHandle = (channel, handler) =>
    gate.guardedHandle(channel, (...call) => library.index.whenBuilt(() => handler(...call)));
  const forLibraryRooms = {
    guardedHandle,
    packages,
    root,
    // Also a function, because the answer changes when the storage is resolved anew.
    isDefaultRoot: () => storage.resolution().isDefault,
    userDataDir: folders.userData,
    log: submitLog,
    startupLog: log,
  };

  const library: Library = createLibrary({
    ...forLibraryRooms,
    // Favourites are moved before the documents are told. `followMove` is started but not awaited,
    // so the library does not wait for it.
    onMoved(from, to) {
      moveFavorites(preferences, from, to);
      void documents.followMove(from, to);
    },
    onSopMoved: (pkg) => versions.recordMove(pkg),
    driftOf: (lineageId) => versions.drift.driftOf(lineageId),
    waitingProposals: () => review.waitingProposals(),
    resolvePackage: (token) => documents.resolveExistingPackage(token),
    // The library borrows the locks of the documents, so that work of both rooms on one lineage
    // goes through the same lock.
    underLineageLock: (lineageId, work) => documents.lineageLocks.run(lineageId, work),
  });

  const documents: Documents = createDocuments({
    ...forLibraryRooms,
    send,
    library,
    trash,
    capabilities,
    // A function again: `review` is built last and needs `documents` itself.
    review: () => review.forDocuments,
    workingDir: folders.working,
    frameRoots: storage.frameRoots,
    preferences: preferences.getPreferences,
    accountName: accounts.displayName,
    looseOpenPath: ground.looseOpenPath,
    decide: gate.decide,
    asWrite: gate.asWrite,
    onNewSop: (pkg) => versions.recordNewSop(pkg),
    finishVersionWork: (tokens) => versions.finishVersionWork(tokens),
    beforeSopGoes: (pkg) => versions.beforeSopGoes(pkg),
    // The three start together. If one rejects, the whole promise rejects at once, though the
    // other two are not stopped.
    onSopDeleted: (lineageId) =>
      Promise.all([
        record('doc-deleted', { lineageId }),
        versions.beforeHistoryGoes(lineageId),
        later.duplicates().sopDeleted(lineageId),
      ]),
    // Neither part can make the other fail, and the result never rejects for a failed cleanup.
    // Without a lineage id the second entry is just that empty value, which counts as settled.
    onBlurred: (lineageId) =>
      Promise.allSettled([pictures.clearCache(), lineageId && later.duplicates().dropExplanations(lineageId)]),
    unwrittenBlurs: {
      find: (fits) => later.stepBlur().unwritten.find(fits),
      keep: (token, blurs) => later.stepBlur().unwritten.keep(token, blurs),
    },
    // Processes are wired later too, hence the lookup at each call.
    keepsOldTitle: (sop) => later.processes().keepsOldTitle(sop),
    saveOpinion: shadow?.saveOpinion,
    scheduleFingerprint,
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
    versionsThatLeft,
    mintMergeRecord: (merge) => later.logging().eventLog.mint('lineage-merged', merge),
    // The hook exists only while a shadow compares reads; otherwise the read goes unreported.
    onHistoryRead: (read) => later.logging().onHistoryRead?.(read),
  });
  const review: Review = createReview({
    ...forLibraryRooms,
    library,
    documents,
    versions,
    trash,
    capabilities,
    decode,
    asWrite: gate.asWrite,
    processes: later.processes,
    hasEnded: (lineageId) => later.logging().eventLog.hasEnded(lineageId),
    onPackage: scheduleFingerprint,
    owner: accounts.arrivalsOwner,
    // `??` passes over only null and undefined, while `||` also passes over an empty string. An
    // empty `default_author` therefore gives way to the name in the address, and the last fallback
    // makes the result a string in any case.
    reviewerName: () =>
      accounts.displayName() ?? (preferences.getPreferences().default_author || accounts.nameInAddress()) ?? '',
  });

  /** A file that was opened from the system may be newer than the index, or still be in the cloud. */
  async function idOfPackage(file: string): Promise<string | null> {
    // A manifest that comes back empty gives no id, and the file is then watched below instead of
    // being an error here.
    const id = docIdOrNull((await packages.readManifest(file))?.id);
    // The index may not know the id yet, or may place it at another path. One refresh gives it the
    // chance to catch up before the second check.
    if (id && library.index.pathOf(id) !== file) await library.index.refresh();
    // Reached without an id, or when the refreshed index still names another file. The watch is
    // not awaited, and an id that was read is returned all the same.
    if (!id || library.index.pathOf(id) !== file) void documents.watchUnreadableChanged([file]);
    return id;
  }

  return {
    packages,
    library,
    documents,
    versions,
    review,
    guardedHandle,
    // The inner function uses the index directly, so the wait for its first build happens here.
    idOfPackage: async (file) => library.index.whenBuilt(() => idOfPackage(file)),
  };
}
