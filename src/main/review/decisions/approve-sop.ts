// Approving a new SOP: into its folder, finished as version 1.0, and known to the index at once.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { AdmitReply } from '../../../shared/requests/review.ts';
import * as timing from '../../kit/step-timing.ts';
import { asUuid, docIdOrNull, stemOfPackage } from '../../packages/ids.ts';
import { NEVER_MERGED, NO_MERGE_FIELDS } from '../../versions/removing/tip-lists.ts';
import { manifestOrNull } from '../../versions/store.ts';
import { destinationOf } from '../arrivals/held-folder.ts';
import { type HeldPackage, isPlainFile, lineageOfHeld } from '../arrivals/held-sops.ts';
import { readDone } from '../arrivals/markers.ts';
import type { Lookups } from '../lookups.ts';
import { already } from '../replies.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { admitHeld, DRAFT_CHANGED, readHeldSop } from './admit.ts';
import type { Deciding } from './deciding.ts';

export interface Approval {
  id: string;
  /** Set by the write guard. */
  finalize: boolean;
  /** The item's `updated_at` as the reviewer saw it. */
  expectUpdatedAt?: string | null;
}

export type ApproveOne = ReturnType<typeof createSopApprover>;

/**
 * Twenty pauses of 100 ms, so the package gets about two seconds to come back before the approval
 * gives up.
 */
const REFIND = Object.freeze({ times: 20, pauseMs: 100 });

/**
 * Names the ending for the step timing. A null reply means that the work threw before it answered,
 * and that counts as failed, as does a refusal that carries no `already`.
 */
function outcomeOf(reply: AdmitReply | null): string {
  if (reply?.ok) return reply.waiting ? 'sent-for-approval' : 'ok';
  return reply?.already === undefined ? 'failed' : 'already';
}

export function createSopApprover(around: ReviewSurroundings, lookups: Lookups, deciding: Deciding) {
  const { area, library, documents, versions } = around;

  /**
   * A new SOP has no past. One whose file names the lineage of another would take that one's place, in every process
   * too, so it gets a lineage of its own: the same on every computer that approves it.
   */
  function identityOf(manifest: StoredManifest): StoredManifest {
    const [id, lineageId] = [textOr(manifest.id), lineageOfHeld(manifest)];
    // Taken means that the index does not know this id but does know its lineage, so the lineage
    // belongs to another SOP. If id A claims lineage L and L has a path while A has none, A gets
    // the uuid made from "A L". An id that the index already knows keeps its lineage.
    const isTaken = library.index.pathOf(id) === null && library.index.pathsOfLineage(lineageId).length > 0;
    // The new lineage is spread last, so nothing in the two constants can override it.
    return { ...NO_MERGE_FIELDS, ...NEVER_MERGED, ...(isTaken && { lineage_id: asUuid(`${id} ${lineageId}`) }) };
  }

  async function admitHeldOp(held: HeldPackage, { expectUpdatedAt }: Approval): Promise<AdmitReply> {
    const read = await readHeldSop(area(), held);
    if (!read.ok) return read;
    const { seen } = read;
    // Without an `expectUpdatedAt` nothing is compared. The manifest was read under the lineage
    // lock, so this judges the draft as it is now and not as the lookup found it.
    if (expectUpdatedAt && expectUpdatedAt !== seen.manifest.updated_at) return DRAFT_CHANGED;
    const id = textOr(seen.manifest.id);

    // What comes besides `rel`, such as `folderGone`, travels on into the reply. Without a `rel`
    // the active folder is taken.
    const { rel, ...gone } = await timing.step('folder', () => destinationOf(area(), { dir: held.dir, id }));
    const folder = await library.existingFolder(rel ?? (await library.activeFolder()).rel);
    if (!folder.ok) return failure('The destination folder is not in the library.');
    const admitted = await admitHeld(area(), seen, {
      destDir: path.resolve(folder.abs),
      identity: identityOf(seen.manifest),
    });
    if (!admitted.ok) return admitted;

    const { dest } = admitted;
    // Recorded by hand because the refresh below is not awaited: a lookup straight after the reply
    // must already find the SOP.
    if (library.index.mayIndexAt(id, dest)) library.index.record(id, dest);
    await versions.recordNewSop(dest);
    around.onPackage?.(dest);
    void library.index.refresh();
    // The slug comes from the file as placed, since a taken name gets a suffix: a second vat in a
    // folder answers `vat_01`.
    return { ok: true, id, slug: stemOfPackage(dest), finalized: true, unfinished: false, ...gone };
  }

  async function admitDocument(held: HeldPackage, approval: Approval): Promise<AdmitReply> {
    // This read only chooses the lock. A manifest that is unreadable or has no valid lineage falls
    // back to the held id, and `admitHeldOp` reads the package again once the lock is held.
    const lineageId = docIdOrNull((await manifestOrNull(area(), held.file))?.lineage_id);
    return documents.lineageLocks.run(lineageId ?? held.id, () => admitHeldOp(held, approval));
  }

  /** A discard that this approval has overtaken puts the package back, and so does a sync client. */
  async function admitWhenBack(held: HeldPackage, approval: Approval): Promise<AdmitReply> {
    // Looks up to 21 times with 20 pauses between. The done note is read before each pause, so a
    // decision that somebody else finished ends the waiting at once.
    for (let times = 0; !(await isPlainFile(area(), held.file)); times++) {
      const done = await readDone(area(), held);
      if (done || times === REFIND.times) return already(done);
      await area().clock.sleep(REFIND.pauseMs);
    }
    return admitDocument(held, approval);
  }

  async function approveSteps(approval: Approval): Promise<AdmitReply> {
    const { land } = lookups.scope();
    const held = await timing.step('find', () => lookups.heldFor(approval.id));
    if (!held) return deciding.notFound(approval.id);

    return deciding.underClaim(held, 'approve', async (): Promise<AdmitReply> => {
      // Whoever may not land only marks the item as waiting; nothing is copied, and the reply has
      // no `finalized`.
      if (!land) return deciding.sendForApproval(held);
      const first = await admitDocument(held, approval);
      // Only a package that was missing is waited for. Other refusals, such as a changed draft,
      // are final and go back as they are.
      const reply = !first.ok && first.notHeld ? await admitWhenBack(held, approval) : first;
      // A refusal leaves before the done note and the tidying, so the item keeps its markers and
      // notes and can be approved again.
      if (!reply.ok) return reply;
      await deciding.noteDone(held, 'approved');
      await deciding.tidyAfter(held);
      return reply;
    });
  }

  // `reply` stays null until the traced work has answered, which lets the `finally` time an
  // approval that throws as well.
  return async function approveOne(approval: Approval): Promise<AdmitReply> {
    const operation = timing.start('approve');
    let reply: AdmitReply | null = null;
    try {
      reply = await timing.run(operation, () =>
        deciding.tracedAs(
          'approveReplay',
          { ...approval },
          () => approveSteps(approval),
          ({ finalized, unfinished }) => ({ end: 'landed', finalized, unfinished }),
        ),
      );
      return reply;
    } finally {
      operation.done(outcomeOf(reply));
    }
  };
}
