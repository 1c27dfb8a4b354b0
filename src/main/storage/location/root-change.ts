// Makes another folder the library: by moving the open one there, starting a new one, or adopting the one it holds.
// Changes run one after another, and no page can write to either library while one is under way.

import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { codedError, errorMessage } from '../../../shared/errors.ts';
import type { Reply } from '../../../shared/reply.ts';
import type { RelocationMode, RootChanged } from '../../../shared/requests/storage.ts';
import { outsideOrgPin } from '../../gate/org-pin.ts';
import { cancelledError } from '../../kit/cancelled.ts';
import type { Files } from '../../kit/files.ts';
import { createLocks } from '../../kit/locks.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { checkNetworkPath } from '../../kit/network-guard.ts';
import { syncedFolder } from '../cloud/synced-folder.ts';
import { readIdentity, sameLibraryId } from '../identity/identity-file.ts';
import { movedTo, removeMovedMark, writeMovedMark } from '../identity/moved-mark.ts';
import { realFolder } from '../library-bounds.ts';
import type { Storage } from '../storage.ts';
import { checkRootUsable, isSameRoot } from '../storage-root.ts';
import { bringAlong } from './move/bring-along.ts';
import { createHalfCopies } from './move/half-copies.ts';
import { moveBack } from './move/move-back.ts';
import { createMoveNews, type TellMove } from './move/move-news.ts';
import { moveLibraryTree, type RelocationManifest } from './move/move-tree.ts';
import { removeGone } from './move/remove-gone.ts';
import { removeMovedSource } from './move/remove-source.ts';
import { isSourceUnchanged, walkSource } from './move/source-walk.ts';

const HALF_DONE =
  'A change to the versions of an SOP was interrupted and can’t be undone yet, probably because another program is using its file. Nothing was moved — close that program, then try again.';

const NOT_MARKED =
  'The old folder can’t be written to, so whoever else uses it would not learn that the library has moved. Nothing was moved.';

type MoveNews = ReturnType<typeof createMoveNews>;

export interface RootChange {
  from: string;
  to: string;
  action: RelocationMode;
  /** It was moved here, or its folder was renamed or is synced to another place. */
  sameLibrary: boolean;
}

export type RootChangeStep = (change: RootChange) => unknown;

export interface RootChangeDeps {
  storage: Pick<Storage, 'resolution' | 'useRoot' | 'forgetOldPlaces'> & {
    identity: Pick<Storage['identity'], 'current'>;
  };
  log: LogLine;
  trash(folder: string): Promise<void>;
  /** Waits for the writes under way, unless that is called off, and refuses new ones until the work has ended. */
  withoutWrites<T>(work: () => Promise<T>, signal: AbortSignal): Promise<T>;
  /** Whether other people work in the open library. */
  isShared(): boolean;
  /**
   * Ends what was left half done in the library: notes of it name the files by their present places. Answers whether
   * all of it has ended.
   */
  beforeMove?(): Promise<boolean>;
  /** Runs when a move's copy is verified, before the switch. */
  afterCopy?: RootChangeStep;
  /** What must follow the new root, in order. */
  steps: readonly RootChangeStep[];
  /** Where moves are noted until they have ended. */
  movesFile: string;
  tellMove: TellMove;
  clock: Pick<Clock, 'after'>;
  files?: Files;
}

export type SetStorageRoot = ReturnType<typeof createRootChange>['setStorageRoot'];

export function createRootChange(deps: RootChangeDeps) {
  const { storage, log, trash, files } = deps;
  const note: LogLine = (line) => log(`[relocate] ${line}`);
  const locks = createLocks();
  const halfCopies = createHalfCopies({ file: deps.movesFile, log: note, trash, files });
  let changing = new AbortController();

  /** Before the switch, or for a while there would be two folders to write to. */
  async function leaveMark({ sourceReal, copied }: RelocationManifest, to: string, isUsedElsewhere: boolean) {
    try {
      await writeMovedMark(sourceReal, { to, copied });
    } catch (error) {
      if (isUsedElsewhere) throw codedError('source-unmarked', NOT_MARKED, error);
      note(`the old folder could not be marked as moved: ${errorMessage(error)}`);
    }
  }

  async function moveAndSwitch(change: RootChange, shared: boolean, { hear: tell }: MoveNews) {
    const { from: sourceRoot, to: target } = change;
    const wish = { sourceRoot, target, log: note, files, halfCopies, signal: changing.signal, tell };
    const wasHere = (await movedTo(await realFolder(target))) !== null;
    const manifest = await (wasHere ? moveBack({ ...wish, trash }) : moveLibraryTree(wish));
    const total = manifest.files.length;
    tell({ phase: 'finishing', done: total, total, share: 1 });
    try {
      await deps.afterCopy?.(change);
      await leaveMark(manifest, target, shared || syncedFolder(sourceRoot).synced);
      storage.useRoot(target);
    } catch (error) {
      await removeMovedMark(manifest.sourceReal).catch((failure: unknown) => note(errorMessage(failure)));
      await manifest.rollBack();
      throw error;
    }
    // The switch stands by now.
    await manifest.keep().catch((error: unknown) => note(errorMessage(error)));
    return manifest;
  }

  /** The switch stands by now, so one step's failure must not leave the others at the old root. */
  async function follow(change: RootChange): Promise<void> {
    const failures: unknown[] = [];
    for (const step of deps.steps) {
      try {
        await outsideOrgPin(() => step(change));
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
    log(`[storage-root] active root → ${change.to} (${change.action})`);
  }

  /** Others may have gone on working in the old folder until its mark was there. */
  async function catchUp(manifest: RelocationManifest, change: RootChange): Promise<void> {
    const { sourceReal: fromReal, copied: known } = manifest;
    const later = await walkSource(fromReal);
    if (isSourceUnchanged(manifest, later)) return;
    await removeGone(later, { fromReal, toReal: await realFolder(change.to), known }, trash);
    await bringAlong({ ...change, log: note });
  }

  async function move(change: RootChange, news: MoveNews): Promise<RootChanged> {
    const shared = deps.isShared();
    if ((await deps.beforeMove?.()) === false) throw codedError('half-done', HALF_DONE);
    const manifest = await deps.withoutWrites(async () => {
      news.hear(null);
      const moved = await moveAndSwitch(change, shared, news);
      await follow(change);
      await storage.forgetOldPlaces();
      return moved;
    }, changing.signal);
    // What an earlier move has left elsewhere can be told only while its originals are there.
    await halfCopies.clearAway([change.to]).catch((error: unknown) => note(errorMessage(error)));
    await catchUp(manifest, change).catch((error: unknown) => note(errorMessage(error)));
    const kept = await removeMovedSource({ manifest, trash, shared, files });
    note(`old location ${kept ? `kept (${kept})` : 'moved to the Trash'}`);
    const summary = { moved: true, files: manifest.files.length, bytes: manifest.bytes } as const;
    return { action: 'move', activeRoot: change.to, ...summary, sourceRemoved: kept === null, sourceKeptReason: kept };
  }

  async function changeRoot(to: string, action: RelocationMode, news: MoveNews): Promise<RootChanged> {
    const usable = checkRootUsable(to);
    if (!usable.ok) throw codedError(usable.code, usable.error);
    const { root: from, available } = storage.resolution();
    if (isSameRoot(to, from)) {
      // The default folder stands in for one that is gone, and the user settles for it.
      if (!available) storage.useRoot(from);
      return { action: 'unchanged', activeRoot: from };
    }
    news.hear({ phase: 'waiting', done: 0, total: 0, share: 0 });
    if (action === 'move') return move({ from, to, action, sameLibrary: true }, news);

    const [{ id }, found] = [storage.identity.current(), await readIdentity(to)];
    const sameLibrary = id !== null && found.id !== null && sameLibraryId(id, found.id);
    const hasMoved = sameLibrary && (await movedTo(await realFolder(from))) !== null;
    const leftBehind = await deps.withoutWrites(async () => {
      news.hear(null);
      const { signal } = changing;
      const stayed = hasMoved ? await bringAlong({ from, to, log: note, signal, tell: news.hear }) : 0;
      news.hear(null);
      storage.useRoot(to);
      // Whatever a move has once left there is somebody's library from now on.
      await halfCopies.end(await realFolder(to));
      await follow({ from, to, action, sameLibrary });
      if (hasMoved) await storage.forgetOldPlaces();
      return stayed;
    }, changing.signal);
    if (action === 'create') return { action, activeRoot: to, created: true };
    return { action, activeRoot: to, adopted: true, ...(leftBehind > 0 && { leftBehind }) };
  }

  function changeInTurn(to: string, mode: RelocationMode): Promise<RootChanged> {
    changing = new AbortController();
    const news = createMoveNews(deps.tellMove, deps.clock);
    return changeRoot(to, mode, news).finally(news.end);
  }

  /** Throws, with a sentence for the user, when the folder cannot be used or the work fails, or as cancelled. */
  async function setStorageRoot(
    target: string,
    { mode }: { mode: RelocationMode },
  ): Promise<Reply<RootChanged, { status: 'network-refused' }>> {
    const to = path.resolve(target);
    const network = await checkNetworkPath(to);
    if (!network.ok) return { ok: false, status: 'network-refused', error: network.error };
    return { ok: true, ...(await locks.run('root', () => changeInTurn(to, mode))) };
  }

  return {
    setStorageRoot,
    /** Ends the wait for running writes, or takes the copy under way back. Once that is whole this does nothing. */
    cancelMove: (): void => changing.abort(cancelledError('Canceled. Your library was not changed.')),
    /** What earlier moves left half done, everywhere or `at` one place. */
    clearHalfCopies: (at?: string): Promise<void> =>
      locks.run('root', () => {
        const { root, configuredRoot } = storage.resolution();
        return halfCopies.clearAway([root, configuredRoot ?? root], at);
      }),
  };
}
