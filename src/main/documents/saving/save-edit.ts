// One edit save: merge into the working copy, so that the edit outlives a crash, then seal.
// It runs under the locks that the document service takes.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr, type Untested } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { SaveFailure, SaveReply } from '../../../shared/save.ts';
import { FORK_NOTICE } from '../../../shared/save.ts';
import type { EditPayload } from '../../../shared/sop-view.ts';
import { type DraftBinding, draftBindingHolds } from '../../gate/write-marks.ts';
import { step } from '../../kit/step-timing.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { isMarked } from '../../packages/kept-copy.ts';
import { hasInlineImage } from '../../packages/step-image.ts';
import { type SentPicture, writeEditedImage } from '../content/edited-picture.ts';
import { type Merged, mergeEdit } from '../content/merge.ts';
import type { DraftStates } from '../draft-state.ts';
import { canFoldFinalizeIntoSave } from '../draft-state.ts';
import type { BlankDrafts } from '../removing/blank-drafts.ts';
import type { Resolution } from '../resolution.ts';
import { sentenceFor } from '../sentences.ts';
import type { Surroundings } from '../surroundings.ts';
import { STILL_SYNCING, type WorkingCopies, type WorkingCopy } from '../working/working-copies.ts';
import { writeWorkingManifest } from '../working/working-manifest.ts';
import type { CheckedSeal } from './checked-seal.ts';
import type { Written } from './sop-writer.ts';
import { sealRefusal } from './verdict.ts';

export interface Edit {
  slug: string;
  data: Untested<EditPayload>;
  finalize: boolean;
  basedOn: string | null;
  /** What the write guard found when it let the save through. */
  binding: DraftBinding | null;
}

interface Deps {
  resolution: Resolution;
  copies: WorkingCopies;
  drafts: DraftStates;
  blankDrafts: BlankDrafts;
  checkedSeal: CheckedSeal;
}

const NO_STEPS = 'This save carried no steps, so it was refused to protect the SOP. Reopen it and try again.';
const UNBOUND: SaveFailure = Object.freeze({
  ok: false,
  retryable: true,
  error: 'This SOP changed while it was being saved. Your edits are still on screen — reopen it to keep working.',
});

/** Counts the steps that now show nothing, not a spare copy that is gone. */
function missingPictures(doc: StoredManifest, { dropped }: Written): number {
  const gone = new Set(dropped.map((one) => one.path));
  return stepsOf(doc).filter((one) => {
    const shown = textOr(one.edited_path || one.frame_path || one.annotated_path);
    return gone.has(shown) && !hasInlineImage(one);
  }).length;
}

function remarksOn({ doc, droppedTags }: Merged, sealed: Written): { warning?: string; dropped_tags?: string[] } {
  const missing = missingPictures(doc, sealed);
  const warning = [
    droppedTags.length > 0 && `Kept ${listOf(doc.tags).length} keywords; ${droppedTags.length} could not be saved.`,
    missing > 0 && `${missing === 1 ? '1 picture is' : `${missing} pictures are`} missing and could not be saved.`,
  ]
    .filter(Boolean)
    .join(' ');
  return { ...(warning && { warning }), ...(droppedTags.length > 0 && { dropped_tags: droppedTags }) };
}

export function createEditSaver(around: Surroundings, { resolution, copies, drafts, blankDrafts, checkedSeal }: Deps) {
  const { log, clock } = around;

  async function updateDocument({ wd, slug, doc }: WorkingCopy, data: Edit['data']): Promise<Merged> {
    const storePicture = (picture: SentPicture) => writeEditedImage(wd, picture, around);
    const merged = await mergeEdit(doc, data, { wd, storePicture, log, nowMs: clock.now() });
    await writeWorkingManifest(wd, { slug, doc: merged.doc }, around);
    return merged;
  }

  async function save({ slug: token, data, finalize, basedOn, binding }: Edit): Promise<SaveReply> {
    const opened = await copies.ensureWorkingCopy(token);
    if (!opened) return resolution.missingDocumentReply(token);
    if (!binding || !draftBindingHolds(binding, opened.pkg)) return UNBOUND;
    if (!Array.isArray(data.steps)) return failure(NO_STEPS);

    const merged = await step('merge', () => updateDocument(opened, data));
    const { doc } = merged;
    blankDrafts.noteEdited(doc);
    const finalized = finalize && canFoldFinalizeIntoSave(doc);
    const promoted = isMarked(doc) && !(await drafts.isListedCopy(opened.pkg, doc));
    const onSeal = { ...(finalized && { version_pending: false }), ...(promoted && { kept_copy: null }) };
    const outcome = await checkedSeal({ token, copy: { ...opened, doc }, binding, basedOn, onSeal, context: 'save' });
    if (!outcome.ok) return outcome;

    const wrote = { ok: true, step_count: data.steps.length, ...remarksOn(merged, outcome) } as const;
    if (!outcome.forked)
      return { ...wrote, id: doc.id, savedUpdatedAt: doc.updated_at, ...(finalized && { finalized }) };
    const { id, pkg, updatedAt } = outcome;
    return { ...wrote, id, slug: stemOfPackage(pkg), forked: true, forkNotice: FORK_NOTICE, savedUpdatedAt: updatedAt };
  }

  return function saveEditedDocument(edit: Edit): Promise<SaveReply> {
    return save(edit).catch((error: unknown) => {
      log(`[save] ${edit.slug}: failed: ${errorMessage(error)}`);
      if (errorCode(error) !== STILL_SYNCING) return failure(sentenceFor(error, 'save'));
      return sealRefusal({ action: 'refuse', reason: 'syncing', retryable: true });
    });
  };
}
