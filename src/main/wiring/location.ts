// Where the library lives: changing its place, and bringing it down from the cloud.

import path from 'node:path';
import { libraryEntry } from '../../shared/capabilities.ts';
import { UNTITLED } from '../accounts/libraries/open-requests.ts';
import type { EventLog } from '../event-log/event-log.ts';
import { collectPackages, collectProcessFiles } from '../library/collect-packages.ts';
import { createCloudDownloads } from '../storage/download/cloud-downloads.ts';
import { registerLocationRequests } from '../storage/location/location-requests.ts';
import { createRootChange, type RootChangeStep } from '../storage/location/root-change.ts';
import type { Core } from './core.ts';

export type Location = ReturnType<typeof wireLocation>;

/**
 * Both walks start together and cover the folder that is passed in, which need not be the active
 * library.
 */
async function countLibraryItems(root: string) {
  const [sops, processes] = await Promise.all([collectPackages(root), collectProcessFiles(root)]);
  return { sopCount: sops.length, procCount: processes.length };
}

/** `steps` are what must follow a new root, in order. */
export function wireLocation(core: Core, eventLog: EventLog, steps: readonly RootChangeStep[]) {
  const { desktop, run, gate, accounts, library, shell, versions } = core;
  const { log, clock } = run;
  // None of these requests has to wait for the library's index.
  const { guardedHandle } = gate;

  // `markerDownloader` is kept apart because the location requests need it too; the rest goes back
  // to the caller as `download`.
  const { markerDownloader, ...download } = createCloudDownloads({
    ...core,
    guardedHandle,
    log,
    clock,
    isOnline: () => desktop.network.online(),
    refreshIdIndex: () => library.index.refresh(),
  });
  // `...core` comes first, so the values named after it win over members of the same name.
  const rootChange = createRootChange({
    ...core,
    log,
    clock,
    steps,
    movesFile: path.join(desktop.life.folder('userData'), 'library-moves.json'),
    tellMove: (progress) => core.send('library-move-progress', progress),
    // The event log leaves the library while the gate already holds back writes, and `work` starts
    // only after that. If leaving fails, `work` does not run and the move fails with it.
    withoutWrites: (work, signal) =>
      gate.withoutWrites(() => eventLog.leaveLibrary({ isMoving: true }).then(work), signal),
    isShared: core.isSharedWithOthers,
    // Finishing old plans changes the library, so it goes through the gate as a write.
    beforeMove: () => gate.asWrite('what was left half done', versions.finishLeftPlans),
    // The proofs of the accounts follow the files from the old root to the new one.
    afterCopy: ({ from, to }) => accounts.proofs.carry(from, to),
  });
  const location = { ...rootChange, markerDownloader, countLibraryItems };
  registerLocationRequests({
    ...core,
    ...location,
    guardedHandle,
    prompts: desktop.prompts,
    mainWindow: shell.mainWindow,
    isShared: core.isSharedWithOthers,
    // An unknown library gives no name at all, while a known one with an empty name gives
    // `UNTITLED`; callers can tell the two apart.
    nameOfOwnLibrary(libraryId) {
      const library = libraryEntry(accounts.roles.libraries(), libraryId);
      return library && (library.name || UNTITLED);
    },
    lockedLibraryPath: (libraryId) => accounts.managedSettings.lockedLibraryPath(libraryId),
  });

  // The parts of the root change lie at the top level, but the downloads stay under a key of their
  // own.
  return { ...location, download };
}
