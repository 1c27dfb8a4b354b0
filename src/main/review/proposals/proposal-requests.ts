// Publishing and discarding a proposal. The write guard has tested the role.

import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { PublishReply } from '../../../shared/requests/review.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { endedAs, tidying, traced } from '../../kit/plan-trace.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { manifestOrNull, sentenceOf } from '../../versions/store.ts';
import { isPlainFile } from '../arrivals/held-sops.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { PROPOSAL_GONE, publishProposal } from './publish.ts';

/**
 * `area` is a function and is called at each use, so no request keeps one from an earlier call.
 */
export function createProposalRequests({ area, library, documents, versions }: ReviewSurroundings, lookups: Lookups) {
  // Runs before any lock is held, because the lineage it finds decides which lock to take. What it
  // read may be out of date once the lock is granted. A missing file also gives a null lineage, so
  // callers test `file` first.
  async function find(request: unknown) {
    const token = textOr(fieldsOf(request).token);
    const file = await lookups.proposalPathFor(token);
    const manifest = file === null ? null : await manifestOrNull(area(), file);
    return { token, file, lineageId: docIdOrNull(manifest?.lineage_id), createdAt: textOr(manifest?.created_at) };
  }

  async function publish(request: unknown): Promise<PublishReply> {
    const { token, file, lineageId, createdAt } = await find(request);
    if (file === null) return failure(PROPOSAL_GONE);
    if (lineageId === null) return failure('The proposed version could not be read.');

    return documents.lineageLocks.run(lineageId, async () => {
      // Looked up under the lock: while this request waited, another one may have put a new
      // version in the tip's place.
      const current = await lookups.seeCurrent(lineageId);
      if (!current?.ok) return current ?? failure('The SOP this version belongs to was not found.');
      const { tip } = current;
      const published = await publishProposal(area(), file, tip, textOr(fieldsOf(request).expectUpdatedAt));
      if (!published.ok) return published;

      const formerId = textOr(tip.manifest.id);
      await tidying('record-version', () => versions.versionCreated(tip.file));
      // Publishing writes over the tip's own file, so the path stays and only the id changes, from
      // `formerId` to that of the proposal.
      library.index.recordVersion(lineageId, formerId, { id: published.id, path: tip.file, created_at: createdAt });
      // Both ids may have a working copy: the proposal's is no longer pending, and the former
      // version has left its place.
      await documents.releaseWorkingCopy(token);
      await documents.releaseWorkingCopy(formerId);
      return published;
    });
  }

  async function discard(request: unknown): Promise<Reply> {
    const { token, file, lineageId } = await find(request);
    if (file === null) return failure(PROPOSAL_GONE);
    const { trash, clock } = area();

    // A proposal whose manifest cannot be read has no known lineage. Its token then names the
    // lock, so that it can still be discarded.
    return documents.lineageLocks.run(lineageId ?? token, async () => {
      try {
        await retryBusy(() => trash(file), { what: 'discarding the version', target: file, clock });
      } catch (error) {
        // The file may have gone while this waited for the lock or tried again. That is told as
        // gone, not as a failed discard.
        if (!(await isPlainFile(area(), file))) return failure(PROPOSAL_GONE);
        return failure(`Could not discard the version: ${sentenceOf(error)}`);
      }
      // Only after the file is in the trash; a failed discard leaves the working copy alone.
      await documents.releaseWorkingCopy(token);
      return { ok: true };
    });
  }

  function tracedPublish(request: unknown): Promise<PublishReply> {
    const { token, expectUpdatedAt } = fieldsOf(request);
    // The trace is given these three texts, not the whole request.
    const input = () => ({ source: 'proposal', id: textOr(token), expectUpdatedAt: textOr(expectUpdatedAt) });
    // Wraps `publish` without changing its arguments. A reply without `parentWasEdited` is noted
    // as not edited.
    return traced(
      'approveVersionReplay',
      input,
      () => publish(request),
      endedAs('published', ({ parentWasEdited }) => ({ edited: parentWasEdited === true, left: false })),
    );
  }

  return { publish: tracedPublish, discard };
}
