// SOPs that were created blank in this run. One that is left without content is removed for good:
// it never held anything, so it would only clutter the Recycle Bin.

import { errorMessage } from '../../../shared/errors.ts';
import { isFiled, isUntitled, type StoredManifest } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import type { DiscardBlankReply } from '../../../shared/requests/documents.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import type { Resolution } from '../resolution.ts';
import { sentenceFor } from '../sentences.ts';
import type { SopLocks } from '../sop-locks.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import type { WorkingFolders } from '../working/working-folders.ts';

export type BlankDrafts = ReturnType<typeof createBlankDrafts>;

const KEPT: DiscardBlankReply = Object.freeze({ ok: false, kept: true });

function isBlankDraftEmpty(manifest: StoredManifest): boolean {
  const { title, overview, steps, warnings, original_frames } = manifest;
  const hasText = !isUntitled(textOr(title)) || textOr(overview).trim() !== '' || isFiled(manifest);
  return !hasText && [steps, warnings, original_frames].every((list) => listOf(list).length === 0);
}

export function createBlankDrafts(
  { library, packages, log, files, clock, onSopDeleted }: DocumentsSurroundings,
  { resolution, folders, sopLocks }: { resolution: Resolution; folders: WorkingFolders; sopLocks: SopLocks },
) {
  const ids = new Set<string>();

  async function discardLocked(token: string): Promise<DiscardBlankReply> {
    const pkg = await resolution.resolveExistingPackage(token);
    if (pkg === null) return KEPT;
    const judged = await statSignature(pkg);
    const manifest = await packages.readManifest(pkg);
    if (!manifest || !ids.delete(textOr(manifest.id)) || !isBlankDraftEmpty(manifest)) return KEPT;
    const lineageId = docIdOrNull(manifest.lineage_id);

    // No lock holds a colleague back, who may have begun to fill it while the file was busy.
    async function removeUnchanged(file: string): Promise<DiscardBlankReply> {
      if (signatureChanged(judged, await statSignature(file))) return KEPT;
      await files.unlink(file);
      library.index.forgetPath(file);
      if (lineageId !== null) await onSopDeleted?.(lineageId);
      await folders.remove(folders.of(token));
      return { ok: true, discarded: true };
    }
    return retryBusy(() => removeUnchanged(pkg), { target: pkg, clock }).catch(() => ({ ok: false, discarded: false }));
  }

  async function discard(token: string): Promise<DiscardBlankReply> {
    if (resolution.isLooseOpen(token)) return KEPT;
    try {
      return await sopLocks.run(token, () => discardLocked(token));
    } catch (error) {
      log(`[discard-blank] ${token}: failed: ${errorMessage(error)}`);
      return { ok: false, kept: true, error: sentenceFor(error, 'delete') };
    }
  }

  return {
    discard,
    add: (id: string): void => void ids.add(id),
    /** Once it has had content it is an SOP like any other, also when it is emptied again. */
    noteEdited(manifest: StoredManifest): void {
      if (!isBlankDraftEmpty(manifest)) ids.delete(textOr(manifest.id));
    },
  };
}
