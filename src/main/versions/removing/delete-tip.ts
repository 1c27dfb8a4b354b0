// Deletes the current version: a copy of it goes to the Recycle Bin, and its parent takes its place in the visible file.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import type { TipDeleted } from '../../../shared/requests/versions.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { statSignature } from '../../storage/cloud/package-integrity.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { logWithNotes } from '../changes/change-log.ts';
import { tipFacts } from '../lineage/archive.ts';
import { archivedFileOf, type Lineage, readLineageVersions, UNLISTED } from '../lineage/read-lineage.ts';
import { rewriteOf } from '../plans/rewrite-plan.ts';
import {
  CHANGED,
  isChange,
  type Outcome,
  type Refusal,
  recycleVersion,
  refuse,
  type Store,
  tipOf,
  wordedOr,
} from '../store.ts';
import type { DeletionDeps } from './delete-version.ts';
import { listsWithout, withoutEntriesOf } from './tip-lists.ts';

const MAX_LABEL = 20;

/**
 * Returned when the tip's parent_version_id is not a valid id, so before any file is read or
 * copied.
 */
const ONLY_VERSION = refuse(
  'only-version',
  'This is the only version — there’s no earlier version to fall back to. Delete the whole SOP instead.',
);

/**
 * The name under which a person finds the version again. For guide.ostrel at version 1.3 it is
 * 'guide (version 1.3).ostrel'.
 */
function nameInTrash({ file, manifest }: SeenPackage): string {
  // Only ASCII letters, digits and dots survive, so a slash or a space in a version label cannot
  // reach the file name: '2.0 / draft' becomes '2.0draft'. The cut to MAX_LABEL comes last and so
  // counts only the characters that are kept.
  const label = textOr(manifest.version)
    .replace(/[^A-Za-z0-9.]/g, '')
    .slice(0, MAX_LABEL);
  // A label with nothing left after the filter, or none at all, gives 'deleted version' in place
  // of an empty pair of brackets.
  return `${stemOfPackage(file)} (${label ? `version ${label}` : 'deleted version'})${OSTREL_EXT}`;
}

/** A new version that could not be made has left a copy of this one in its archive, where it would outlive it. */
async function copiesInArchive(store: Store, { manifest: { id, lineage_id } }: SeenPackage): Promise<Source[]> {
  // Asks for the place in the archive that would belong to the tip's own id. No place or no
  // signature there means an empty list, which is the ordinary case. The signature goes into the
  // plan together with the file.
  const file = archivedFileOf(store, { lineage_id }, id);
  const signature = file && (await statSignature(file));
  return signature ? [{ file, signature }] : [];
}

/** `makeFolder` gives one in the working area, which the next start clears when this one is killed. */
async function recycleCopy(store: Store, tip: SeenPackage, makeFolder: () => Promise<string>): Promise<Refusal | null> {
  const { files, packages } = store;
  let folder: string | undefined;
  try {
    // Made inside the try, so that a folder that cannot be made also ends as a refusal and not as
    // a rejection.
    folder = await makeFolder();
    const copy = path.join(folder, nameInTrash(tip));
    // The copy gets its telling name here, in the working folder, and it is this file that goes to
    // the bin. The visible file stays where it is until the plan writes the parent over it.
    await packages.replacePackage(copy, tip, { expect: 'absent' });
    await noted('bin', () => recycleVersion(store, copy));
    return null;
  } catch (error) {
    const reason = wordedOr(error, '');
    // A change met on the way is reported as CHANGED; every other error becomes a 'bin' refusal.
    // The reason in brackets is left out when the error has no wording of its own.
    return isChange(error)
      ? CHANGED
      : refuse(
          'bin',
          `The current version could not be moved to the Recycle Bin${reason && ` (${reason})`}. Nothing was deleted.`,
        );
  } finally {
    // `folder` is still undefined when makeFolder itself failed. A failed removal is swallowed, so
    // it cannot replace the result that is already being returned.
    if (folder) await files.rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** The parent's own are those of the day on which the tip was made from it. */
function listsForParent(tip: StoredManifest, parent: StoredManifest, lineage: Lineage): StoredManifest {
  // Describes the tip as the version that leaves, in the form that an earlier version's deletion
  // also hands to listsWithout.
  const leaving = {
    versionId: textOr(tip.id),
    version: tip,
    newParent: textOr(parent.id),
    keepChangelog: false,
    lineage,
  };
  // The lists start from the tip, not from the parent, so notes and deletions made since the
  // parent was archived are kept. With the parent's own lists, a version deleted in the meantime
  // would be named again.
  const lists = listsWithout({ ...tip, changelog: logWithNotes(tip) }, leaving);
  // The parent is about to be the current version, and so it must not also stand in the history as
  // an earlier one.
  lists.version_history = withoutEntriesOf(lists.version_history, parent.id);
  return lists;
}

/**
 * Nothing in the library is changed until plans.begin: first come the checks on ids and parent,
 * then the reading of the lineage, then the copy to the bin. Each refusal before that last call
 * leaves the tip as the current version.
 */
async function deleteTip(
  { store, plans }: DeletionDeps,
  tip: SeenPackage,
  makeFolder: () => Promise<string>,
): Promise<Outcome<TipDeleted & { createdAt: string }>> {
  const { id: deletedId, parent_version_id: newTipId } = tip.manifest;
  if (!isValidDocId(deletedId)) return refuse('no-id', 'The current version has no stable id.');
  if (!isValidDocId(newTipId)) return ONLY_VERSION;
  const file = archivedFileOf(store, tip.manifest, newTipId);
  if (file === null) return refuse('prior-unsafe', 'The earlier version could not be located safely.');
  // A read that fails counts as a parent that isn't there yet, and gives the same refusal.
  const parent = await store.packages.seePackage(file).catch(() => null);
  if (!parent) return refuse('prior-unavailable', 'The earlier version isn’t available yet (still downloading?).');
  // This file's content will replace the visible one, so its place in the archive is not proof
  // enough: both its id and its lineage must match what the tip says.
  if (parent.manifest.id !== newTipId || parent.manifest.lineage_id !== tip.manifest.lineage_id) {
    return refuse('prior-unverified', 'The earlier version failed verification — the current version was NOT deleted.');
  }
  const lineage = await readLineageVersions(store, tipOf(tip));
  if (lineage.unlisted) return UNLISTED;

  // Other versions can name the tip as their parent too, and would point at nothing once it is
  // gone. The new tip is left out, for a parent that named the tip in return would otherwise
  // become its own parent.
  const children = lineage.nodes.filter((node) => node.parent_version_id === deletedId && node.id !== newTipId);
  note(
    'children',
    children.map(({ id }) => id),
  );
  // The copy must be in the bin before the plan starts, because the plan overwrites the visible
  // file. If the bin refuses, nothing has been rewritten.
  const unbinned = await recycleCopy(store, tip, makeFolder);
  if (unbinned) return unbinned;
  const rewrites = [];
  for (const child of children) {
    const seen = await store.packages.seePackage(child.path);
    rewrites.push(rewriteOf(seen, seen.file, { parent_version_id: newTipId }));
  }
  // The parent's content goes to the tip's path, so the SOP keeps its file name while its current
  // version changes.
  rewrites.push(rewriteOf(parent, tip.file, listsForParent(tip.manifest, parent.manifest, lineage), tip));
  const lineageIds = [textOr(tip.manifest.lineage_id)];
  const news = [{ event: 'tip-deleted' as const, payload: { deletedId, newTipId } }];
  const leftovers = await copiesInArchive(store, tip);
  const done = await plans.begin({ root: store.root, lineageIds, rewrites, leftovers, news });
  if (!done.ok) {
    // Only an interrupted plan is reworded as 'promote'; other failures pass through as the plan
    // gave them.
    return done.why === 'interrupted'
      ? { ...done, why: 'promote', error: `Could not restore the earlier version: ${done.error}` }
      : done;
  }
  // The version and the time come from the parent as it was read above. The caller needs the time
  // to record the new tip in the index.
  const { version, created_at } = parent.manifest;
  return { ok: true, deletedId, newTipId, newVersion: textOr(version), createdAt: textOr(created_at) };
}

export const deleteTipVersion: typeof deleteTip = (workshop, tip, makeFolder) =>
  traced(
    'deleteTipReplay',
    () => ({ ...tipFacts(tip), bin: true }),
    () => deleteTip(workshop, tip, makeFolder),
    endedAs('deleted', ({ deletedId, newTipId, newVersion }) => ({
      deleted: deletedId,
      newTip: newTipId,
      version: newVersion,
    })),
  );
