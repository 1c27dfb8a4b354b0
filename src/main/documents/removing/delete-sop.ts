// Deleting moves to the Recycle Bin, never further. Only the file that was named goes. When it was the last of its
// lineage, the version history follows it.

import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { isLibraryCopyToken } from '../../../shared/listing.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { DocumentRequests } from '../../../shared/requests/documents.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { confinedRealDir, lstatOrNull, realPathOrNull } from '../../kit/path-confine.ts';
import { noted, traced } from '../../kit/plan-trace.ts';
import * as timing from '../../kit/step-timing.ts';
import { docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import type { Rescue } from '../rescue/rescue.ts';
import type { Resolution } from '../resolution.ts';
import { codeOf, NOT_FOUND, sentenceFor } from '../sentences.ts';
import type { SopLocks } from '../sop-locks.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import type { WorkingFolders } from '../working/working-folders.ts';

type DeleteReply = DocumentRequests['document-delete']['reply'];

interface Deps {
  resolution: Resolution;
  folders: WorkingFolders;
  sopLocks: SopLocks;
  rescue: Pick<Rescue, 'dropSavesOf'>;
}

const NOT_RECYCLED = 'The SOP could not be moved to the Recycle Bin. Nothing was deleted.';

/**
 * Returns the one function that deletes: it waits for version work, takes the SOP's lock, finds
 * the package, bins it and tidies up. The package goes first; saves and history follow only once
 * it is in the bin, so a failed move leaves them as they were.
 */
export function createSopDeleter(around: DocumentsSurroundings, { resolution, folders, sopLocks, rescue }: Deps) {
  const { library, packages, root, trash, clock } = around;
  const { index } = library;
  const log = (line: string) => around.log(`[document-delete] ${line}`);
  // An unreadable manifest counts as none, so a damaged package can still be deleted, though
  // without a lineage its history stays.
  const manifestOf = (pkg: string) => packages.readManifest(pkg).catch(() => null);

  const recycle = (target: string, what: string) =>
    retryBusy(() => trash(target), { what: `moving ${what} to the Recycle Bin`, target: path.dirname(target), clock });

  /** The index may name a place at which another SOP has arrived since. */
  async function packageToDelete(token: string): Promise<string | null> {
    const listed = index.pathOf(token);
    if (listed !== null && (await manifestOf(listed))?.id !== token) await index.refresh();
    return resolution.resolveForWriting(token);
  }

  /** Null when the file is known to be the last listed one; else how many others are listed. */
  async function othersOfLineage(pkg: string, lineageId: string): Promise<number | null> {
    const listed = await timing.step('listing', () => library.lineageFiles(lineageId)).catch(() => null);
    // Here 0 means that the lineage could not be listed. Unlike null, it makes the caller keep the
    // history.
    if (!listed) return 0;
    const others = listed.rows.filter(({ abs }) => path.resolve(abs) !== path.resolve(pkg)).length;
    // Being alone is not enough: the row must be no copy, and nothing may still be syncing. A sole
    // original gives null, the same one with `maybeSyncing` set gives 0, and two other files give
    // 2.
    const isLast = others === 0 && listed.rows.some(({ copy }) => !copy) && !listed.maybeSyncing;
    return isLast ? null : others;
  }

  /** Answers whether there was one. */
  async function recycleArchive(lineageId: string): Promise<boolean> {
    const realRoot = realPathOrNull(root());
    let found = false;
    for (const folder of versionsLineageSourceDirs(root(), lineageId)) {
      // `lstat` does not follow links, so a folder that is itself a link is passed over and its
      // target stays where it is.
      const real = realRoot !== null && lstatOrNull(folder)?.isDirectory() ? confinedRealDir(realRoot, folder) : null;
      if (real !== null) await noted('bin', () => recycle(real, 'the version history'));
      found ||= real !== null;
    }
    index.forgetLineage(lineageId);
    return found;
  }

  const deleteLineageArchive = (lineageId: string) =>
    traced(
      'deleteArchiveReplay',
      () => ({ lineageId, bin: true }),
      () => recycleArchive(lineageId),
      (found) => ({ end: found ? 'removed' : 'gone' }),
    );

  async function deletePackage(pkg: string): Promise<DeleteReply> {
    // Read before the file goes, because its id and lineage are needed afterwards, when the
    // package is no longer there.
    const { id, lineage_id } = (await manifestOf(pkg)) ?? {};
    const lineageId = docIdOrNull(lineage_id);
    const others = lineageId === null ? null : await othersOfLineage(pkg, lineageId);
    const isLast = lineageId !== null && others === null;
    // Asked only for the last file. The function it may answer is called after a failed move, or
    // once the history has been dealt with; errors from either call are swallowed.
    const ended = isLast ? await around.beforeSopGoes?.(pkg).catch(() => undefined) : undefined;
    try {
      await timing.step('trash', () => recycle(pkg, 'the SOP'));
    } catch (error) {
      await ended?.().catch(() => {});
      log(`not moved to the Recycle Bin: ${errorMessage(error)}`);
      // Errors with these two codes bring a sentence of their own for the user; others get the
      // general one.
      return failure(isOneOf(['EBUSY_TIMEOUT', 'EREADONLY'], errorCode(error)) ? errorMessage(error) : NOT_RECYCLED);
    }
    index.forgetPath(pkg);
    // The SOP is already in the bin, so saves that cannot be dropped are logged and do not make
    // the reply a failure.
    if (isValidDocId(id)) await rescue.dropSavesOf(id).catch((error: unknown) => log(`saves stay (${codeOf(error)})`));
    if (lineageId === null) return { ok: true };
    if (others !== null) {
      log(`removed one file of lineage ${lineageId}; ${others} listed file(s) remain`);
      // Not awaited, so the reply does not wait for the library to be read again.
      void index.refresh();
      return { ok: true };
    }
    await around.onSopDeleted?.(lineageId);
    // A history that cannot be moved is left where it lies, and the SOP still counts as deleted.
    await timing
      .step('history', () => deleteLineageArchive(lineageId))
      .catch((error: unknown) => log(`the version history of lineage ${lineageId} stays (${codeOf(error)})`));
    await ended?.().catch(() => {});
    return { ok: true };
  }

  async function deleteLocked(token: string): Promise<DeleteReply> {
    const pkg = await packageToDelete(token);
    // "Deleted" would be a lie while the file is still there under another id, or waits in the cloud.
    if (pkg === null && (await resolution.lastKnownFile(token)) !== null) return resolution.missingDocumentReply(token);
    // A place does not tell whether its file is gone or has only moved.
    if (pkg === null && isLibraryCopyToken(token)) return failure(NOT_FOUND);
    // With no package, no last known file and no place token, the SOP is taken to be gone already,
    // so deleting it again succeeds.
    const reply: DeleteReply = pkg === null ? { ok: true } : await deletePackage(pkg);
    // After a failure the working folder stays.
    if (reply.ok) await folders.remove(folders.of(token));
    return reply;
  }

  return async function deleteSop(token: string): Promise<DeleteReply> {
    if (resolution.isLooseOpen(token)) return failure('This SOP is open in view-only mode and can’t be deleted.');
    // Comes before the lock is taken. A reply from here ends the request before the package has
    // been looked for.
    const unfinished = await around.finishVersionWork?.([token]);
    if (unfinished) return unfinished;
    const operation = timing.start('delete');
    const reply = await timing
      .run(operation, () => sopLocks.run(token, () => deleteLocked(token)))
      .catch((error: unknown) => {
        log(`${token}: failed: ${errorMessage(error)}`);
        return failure(sentenceFor(error, 'delete'));
      });
    operation.done(reply.ok ? 'ok' : 'failed');
    return reply;
  };
}
