// One edit save: merge into the working copy, so that the edit outlives a crash, then seal.
// It runs under the locks that the document service takes.

import { hasBlurredText } from '../../../shared/blurred-runs.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { SaveFailure, SaveReply } from '../../../shared/save.ts';
import { FORK_NOTICE } from '../../../shared/save.ts';
import type { DocumentView, EditPayload } from '../../../shared/sop-view.ts';
import { mayForkVisible } from '../../gate/library-rights.ts';
import { type DraftBinding, draftBindingHolds } from '../../gate/write-marks.ts';
import { pathExists } from '../../kit/files.ts';
import { note, noted, traced } from '../../kit/plan-trace.ts';
import { step } from '../../kit/step-timing.ts';
import { docIdOrNull, isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import { hasInlineImage } from '../../packages/step-image.ts';
import { FOLDER_GONE } from '../../storage/storage-root.ts';
import { type SentPicture, writeEditedImage } from '../content/edited-picture.ts';
import { type MergedEdit, mergeEdit } from '../content/merge.ts';
import { getDocument } from '../content/view.ts';
import type { DraftStates } from '../draft-state.ts';
import { canFoldFinalizeIntoSave, hasLeftReview } from '../draft-state.ts';
import { liesInReview } from '../in-review.ts';
import type { BlankDrafts } from '../removing/blank-drafts.ts';
import type { Resolution } from '../resolution.ts';
import { sentenceFor } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { nextEditSessions, withEditSessions } from '../working/ancestry.ts';
import { type Baseline, readBaseline, sessionOf } from '../working/baseline.ts';
import { STILL_SYNCING, type WorkingCopies, type WorkingCopy } from '../working/working-copies.ts';
import { writeWorkingManifest } from '../working/working-manifest.ts';
import type { CheckedSeal } from './checked-seal.ts';
import { copyMarkFor } from './copy-mark.ts';
import type { SealedSop, SopWriter } from './sop-writer.ts';
import { sealRefusal } from './verdict.ts';

/**
 * The payload arrives unchecked. `save` tests that `steps` is an array and passes the rest on to
 * the merge as it came.
 */
export interface Edit {
  slug: string;
  data: Untested<EditPayload>;
  /**
   * A wish, not an order: `save` follows it for a package outside Review, and then only if
   * `canFoldFinalizeIntoSave` agrees.
   */
  finalize: boolean;
  /**
   * The state the edit was written on. When it is null, a held edit falls back to the `updatedAt`
   * of the baseline.
   */
  basedOn: string | null;
  /** What the write guard found when it let the save through. */
  binding: DraftBinding | null;
  /** The write guard sends it to Review; the SOP itself stays as it is. */
  toReview: boolean;
}

/** Puts the edit into Review, and answers its token there. */
type Place = (doc: StoredManifest, baseline: Baseline | null) => Promise<Reply<{ id: string }> | SaveFailure>;

interface Deps {
  resolution: Resolution;
  copies: WorkingCopies;
  drafts: DraftStates;
  blankDrafts: BlankDrafts;
  checkedSeal: CheckedSeal;
  writer: SopWriter;
}

const NO_STEPS = 'This save carried no steps, so it was refused to protect the SOP. Reopen it and try again.';
const HELD_NOTICE = 'Your edit is waiting in Review. The SOP changes once it’s approved.';
const APPROVED_NOTICE =
  'This was approved while you were writing. What you have written since waits for approval, as a copy.';
const OLD_TITLE = 'A process that uses this SOP still holds its old title.';
/**
 * One frozen object shared by each refusal of this kind, because `endOfSave` knows it by identity.
 * A fresh object with the same text would be traced as 'failed' instead of 'unbound'.
 */
const UNBOUND: SaveFailure = Object.freeze({
  ok: false,
  retryable: true,
  error: 'This SOP changed while it was being saved. Your edits are still on screen — reopen it to keep working.',
});

/** Counts the steps that now show nothing, not a spare copy that is gone. */
function missingPictures(doc: StoredManifest, { dropped }: Pick<SealedSop, 'dropped'>): number {
  const gone = new Set(dropped.map((one) => one.path));
  return stepsOf(doc).filter((one) => {
    // The first path that is set wins: edited, then frame, then annotated. If a step has the
    // edited path a.png and the frame path b.png, losing b.png does not count, but losing a.png
    // does.
    const shown = textOr(one.edited_path || one.frame_path || one.annotated_path);
    // A step that carries its image inline still has something to show, so its lost file is not
    // reported.
    return gone.has(shown) && !hasInlineImage(one);
  }).length;
}

/**
 * Gathers what the user must be told about an otherwise successful save. With 12 tags kept, 2
 * dropped and one picture lost it reads: "Kept 12 keywords; 2 could not be saved. 1 picture is
 * missing and could not be saved."
 */
function remarksOn(
  { doc, droppedTags }: MergedEdit,
  sealed: Pick<SealedSop, 'dropped'>,
  stillShown: string | null,
): { warning?: string; dropped_tags?: string[] } {
  const missing = missingPictures(doc, sealed);
  const warning = [
    droppedTags.length > 0 && `Kept ${listOf(doc.tags).length} keywords; ${droppedTags.length} could not be saved.`,
    missing > 0 && `${missing === 1 ? '1 picture is' : `${missing} pictures are`} missing and could not be saved.`,
    stillShown,
  ]
    .filter(Boolean)
    .join(' ');
  // Spreading an empty string or false adds no key, so a save without remarks has neither field in
  // its reply.
  return { ...(warning && { warning }), ...(droppedTags.length > 0 && { dropped_tags: droppedTags }) };
}

/**
 * Boils a reply down to the outcome that the trace keeps. A save placed in Review also counts as
 * 'forked', since its reply sets that flag.
 */
function endOfSave(reply: SaveReply) {
  if (!reply.ok) return { end: reply === UNBOUND ? 'unbound' : 'failed', why: reply.notSealed };
  return reply.forked ? { end: 'forked' } : { end: 'saved', finalized: reply.finalized === true };
}

export function createEditSaver(around: DocumentsSurroundings, deps: Deps) {
  const { resolution, copies, drafts, blankDrafts, checkedSeal, writer } = deps;
  const { review, root, log, files, clock, preferences } = around;

  // Shared by both routes: `updateDocument` writes the result to the working manifest, while
  // `saveIntoReview` keeps it in memory.
  function merge({ wd, doc }: WorkingCopy, data: Edit['data']): Promise<MergedEdit> {
    const storePicture = (picture: SentPicture) => writeEditedImage(wd, picture, around);
    return mergeEdit(doc, data, { wd, storePicture, log, nowMs: clock.now() });
  }

  // The manifest is written after the merge has finished, so a merge that throws leaves the former
  // manifest in place.
  async function updateDocument(copy: WorkingCopy, data: Edit['data']): Promise<MergedEdit> {
    const merged = await merge(copy, data);
    await writeWorkingManifest(copy.wd, { slug: copy.slug, doc: merged.doc }, around);
    return merged;
  }

  /**
   * Copies that can be made again go; the answer tells of those that must stay. Also after a seal that failed:
   * the next save finds the masks in the working copy and no longer takes them for new.
   */
  async function afterBlurs({ slug, toReview }: Edit, { doc, formerTitle, blurs }: MergedEdit): Promise<string | null> {
    if (!blurs) return null;
    const lineageId = docIdOrNull(doc.lineage_id);
    await around.onBlurred?.(lineageId);
    // Either this save is on its way to Review, or the document already names the SOP that it is
    // an edit of.
    const isHeldEdit = toReview || isValidDocId(doc.edit_of);
    const title = textOr(doc.title);
    const sop = { token: slug, lineageId, title, formerTitle, isHeldEdit };
    // The old title matters only if the title itself now holds blurred text, so the question is
    // skipped for blurs elsewhere.
    const isStale = hasBlurredText(title) && (await around.keepsOldTitle?.(sop));
    return [isStale && OLD_TITLE, await review().afterBlurs(sop)].filter(Boolean).join(' ') || null;
  }

  /** Sealed from memory: left in the working copy, the rescue would bring the edit into the library past Review. */
  async function saveIntoReview(copy: WorkingCopy, edit: Edit, notice: string, place: Place): Promise<SaveReply> {
    const merged = await merge(copy, edit.data);
    const placed = await place(merged.doc, await readBaseline(copy.wd, files));
    // Returns before `afterBlurs`, unlike `save`. No manifest was written here, so the next
    // attempt merges against the same working manifest again.
    if (!placed.ok) return placed;
    const { id } = placed;
    // The token in Review serves as both id and slug. Placing reports no dropped pictures, hence
    // the empty list, and `toReview` is forced because an edit beside an approved draft may come
    // without it.
    return {
      ok: true,
      id,
      slug: id,
      forked: true,
      heldForReview: true,
      forkNotice: notice,
      step_count: stepsOf(merged.doc).length,
      savedUpdatedAt: textOrNull(merged.doc.updated_at),
      ...remarksOn(merged, { dropped: [] }, await afterBlurs({ ...edit, toReview: true }, merged)),
    };
  }

  const holdEditedDocument = (copy: WorkingCopy, edit: Edit) =>
    saveIntoReview(copy, edit, HELD_NOTICE, (doc, baseline) => {
      const { openedChain, sessionOpened } = sessionOf(baseline);
      // What the editor says it was based on goes before the baseline's own time. The same value
      // opens the new session and dates `opened` below, so the two agree.
      const stoodOn = edit.basedOn ?? baseline?.updatedAt ?? null;
      // The session that was open before is handed to `nextEditSessions` with its chain, and
      // `stoodOn` takes its place as the current one.
      const session = {
        origin: 'open',
        sessionOpened: stoodOn,
        openedChain: nextEditSessions(openedChain, sessionOpened),
      } as const;
      return review().holdEdit({
        doc: withEditSessions(doc, session),
        opened: baseline && { id: baseline.docId, updated_at: stoodOn },
        seal: writer.sealerOf(copy.wd, 'hold-edit'),
      });
    });

  /** The draft was approved while its maker wrote on. */
  const saveBesideApproved = (copy: WorkingCopy, edit: Edit) =>
    saveIntoReview(copy, edit, APPROVED_NOTICE, async (doc, baseline) => {
      const formerFile = baseline?.pkgPath ?? '';
      if (!liesInReview(formerFile, root())) return UNBOUND;
      // Null means that nothing was placed, which is answered like a draft that has moved:
      // retryable, with the edits still on screen.
      const id = await review().returnBeside(formerFile, doc, writer.sealerOf(copy.wd, 'save'));
      return id === null ? UNBOUND : { ok: true, id };
    });

  // Builds the view that goes back with the reply. Image data is blanked in each step, and a held
  // draft gets its token as id, which must be spread last to replace the document's own.
  async function recordOf(copy: WorkingCopy, heldAs: string | null): Promise<DocumentView> {
    const view = await getDocument(copy, preferences(), files);
    const steps = view.steps.map((one) => ({ ...one, image_data: null }));
    return { ...view, steps, ...(heldAs !== null && { id: heldAs, held: true }) };
  }

  async function notFound(token: string): Promise<SaveFailure> {
    // Asked first, since without the root folder the document would wrongly be reported as missing
    // by itself.
    if (!(await pathExists(root(), files))) return { ok: false, retryable: true, error: FOLDER_GONE };
    const why = await drafts.whyLeftReview(token);
    return why === null ? resolution.missingDocumentReply(token) : failure(why);
  }

  // Checks come before changes: the copy must open, the binding must hold and the steps must be
  // there before anything is merged. Then an approved draft goes beside, an edit for Review is
  // held, and the rest is merged and sealed.
  async function save(edit: Edit): Promise<SaveReply> {
    const { slug: token, data, finalize, basedOn, binding } = edit;
    const opened = await copies.ensureWorkingCopy(token);
    note('open', opened ? 'ok' : 'missing');
    if (!opened) return notFound(token);
    const isApproved = binding !== null && hasLeftReview(binding);
    // The binding was taken before the copy was opened, so it is held against the package found
    // now. An approved draft is let through although it has moved, because it is saved beside.
    if (!binding || !(isApproved || draftBindingHolds(binding, opened.pkg))) return UNBOUND;
    if (!Array.isArray(data.steps)) return failure(NO_STEPS);
    // Must precede the next line: an edit that is both approved and bound for Review belongs
    // beside the approved one.
    if (isApproved) return saveBesideApproved(opened, edit);
    if (edit.toReview) return holdEditedDocument(opened, edit);

    const merged = await step('merge', () => noted('merge', () => updateDocument(opened, data)));
    const { doc } = merged;
    blankDrafts.noteEdited(doc);
    const isListed = !liesInReview(opened.pkg, root());
    const finalized = isListed && finalize && canFoldFinalizeIntoSave(doc);
    const copyMark = isListed && (await copyMarkFor(around, drafts, { token, pkg: opened.pkg, doc }));
    // These fields go to the seal and not into `doc`, so the working manifest written above lacks
    // them. That is why the record below adds them again.
    const onSeal = { ...(finalized && { version_pending: false }), ...copyMark };
    // `opened.doc` is still the document from before the merge, so it is replaced here.
    const outcome = await checkedSeal({ token, copy: { ...opened, doc }, binding, basedOn, onSeal, context: 'save' });
    const stillShown = await afterBlurs(edit, merged);
    if (!outcome.ok) return outcome;
    // Review compares a held draft with the library by the text that it has now.
    if (binding.held) around.scheduleFingerprint?.(opened.pkg);

    const wrote = { ok: true, step_count: data.steps.length, ...remarksOn(merged, outcome, stillShown) } as const;
    // Sealed in place. A document in Review is known by its token, a listed one by its own id.
    if (!outcome.forked)
      return {
        ...wrote,
        id: isListed ? doc.id : token,
        savedUpdatedAt: doc.updated_at,
        record: await recordOf({ ...opened, doc: { ...doc, ...onSeal } }, binding.held ? token : null),
        ...(finalized && { finalized }),
      };
    // Id, slug and time come from the new package, not from `doc`, which describes the working
    // copy that was edited.
    const { id, pkg, updatedAt } = outcome;
    return { ...wrote, id, slug: stemOfPackage(pkg), forked: true, forkNotice: FORK_NOTICE, savedUpdatedAt: updatedAt };
  }

  return function saveEditedDocument(edit: Edit): Promise<SaveReply> {
    // The trace gets the binding and two switches, not the content of the edit.
    const input = () => ({
      binding: edit.binding,
      finalize: edit.finalize,
      mayForkVisible: mayForkVisible(around.capabilities()),
    });
    // The catch sits outside the trace, so a thrown error still becomes a reply and the caller
    // gets no rejection.
    return traced('editSaveReplay', input, () => save(edit), endOfSave).catch((error: unknown) => {
      log(`[save] ${edit.slug}: failed: ${errorMessage(error)}`);
      // A copy that is still syncing gets a retryable refusal; other errors are turned into a
      // sentence for the user.
      if (errorCode(error) !== STILL_SYNCING) return failure(sentenceFor(error, 'save'));
      return sealRefusal({ action: 'refuse', reason: 'syncing', retryable: true });
    });
  };
}
