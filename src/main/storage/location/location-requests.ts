// Where the library lives, and the dialogs in which the user chooses another place for it.

import path from 'node:path';
import type { DeskWindow, Prompts } from '../../../desktop/desktop.ts';
import type { CapabilitiesView } from '../../../shared/capabilities.ts';
import { failure } from '../../../shared/reply.ts';
import type { LocationChangeReply, RelocationMode } from '../../../shared/requests/storage.ts';
import { refusal } from '../../../shared/write-refusal.ts';
import type { GuardedHandle, SendEvent } from '../../gate/handle.ts';
import { checkLibraryCreateElsewhere, checkLibraryMove } from '../../gate/library-rights.ts';
import { isCancelled } from '../../kit/cancelled.ts';
import { checkNetworkPath } from '../../kit/network-guard.ts';
import { orFailure } from '../../shell/or-failure.ts';
import { syncedFolder } from '../cloud/synced-folder.ts';
import type { MarkerDownloader } from '../download/marker-download.ts';
import { readIdentity, sameLibraryId } from '../identity/identity-file.ts';
import { movedTo, removeMovedMark } from '../identity/moved-mark.ts';
import { realFolder } from '../library-bounds.ts';
import type { Storage } from '../storage.ts';
import { checkRootUsable, isSameRoot } from '../storage-root.ts';
import { scanDestination } from './destination-scan.ts';
import { checkMoveAllowed } from './move/source-checks.ts';
import { type LibraryCounts, moveBack, planRelocation, returnAlone } from './relocation-question.ts';
import type { SetStorageRoot } from './root-change.ts';

export interface LocationDeps {
  guardedHandle: GuardedHandle;
  storage: Pick<Storage, 'defaultRoot' | 'resolution' | 'root'> & {
    identity: Pick<Storage['identity'], 'current' | 'recheck'>;
  };
  prompts: Pick<Prompts, 'ask' | 'folder'>;
  send: SendEvent;
  mainWindow(): DeskWindow | null;
  capabilities(): CapabilitiesView;
  /** The folder that an organisation fixes for this library on this system, if any. */
  lockedLibraryPath(libraryId: string): { orgName: string | null } | null;
  /** Null for a library that is none of the account's. */
  nameOfOwnLibrary(libraryId: string): string | null;
  /** Whether other people work in the open library. */
  isShared(): boolean;
  countLibraryItems(root: string): Promise<LibraryCounts>;
  markerDownloader: Pick<MarkerDownloader, 'run'>;
  setStorageRoot: SetStorageRoot;
  clearHalfCopies(at: string): Promise<void>;
  cancelMove(): void;
}

const CANCELED = Object.freeze({ ok: true, canceled: true } as const);
const PATH_LOCKED = 'This library’s location is set by its organization.';

const CHOOSING = Object.freeze({
  title: 'Choose a folder for your Ostrel SOP library',
  message: 'Pick a folder — ideally inside your cloud-synced folder (OneDrive, iCloud Drive, Dropbox, Proton Drive).',
  mayCreate: true,
});
const LOCATING = Object.freeze({
  title: 'Locate this library on this computer',
  message: 'Choose the folder where this library syncs on this computer (for example in OneDrive or SharePoint).',
  mayCreate: false,
});

export function registerLocationRequests(deps: LocationDeps): void {
  const { guardedHandle, storage, prompts, capabilities, setStorageRoot } = deps;

  const rights = () => ({
    canMove: checkLibraryMove(capabilities()) === null,
    canCreate: checkLibraryCreateElsewhere(capabilities()) === null,
  });

  const isUsedElsewhere = (library: string) => deps.isShared() || syncedFolder(library).synced;

  function pathLock() {
    const { id } = storage.identity.current();
    return id ? deps.lockedLibraryPath(id) : null;
  }

  /** The role is read anew: it may have changed while the question was open. */
  async function carryOut(target: string, mode: RelocationMode): Promise<LocationChangeReply> {
    if (mode === 'move') {
      const allowed = checkLibraryMove(capabilities()) ?? (await checkMoveAllowed(storage.root()));
      if (!allowed.ok) return allowed;
    }
    const refusal = mode === 'create' ? checkLibraryCreateElsewhere(capabilities()) : null;
    if (refusal) return refusal;
    return setStorageRoot(target, { mode }).catch((error: unknown) => {
      if (isCancelled(error)) return CANCELED;
      throw error;
    });
  }

  async function useFolder(target: string, window: DeskWindow): Promise<LocationChangeReply> {
    const network = await checkNetworkPath(target);
    if (!network.ok) return { ...failure(network.error), status: 'network-refused' };
    const usable = checkRootUsable(target);
    if (!usable.ok) return failure(usable.error);

    // The half of a copy that an earlier move left there would pass for another library.
    await deps.clearHalfCopies(target);
    const [sourceRoot, sourceId] = [storage.root(), storage.identity.current().id];
    const { verdict, error, id } = await scanDestination({
      target,
      sourceRoot,
      sourceId,
      fetchMarker: deps.markerDownloader.run,
    });
    const hasLeft = verdict === 'same-library' && (await movedTo(target)) !== null && !(await movedTo(sourceRoot));
    const counts = hasLeft || verdict === 'clear' ? await deps.countLibraryItems(sourceRoot) : null;
    const ownLibrary = id ? deps.nameOfOwnLibrary(id) : null;
    const plan = planRelocation({
      verdict,
      target,
      ownLibrary,
      hasLeft,
      counts,
      isUsedElsewhere: isUsedElsewhere(sourceRoot),
      ...rights(),
    });
    if (plan.kind === 'unchanged') return setStorageRoot(target, { mode: 'adopt' });
    if (plan.kind === 'cancelled') return CANCELED;
    if (plan.kind === 'refuse') return { ...failure(error ?? plan.error), verdict };

    const mode = plan.modes[await prompts.ask(window, plan.question)];
    if (!mode) return CANCELED;
    // The question was about the library that was open when it was asked.
    if (storage.root() !== sourceRoot) return failure('Another library was opened meanwhile, so nothing was changed.');
    return carryOut(target, mode);
  }

  async function changeLocation(): Promise<LocationChangeReply> {
    const window = deps.mainWindow();
    if (!window) return failure('No active window.');
    if (pathLock()) return { ...failure(PATH_LOCKED), status: 'path-locked' };
    const target = await prompts.folder(window, {
      ...(rights().canMove ? CHOOSING : LOCATING),
      startAt: storage.root(),
    });
    return target ? useFolder(target, window) : CANCELED;
  }

  /** Where the open library has gone, when it can be found under that name from this computer. */
  async function foundAt(place: string | null): Promise<string | null> {
    if (!place || !path.isAbsolute(place) || !(await checkNetworkPath(place)).ok) return null;
    const [{ id }, there] = [storage.identity.current(), await readIdentity(place)];
    return id && there.id && sameLibraryId(id, there.id) ? place : null;
  }

  /**
   * Where the marks of the folders that it has left lead to; null when one of these can’t be found. A move back that was
   * cut off leaves two whole ones that name each other, and the first of them is the end.
   */
  async function endOfTrail(here: string): Promise<string | null> {
    const passed = new Set([await realFolder(here)]);
    let place = here;
    for (let next = await movedTo(here); next !== null; next = await movedTo(place)) {
      const found = await foundAt(next);
      if (!found) return null;
      place = found;
      if (passed.has(await realFolder(place))) break;
      passed.add(await realFolder(place));
    }
    return place;
  }

  /** The folder may have another name on this computer, so unless the library is found under that one, the user shows it. */
  async function followMove(): Promise<LocationChangeReply> {
    const window = deps.mainWindow();
    if (!window) return failure('No active window.');
    const place = await foundAt(await movedTo(storage.root()));
    if (place) return setStorageRoot(place, { mode: 'adopt' });
    const target = await prompts.folder(window, { ...LOCATING, startAt: storage.root() });
    return target ? useFolder(target, window) : CANCELED;
  }

  async function goOnIn(here: string): Promise<LocationChangeReply> {
    await removeMovedMark(here);
    await storage.identity.recheck({ minIntervalMs: 0 });
    return { ok: true, action: 'adopt', adopted: true, activeRoot: here };
  }

  /** The library moves back, or there would be two of it. Only when it can’t be found is the old copy all that is left. */
  async function stayHere(): Promise<LocationChangeReply> {
    const [window, here] = [deps.mainWindow(), storage.root()];
    if (!window) return failure('No active window.');
    if (!capabilities().can.manageLibrary) return refusal('manageLibrary');
    const there = await endOfTrail(here);
    if (there !== null && isSameRoot(there, here)) return goOnIn(here);
    const { modes, question } = there
      ? moveBack(here, await deps.countLibraryItems(there), isUsedElsewhere(there))
      : returnAlone((await movedTo(here)) ?? here);
    if (!modes[await prompts.ask(window, question)]) return CANCELED;
    if (there === null) return goOnIn(here);
    const followed = await setStorageRoot(there, { mode: 'adopt' });
    const moved = followed.ok ? await carryOut(here, 'move') : followed;
    // The page sees the same folder as before, with other things in it.
    deps.send('library-changed');
    return moved;
  }

  guardedHandle('storage-change-location', () => orFailure(changeLocation));
  guardedHandle('library-follow-move', () => orFailure(followMove));
  guardedHandle('library-stay-here', () => orFailure(stayHere));
  guardedHandle('library-move-cancel', () => {
    deps.cancelMove();
    return { ok: true };
  });
  guardedHandle('storage-get-location', () => {
    const { root: activeRoot, configuredRoot, isDefault, available, reason } = storage.resolution();
    const lock = pathLock();
    const place = {
      activeRoot,
      defaultRoot: storage.defaultRoot,
      configuredRoot,
      isDefault,
      available,
      ...(reason && { reason }),
    };
    return { ok: true, ...place, ...rights(), pathLocked: lock !== null, pathLockedBy: lock?.orgName ?? null };
  });
}
