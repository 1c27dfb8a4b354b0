// The room of the single SOP: loading it into a working copy, the one road on which a change reaches its package,
// cancelling, deleting, and the rescue of work that did not get there.

import { systemClock } from '../../shared/clock.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { diskFiles } from '../kit/files.ts';
import { createLocks } from '../kit/locks.ts';
import { registerDocumentRequests } from './document-requests.ts';
import { createDraftStates } from './draft-state.ts';
import { createDownloads } from './loading/downloads.ts';
import { createLoader } from './loading/load.ts';
import { createBlankDrafts } from './removing/blank-drafts.ts';
import { createSopDeleter } from './removing/delete-sop.ts';
import { createLostSaves } from './rescue/lost-saves.ts';
import { createRescue } from './rescue/rescue.ts';
import { createEditReturner } from './rescue/return-edits.ts';
import { createResolution } from './resolution.ts';
import { createContentChanger } from './saving/change-content.ts';
import { createCheckedSeal } from './saving/checked-seal.ts';
import { createBlankMaker } from './saving/create-blank.ts';
import { createEditSnapshots } from './saving/edit-snapshots.ts';
import { createFork } from './saving/fork.ts';
import { createNewSopWriter } from './saving/new-sop.ts';
import { createOpenEdits } from './saving/open-edits.ts';
import { createEditSaver } from './saving/save-edit.ts';
import { createSopWriter } from './saving/sop-writer.ts';
import { createDocumentService } from './service.ts';
import { createSopLocks } from './sop-locks.ts';
import type { Disk, DocumentsSurroundings } from './surroundings.ts';
import { createOwnStamps } from './working/own-stamp.ts';
import { versionDir } from './working/working-area.ts';
import { createWorkingCopies } from './working/working-copies.ts';
import { createWorkingFolders } from './working/working-folders.ts';

export type Documents = ReturnType<typeof createDocuments>;
/**
 * Files and clock may be left out and then come from the real disk and system; everything else in
 * the surroundings must be given.
 */
export type DocumentsOptions = Omit<DocumentsSurroundings, keyof Disk> &
  Partial<Disk> & { guardedHandle: GuardedHandle };

/**
 * Builds every part once and hands it the parts it needs, so the order of the lines is binding: a
 * part can only receive what stands above it. The state that parts share, such as locks, folders
 * and snapshots, is shared because they receive the same instance. Page requests are registered
 * last, when all parts exist.
 */
export function createDocuments({ guardedHandle, files = diskFiles, clock = systemClock, ...rest }: DocumentsOptions) {
  // Every part gets this one object, so all of them use the same files and clock.
  const around: DocumentsSurroundings = { ...rest, files, clock };

  // Finding and locking.
  const downloads = createDownloads(around);
  const resolution = createResolution(around, downloads);
  const folders = createWorkingFolders(around);
  const drafts = createDraftStates(around, resolution, folders);
  // One instance serves the SOP locks, the document service and the callers outside, who get it in
  // the returned object. Locks made by a second createLocks would not hold these users apart.
  const lineageLocks = createLocks();
  const sopLocks = createSopLocks(around, { lineageLocks, folders, resolution });

  // Working copies, and the safeguards before one is replaced.
  const writer = createSopWriter(around);
  const fork = createFork(around, writer);
  const rescue = createRescue(around, folders, fork);
  const returnKeptEdits = createEditReturner(around, fork, writer);
  // Callers get only this wrapped form, so each return of rescued edits is announced as a write.
  // The bare function is not handed out.
  const rescueKeptEdits: typeof returnKeptEdits = (why) =>
    around.asWrite('the return of rescued edits', () => returnKeptEdits(why), { patient: true });
  const lostSaves = createLostSaves(around, folders);
  const copies = createWorkingCopies(around, { resolution, folders, rescue });
  const loader = createLoader(around, { resolution, downloads, folders, copies });

  // Writing.
  const snapshots = createEditSnapshots(around);
  // The edit saver, the blank maker and the discard request share this instance, and with it one
  // view of which drafts are blank.
  const blankDrafts = createBlankDrafts(around, { resolution, folders, sopLocks });
  // An editor's save and changeContent both go through this one instance, so a rule added to it
  // holds for either way of changing a package.
  const checkedSeal = createCheckedSeal(around, { folders, copies, drafts, snapshots, writer, fork });
  const ownStamps = createOwnStamps(around, folders);
  // Works on the same snapshots as the service and the checked seal; rootChanged drops them for
  // all three.
  const edits = createOpenEdits(around, { resolution, folders, snapshots, sopLocks, rescue, copies });
  const service = createDocumentService(around, {
    lineageLocks,
    sopLocks,
    folders,
    resolution,
    snapshots,
    saveEditedDocument: createEditSaver(around, { resolution, copies, drafts, blankDrafts, checkedSeal, writer }),
    persistNewDocument: createNewSopWriter(around, folders, writer),
  });

  // The page reaches this room through these requests; the rest of the main process uses the
  // object returned below.
  registerDocumentRequests(guardedHandle, {
    service,
    edits,
    blankDrafts,
    loader,
    createBlank: createBlankMaker(around, service, blankDrafts),
    deleteSop: createSopDeleter(around, { resolution, folders, sopLocks, rescue }),
  });

  // Many functions are taken off their objects and called from this one, so they must not rely on
  // `this`. Keep that in mind when changing a part from closures to a class.
  return {
    wipeAtStart: rescue.wipeAtStart,
    rescueKeptEdits,
    /** Part of the background sweep, while nobody edits. Never fails. */
    async returnLostSaves(): Promise<void> {
      // Setting aside comes first and yields a count. At 0 no write is asked for; from 1 on, the
      // kept edits are returned at once.
      if ((await lostSaves.setLostSavesAside()) > 0) await rescueKeptEdits('sweep');
    },
    followMove: lostSaves.followMove,
    /** Call it once the id index knows the new library. */
    async rootChanged(): Promise<void> {
      // The kept edits are returned last, so that whatever wiping the open copies sets aside is
      // still covered by this same call. Each step waits for the one before, and a failure stops
      // those that follow.
      await rescue.wipeOpenCopies();
      await snapshots.dropAll();
      await rescueKeptEdits('root-change');
    },
    /** The user quits and has given up whatever could not be saved. */
    discardOpenEdits: edits.endAll,
    forgetOpenEdits: edits.forgetAll,
    isAnyEditOpen: edits.isAnyOpen,
    watchUnreadableChanged: downloads.watchUnreadableChanged,
    stopMaterializationWatches: downloads.stopWatches,

    draftState: drafts.draftState,
    resolveExistingPackage: resolution.resolveExistingPackage,
    resolveEditable: resolution.resolveEditable,
    lineageLocks,

    // For the rooms that build SOPs and change their versions.
    writeNew: service.writeNew,
    stampMetadata: service.stampMetadata,
    changeContent: createContentChanger({ folders, copies, drafts, sopLocks, checkedSeal }),
    makeNewWorkingDir: folders.makeNewWorkingDir,
    resolveActionTargetFor: drafts.resolveActionTargetFor,
    isPlaceholder: downloads.isPlaceholder,
    hydratePathIfPlaceholder: downloads.hydratePathIfPlaceholder,
    isListedCopy: drafts.isListedCopy,
    isLooseOpen: resolution.isLooseOpen,
    lineageOf: resolution.lineageOf,
    missingDocumentReply: resolution.missingDocumentReply,
    load: loader.load,
    viewVersion: loader.viewVersion,
    // Removes just the folder that belongs to this token and this version; the token's own working
    // copy is a different folder.
    dropVersionView: (token: string, versionId: string) =>
      folders.remove(versionDir(around.workingDir, token, versionId)),
    releaseWorkingCopy: rescue.releaseWorkingCopy,
    ...ownStamps,
  };
}
