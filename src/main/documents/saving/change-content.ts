// Content that was built elsewhere goes into an SOP: open, change and seal, in one go under both locks.
// Building takes long and holds no lock, so the change is refused unless the SOP is still the one it was built for.

import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { MOVED_ON } from '../../../shared/requests/authoring.ts';
import type { SaveFailure } from '../../../shared/save.ts';
import { type DraftBinding, draftBindingHolds } from '../../gate/write-marks.ts';
import { stepIdsOf } from '../content/step-ids.ts';
import type { DraftStates } from '../draft-state.ts';
import type { SopLocks } from '../sop-locks.ts';
import type { WorkingCopies } from '../working/working-copies.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import type { CheckedSeal, SealOutcome } from './checked-seal.ts';

export interface ContentChange {
  token: string;
  /** The manifest for which the change was made. */
  seen: StoredManifest;
  binding: DraftBinding | null;
  /** The caller holds the lineage's lock. */
  lockHeld?: boolean;
  /** Names the caller in the log. */
  context: string;
  /** Gets every step with the id under which the page knows it. New pictures are named by absolute paths. */
  change(doc: StoredManifest, pkg: string): Promise<StoredManifest>;
}

interface Deps {
  folders: WorkingFolders;
  copies: WorkingCopies;
  drafts: DraftStates;
  sopLocks: SopLocks;
  checkedSeal: CheckedSeal;
}

export const CHANGED_MEANWHILE: SaveFailure = Object.freeze({
  ok: false,
  notSealed: MOVED_ON,
  error: 'This SOP changed while Ostrel was adding to it. Nothing was changed — try again.',
});

export function createContentChanger({ folders, copies, drafts, sopLocks, checkedSeal }: Deps) {
  async function openChangeSeal({ token, seen, binding, context, change }: ContentChange): Promise<SealOutcome> {
    const isAsSeen = ({ id, updated_at }: StoredManifest) => id === seen.id && updated_at === seen.updated_at;
    const found = await drafts.resolveActionTargetFor(token, { tag: context });
    if (!found.ok) return found;
    const { tipPath, tipManifest } = found.target;
    if (!isAsSeen(tipManifest) || !draftBindingHolds(binding, tipPath)) return CHANGED_MEANWHILE;
    const opened = await copies.openWorkingCopy(token, tipPath);
    if (!isAsSeen(opened.doc)) return CHANGED_MEANWHILE;

    const ids = stepIdsOf(opened.doc);
    const steps = stepsOf(opened.doc).map((step, at) => ({ ...step, id: ids[at] }));
    const doc = await change({ ...opened.doc, steps }, tipPath);
    // Sealed from memory: a failure leaves no half-done change behind for the rescue to find.
    const onSeal = { updated_at: doc.updated_at };
    const outcome = await checkedSeal({ token, copy: { ...opened, doc }, binding, onSeal, context });
    // No editor goes on in a copy that was made here.
    folders.forkedSessions.delete(token);
    // The new pictures never lay in this folder, so it is no copy of what was sealed.
    if (outcome.ok) await folders.remove(opened.wd);
    return outcome;
  }

  return function changeContent(job: ContentChange): Promise<SealOutcome> {
    return (job.lockHeld ? folders.locks : sopLocks).run(job.token, () => openChangeSeal(job));
  };
}
