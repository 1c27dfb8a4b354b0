// Answers the requests that arrange the library. Their steps on the disk run one at a time, in the order in
// which they were asked for, so that two of them never choose the same free name.

import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ArgsOf } from '../../../shared/requests/declared.ts';
import type { FolderReply, LibraryRequests } from '../../../shared/requests/library.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { retryBusyResult } from '../../kit/busy-retry.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { isLooseToken } from '../../shell/opening/open-file.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import type { ActiveFolder } from './active-folder.ts';
import type { Folders } from './folders.ts';

export interface DocumentAccess {
  /** The package that a page's token names: a document id, the token of a place, or a stem. */
  resolvePackage(token: string): Promise<string | null>;
  /** Runs the work while nobody saves that SOP. */
  underLineageLock<T>(lineageId: string, work: () => Promise<T>): Promise<T>;
  /** Hears where an SOP lies after a move. Must not fail. */
  onSopMoved?(pkg: string): Promise<void>;
}

interface Deps extends DocumentAccess {
  guardedHandle: GuardedHandle;
  root: () => string;
  folders: Folders;
  activeFolder: ActiveFolder;
  lineageAt: (file: string) => string | null;
  inTurn: <T>(work: () => Promise<T>) => Promise<T>;
  /** Of a file or folder that has moved. Never fails. */
  notePlaces(moved: string): Promise<void>;
  clock?: Clock;
}

const payloadOf = <Name extends keyof LibraryRequests>(payload: unknown) => fieldsOf<ArgsOf<Name>[0]>(payload);

export function registerFolderRequests(deps: Deps): void {
  const { guardedHandle, root, folders, activeFolder, inTurn, clock } = deps;

  const asReply = <Good>(work: Promise<FolderReply<Good>>) => work.catch(folders.failed);
  const patiently = <Good>(what: string, work: () => Promise<FolderReply<Good>>) =>
    asReply<Good>(retryBusyResult(() => inTurn(work), { what, target: root(), clock }));

  const placeOf = ({ rel, slug }: { rel: string; slug: string }) => path.join(root(), rel, slug + OSTREL_EXT);

  async function moveSop(slug: unknown, destRel: unknown): Promise<FolderReply<{ rel: string; slug: string }>> {
    if (!isValidSlug(slug)) return failure('Invalid document id.');
    if (isLooseToken(slug)) return failure('This SOP is open in view-only mode and can’t be moved.');
    const file = await deps.resolvePackage(slug);
    if (!file) return failure('That document could not be found.');
    // A new SOP that the index has not seen yet is its own lineage.
    const lockKey = deps.lineageAt(file) ?? slug;
    // A save that has just looked at the file would otherwise put it back in its old place.
    const moved = await deps.underLineageLock(lockKey, async () => {
      const done = await patiently('moving the SOP', () => folders.moveDocument(file, destRel));
      if (done.ok) await deps.onSopMoved?.(placeOf(done));
      return done;
    });
    if (moved.ok) await deps.notePlaces(placeOf(moved));
    return moved;
  }

  async function moveFolder(what: string, work: () => Promise<FolderReply<{ rel: string }>>) {
    const moved = await patiently(what, work);
    if (moved.ok) await deps.notePlaces(path.join(root(), moved.rel));
    return moved;
  }

  guardedHandle('folder-create', (_message, payload) => {
    const { parentRel, name } = payloadOf<'folder-create'>(payload);
    return patiently('creating the folder', () => folders.createFolder(parentRel, name));
  });
  guardedHandle('folder-rename', (_message, payload) => {
    const { rel, newName } = payloadOf<'folder-rename'>(payload);
    return moveFolder('renaming the folder', () => folders.renameFolder(rel, newName));
  });
  guardedHandle('folder-move', (_message, payload) => {
    const { rel, destParentRel } = payloadOf<'folder-move'>(payload);
    return moveFolder('moving the folder', () => folders.moveFolder(rel, destParentRel));
  });
  guardedHandle('folder-delete', async (_message, payload) => {
    const { rel } = payloadOf<'folder-delete'>(payload);
    const reply = await patiently('deleting the folder', () => folders.deleteFolder(rel));
    // Notices that its folder is gone, before a new one can take the name.
    await inTurn(activeFolder.current);
    return reply;
  });
  guardedHandle('folder-set-active', (_message, payload) =>
    inTurn(() => activeFolder.set(payloadOf<'folder-set-active'>(payload).rel)),
  );
  guardedHandle('doc-move', (_message, payload) => {
    const { slug, destRel } = payloadOf<'doc-move'>(payload);
    return asReply(moveSop(slug, destRel));
  });
}
