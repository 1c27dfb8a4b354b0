// The requests that take a version out of an SOP: to the Recycle Bin, or into an SOP of its own.

import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { checkNewSopTitle } from '../../../shared/sop-title.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Access } from '../access.ts';
import type { VersionEvents } from '../events.ts';
import { setDeletedAside } from '../late-sync/deleted-versions.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import type { PlanRunner } from '../plans/plan-runner.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { deleteTipVersion } from './delete-tip.ts';
import { deleteVersion } from './delete-version.ts';
import { extractVersionToNewLineage, splitVersion } from './split.ts';
import { NEVER_MERGED, TIP_LISTS } from './tip-lists.ts';

/**
 * The answer for both kinds of deletion; a split has words of its own.
 */
const VIEW_ONLY = 'This SOP is open in view-only mode.';
const ONLY_VERSION = 'This is the only version — there’s no earlier version to restore. Delete the whole SOP instead.';
/**
 * Given when the tip names a parent but no place in the archive can be worked out for it.
 */
const PARENT_MISSING =
  'The version before this one isn’t in the library, so it can’t take its place. Delete it from the history first, or delete the whole SOP.';

/** What closing the chain over a version may change in the tip. */
const STAMPED = [...TIP_LISTS, ...Object.keys(NEVER_MERGED), 'parent_version_id'];

/**
 * The requests share one order: check the ids, ask for admission, then work inside
 * access.onCurrent or access.onOpened, which supply the tip. What the renderer sent is treated as
 * unknown until it is checked.
 */
export function createRemovals(
  { documents, library, store }: VersionsSurroundings,
  { access, events, plans }: { access: Access; events: VersionEvents; plans: PlanRunner },
) {
  const { download } = access;
  // Asks for the store anew at each use and doesn't keep one from the time this was created.
  const workshop = () => ({ store: store(), plans });

  /** Also after a failure, for taking a stamp back is one more. */
  async function keepingWorkingCopy<Result>(
    token: string,
    tip: SeenPackage,
    work: () => Promise<Result>,
  ): Promise<Result> {
    // The stamp has to answer true or reject, so the real result of the work is carried out by
    // this separate promise.
    const result = Promise.withResolvers<Result>();
    // A refusal is also an ordinary result here: it resolves the promise, and the stamp still
    // answers true. That is how the working copy is looked after even when the deletion did not go
    // through.
    const stamp = () =>
      work()
        .then(result.resolve)
        .then(() => true);
    // STAMPED names the fields that may differ in the tip afterwards, so that a working copy can
    // take them over without losing what was typed.
    await documents.stampKeepingWorkingCopy({ token, pkg: tip.file, stamp, carryFields: STAMPED });
    return result.promise;
  }

  async function deletePriorVersionOp(request: unknown): Promise<ReplyOf<'version-delete'>> {
    const { token, versionId } = fieldsOf(request);
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    const refused = await access.admit([token], VIEW_ONLY);
    if (refused) return refused;
    return access.onCurrent(token, 'version-delete-prior', async (tip) => {
      const job = { tip, versionId, siblings: access.siblingsOf(tip.manifest), download };
      const deleted = await keepingWorkingCopy(token, tip, () => deleteVersion(workshop(), job));
      // Runs after a refusal as well; the reply is returned unchanged either way.
      await documents.dropVersionView(token, versionId);
      return deleted;
    });
  }

  async function deleteTip(token: string, tip: SeenPackage): Promise<ReplyOf<'version-delete-current'>> {
    // makeNewWorkingDir is handed over uncalled, so a refusal that comes before the copy to the
    // bin makes no folder.
    const deleted = await deleteTipVersion(workshop(), tip, documents.makeNewWorkingDir);
    if (!deleted.ok) return deleted;
    const { deletedId, newTipId, createdAt } = deleted;
    // The path stays the same while the id behind it changes from deletedId to newTipId. The index
    // is told before the copies of the deleted version are set aside.
    library.index.recordVersion(textOr(tip.manifest.lineage_id), deletedId, {
      id: newTipId,
      path: tip.file,
      created_at: createdAt,
    });
    // A copy that somebody has made of the deleted version must not take its place.
    await setDeletedAside(store(), textOr(tip.manifest.lineage_id), access.siblingsOf(tip.manifest)).catch(() => {});
    await access.release(token, deletedId, newTipId);
    // The new tip could have been open as an earlier version; now that it is the current one, that
    // view is dropped.
    await documents.dropVersionView(token, newTipId);
    return deleted;
  }

  async function deleteCurrentVersionOp(request: unknown): Promise<ReplyOf<'version-delete-current'>> {
    const { token } = fieldsOf(request);
    if (!isValidSlug(token)) return failure(INVALID_ID);
    const refused = await access.admit([token], VIEW_ONLY);
    if (refused) return refused;
    return access.onCurrent(token, 'version-delete', async (tip) => {
      // deleteTipVersion checks this too, but here the parent's id is needed first, to find and
      // download its file. Without the download a parent that is only in the cloud would end as
      // 'prior-unavailable'.
      if (!isValidDocId(tip.manifest.parent_version_id)) return failure(ONLY_VERSION);
      const parent = archivedFileOf(store(), tip.manifest, tip.manifest.parent_version_id);
      if (parent === null) return failure(PARENT_MISSING);
      const downloaded = await download(parent);
      return downloaded.ok ? deleteTip(token, tip) : downloaded;
    });
  }

  async function splitOut(
    token: string,
    tip: SeenPackage,
    versionId: string,
    title: string,
  ): Promise<ReplyOf<'lineage-split'>> {
    // The current version can't leave its own chain, so it is copied: a new SOP is made and the
    // old one stays as it was. No stamp is needed, since the tip's manifest isn't touched.
    if (versionId === tip.manifest.id) {
      const made = await extractVersionToNewLineage(store(), tip, { tip, title });
      return made.ok
        ? { ok: true, extractedId: made.id, extractedLineageId: made.id, extractedPath: made.file, fromTip: true }
        : made;
    }
    const split = await keepingWorkingCopy(token, tip, () =>
      splitVersion(workshop(), { tip, versionId, title, download }),
    );
    // Only after success: a refused split leaves the version where it was, and its view with it.
    if (split.ok) await documents.dropVersionView(token, versionId);
    return split;
  }

  async function splitVersionOp(request: unknown): Promise<ReplyOf<'lineage-split'>> {
    const { token, versionId, title } = fieldsOf(request);
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    // Holds either the refusal of admission or the outcome of the title check. The empty list
    // means that the title is checked only for itself at this point.
    const named = (await access.admit([token], 'A view-only SOP can’t be split.')) ?? checkNewSopTitle(title, []);
    if (!named.ok) return named;
    return access.onOpened(token, async (tip) => {
      // The titles in use are looked up only now, inside onOpened. The result serves as a check
      // alone; the title used is the one in `named`.
      const free = checkNewSopTitle(title, library.index.titles());
      if (!free.ok) return free;
      const split = await splitOut(token, tip, versionId, named.title);
      if (!split.ok) return split;
      // The index has to see the new file before the new SOP is recorded by its path.
      await library.index.refresh();
      await events.recordNewSop(split.extractedPath);
      return split;
    });
  }

  return { deletePriorVersionOp, deleteCurrentVersionOp, splitVersionOp };
}
