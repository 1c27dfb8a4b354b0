// A new SOP is a draft until its author leaves it. A later version also needs its change text to be finished,
// which nothing here can write, so it stays a draft.

import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { failure } from '../../../shared/reply.ts';
import type { DocumentRequests } from '../../../shared/requests/documents.ts';
import { canFoldFinalizeIntoSave } from '../draft-state.ts';
import type { Resolution } from '../resolution.ts';
import { NOT_FOUND, sentenceFor } from '../sentences.ts';
import type { DocumentService } from '../service.ts';
import type { Surroundings } from '../surroundings.ts';
import type { OwnStamps } from '../working/own-stamp.ts';

type FinalizeReply = DocumentRequests['document-finalize-version']['reply'];

export function createFinalizer(
  { packages, capabilities, log }: Surroundings,
  { resolution, service, ownStamps }: { resolution: Resolution; service: DocumentService; ownStamps: OwnStamps },
) {
  // The write guard lets everybody through while nothing is pending, and that may have changed since.
  const finished = (manifest: StoredManifest) =>
    capabilities().can.publish && canFoldFinalizeIntoSave(manifest) ? { version_pending: false } : null;

  async function finalizeLocked(token: string): Promise<FinalizeReply> {
    const pkg = await resolution.resolveExistingPackage(token);
    if (pkg === null) return failure(NOT_FOUND);
    const stamp = () => packages.stampManifest(pkg, finished);
    const { wrote } = await ownStamps.stampKeepingWorkingCopy({ token, pkg, stamp, carryFields: ['version_pending'] });
    return { ok: true, finalized: wrote, changelog: false };
  }

  return async function finalize(token: string): Promise<FinalizeReply> {
    if (resolution.isLooseOpen(token)) return failure('View-only SOPs are never versioned.');
    return service
      .stampMetadata({ tokens: [token] }, () => finalizeLocked(token))
      .catch((error: unknown) => {
        log(`[finalize] ${token}: failed: ${errorMessage(error)}`);
        return failure(sentenceFor(error, 'finalize'));
      });
  };
}
