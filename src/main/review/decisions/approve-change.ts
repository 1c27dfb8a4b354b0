// Approving a held edit, version or restore: it is applied to the live SOP, and the program's own records follow.

import { hasBlurredText } from '../../../shared/blurred-runs.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { AdmitReply, ChangeKind, ReviewFailure } from '../../../shared/requests/review.ts';
import { tidying } from '../../kit/plan-trace.ts';
import { docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import { manifestOrNull } from '../../versions/store.ts';
import { type HeldPackage, isPlainFile } from '../arrivals/held-sops.ts';
import { type AppliedChange, applyHeldChange, refuseChange } from '../changes/apply-change.ts';
import { retitleInHeldProcesses } from '../groups/held-processes.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { removeApproved } from './admit.ts';
import type { Approval } from './approve-sop.ts';
import type { Deciding } from './deciding.ts';
import { finishApproved } from './finish.ts';

/**
 * An approval runs under a claim on the held file and first applies the change to the live SOP
 * under its lineage's lock. Within that lock the index, the working copy and the titles in
 * processes follow. Only then is the decision noted and the held file removed, so trouble with the
 * removal cannot undo what is already live. A version goes on to be recorded, to take a restored
 * version out of its old place and, if asked, to be finished.
 */
export function createChangeApprover(around: ReviewSurroundings, lookups: Lookups, deciding: Deciding) {
  const { area, library, documents, versions, log } = around;
  const { lineageLocks } = documents;

  /** The next open of the SOP must read the approved content. */
  async function follow({ id, lineageId, parentId, createdAt, tipPath }: AppliedChange): Promise<void> {
    // Only a new version has a parent here. An edit keeps its id, so the index needs no new entry.
    if (parentId) library.index.recordVersion(lineageId, parentId, { id, path: tipPath, created_at: createdAt });
    // The working copy belongs to the id that was live before: the parent for a version, the SOP
    // itself for an edit.
    await documents.releaseWorkingCopy(parentId ?? id);
    around.onPackage?.(tipPath);
  }

  /** A title that the change has blurred leaves the processes that name the SOP. */
  async function retitleProcesses(formerTitle: string, { lineageId, tipPath }: AppliedChange): Promise<void> {
    const title = textOr((await manifestOrNull(area(), tipPath))?.title);
    // An ordinary new title leaves the processes alone. Going from "Guide" to "█████" passes this
    // line, because the old title would otherwise still be readable there.
    if (title === formerTitle || !hasBlurredText(title)) return;
    await around.processes().keepsOldTitle({ lineageId, title, formerTitle, isHeldEdit: false });
    // A merged SOP can be meant by more than one lineage id, so held processes are searched for
    // all of them.
    const lineageIds = library.index.lineagesMeaning(lineageId);
    await retitleInHeldProcesses(area(), { lineageIds, title, formerTitle });
  }

  async function applyChange(
    heldPath: string,
    kind: ChangeKind,
    expectUpdatedAt: string,
  ): Promise<AppliedChange | ReviewFailure> {
    // Read before the lock, because the lineage id is the key of the lock.
    const lineageId = docIdOrNull((await manifestOrNull(area(), heldPath))?.lineage_id);
    if (lineageId === null) return failure('This change could not be read.');
    return lineageLocks.run(lineageId, async () => {
      // Looked up inside the lock, so that this program's other work on the lineage cannot change
      // it between the look and the write.
      const current = await lookups.seeCurrent(lineageId);
      if (!current) return refuseChange(kind, 'no-tip');
      if (!current.ok) return refuseChange(kind, current.inCloud ? 'tip-cloud' : 'tip');
      const applied = await applyHeldChange(area(), { kind, heldPath, expectUpdatedAt, tip: current.tip });
      if (!applied.ok) return applied;
      await follow(applied);
      // The change is already live at this point, so a failure here is logged and the approval
      // still counts.
      await retitleProcesses(textOr(current.tip.manifest.title), applied).catch((error: unknown) =>
        log(`${applied.id}: processes keep its old title (${errorMessage(error)})`),
      );
      return applied;
    });
  }

  /** As after a direct restore, the earlier version leaves its old place, unless it is the first. */
  async function consumeRestored({ id, tipPath }: AppliedChange, restoredFrom: string): Promise<void> {
    // Read afresh, because the lock was let go after the change was applied. If another version is
    // live by now, nothing is removed.
    const tip = await area().packages.seePackage(tipPath);
    const found = tip.manifest.id === id ? await versions.findPrior(tip, restoredFrom) : null;
    // The first version has no valid parent id, and that is how it is recognised and left in
    // place.
    if (!found?.ok || !isValidDocId(found.prior.manifest.parent_version_id)) return;
    await versions.consumeRestored(tipPath, found.prior);
  }

  /** Answers whether the version was finished. Nothing here turns the approval into a failure. */
  async function afterHeldVersion(applied: AppliedChange, finalize: boolean): Promise<boolean> {
    const { id, lineageId, tipPath: pkg, restoredFrom } = applied;
    await tidying('record-version', () => versions.versionCreated(pkg));
    if (restoredFrom) {
      // Takes the lineage's lock again, as applyChange has already released it.
      await lineageLocks
        .run(lineageId, () => consumeRestored(applied, restoredFrom))
        .catch((error: unknown) => log(`removing a restored version failed: ${errorMessage(error)}`));
    }
    return finalize && finishApproved(around, id, pkg);
  }

  async function changeSteps(held: HeldPackage, kind: ChangeKind, approval: Approval): Promise<AdmitReply> {
    // Someone who may not land changes passes the held file on, and the live SOP is not touched.
    if (!lookups.scope().land) return deciding.sendForApproval(held);
    const applied = await applyChange(held.file, kind, textOr(approval.expectUpdatedAt));
    // If the held file has vanished, someone else has dealt with it, and that is a better answer
    // than the reason the change failed.
    if (!applied.ok) return (await isPlainFile(area(), held.file)) ? applied : deciding.goneMeanwhile(held.id);

    // The source is needed for the removal below but is kept out of the reply.
    const { source, ...told } = applied;
    await deciding.noteDone(held, 'approved');
    // A held file that cannot be removed is reported as left, not as a failed approval.
    const left = await tidying('unlink-src', () => removeApproved(area(), source)).then(
      () => false,
      () => true,
    );
    await deciding.tidyAfter(held);
    if (kind === 'edit') return { ...told, left };
    const finalized = await afterHeldVersion(applied, approval.finalize);
    // "unfinished" appears only when finishing was asked for, so its absence does not mean that
    // the version is finished.
    return { ...told, left, ...(approval.finalize && { finalized, unfinished: !finalized }) };
  }

  return (held: HeldPackage, kind: ChangeKind, approval: Approval): Promise<AdmitReply> =>
    deciding.tracedAs(
      'approveVersionReplay',
      { source: kind === 'edit' ? 'edit' : 'review', ...approval },
      () => deciding.underClaim(held, 'approve', () => changeSteps(held, kind, approval)),
      ({ left, finalized }) => ({ end: kind === 'edit' ? 'edited' : 'published', left, finalized }),
    );
}
