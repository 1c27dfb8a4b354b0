// Makes one version an SOP of its own. An earlier version then leaves its old lineage; the current one is only copied.

import { localDay } from '../../../shared/local-day.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import type { Split } from '../../../shared/requests/versions.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { isValidDocId, mintDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { isUserNote, logWithNotes } from '../changes/change-log.ts';
import { NOT_INHERITED } from '../commit/version-fields.ts';
import { freePlaceBeside } from '../lineage/free-place.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import { nowIso, type Outcome, refuse, type Store, sentenceOf } from '../store.ts';
import { type DeletionDeps, deleteVersion, type VersionDeletion } from './delete-version.ts';
import { NO_MERGE_FIELDS } from './tip-lists.ts';

/**
 * What extract answers: the new SOP's id, which is its lineage id as well, and where its package
 * lies.
 */
interface Extracted {
  id: string;
  file: string;
  stem: string;
}

/**
 * The deletion's job and the title wanted for the new SOP. A blank title is allowed, as newSopOf
 * finds another.
 */
interface Splitting extends Pick<VersionDeletion, 'tip' | 'versionId' | 'download'> {
  title: string;
}

/** What turns a version into the first of a lineage of its own, with what somebody has noted on it. */
export function firstVersionFields(id: string, title: string, now: string, note?: string): StoredManifest {
  const made = 'Initial document creation.';
  // A person's note becomes the entry's text, with the generated sentence kept beside it: 'Fixed
  // step 3' gives change 'Fixed step 3', change_generated 'Initial document creation.' and
  // edited_by_user true. An empty note counts as none.
  const told = note ? { change: note, change_generated: made, edited_by_user: true } : { change: made };
  // The two spreads come first so that the fields below win. Keys that are undefined must stay in
  // the object, since they make the stamp remove what the version brought from its old lineage.
  return {
    ...NOT_INHERITED,
    ...NO_MERGE_FIELDS,
    id,
    title,
    lineage_id: id,
    parent_version_id: null,
    version_seq: 1,
    version_kind: undefined,
    updated_at: now,
    version: '1.0',
    changelog: [{ version: '1.0', date: localDay(now), ...told }],
    version_history: [],
    deleted_versions: undefined,
  };
}

/** Where the version will lie as an SOP of its own, in the folder of the current one, and as what. */
async function newSopOf(
  store: Store,
  version: SeenPackage,
  { tip, title: wanted }: { tip: SeenPackage; title: string },
): Promise<Outcome<{ file: string; id: string; fields: StoredManifest }>> {
  // The first title that is not blank wins: '  ' with a version titled 'Cleaning ' gives
  // 'Cleaning', and two blank ones give 'Untitled'.
  const title = wanted.trim() || textOr(version.manifest.title).trim() || 'Untitled';
  const place = await freePlaceBeside(store, tip.file, title);
  if (!place.ok) return place;
  const id = mintDocId();
  // The note is looked up in the current version's log, because an archived version's own lists
  // are out of date.
  const entry = logWithNotes(tip.manifest).find(({ version_id }) => version_id === version.manifest.id);
  const note = isUserNote(entry) ? textOr(entry?.change) : undefined;
  return { ...place, id, fields: firstVersionFields(id, title, nowIso(store), note) };
}

/**
 * Writes the copy and touches neither the tip nor the version's own file. The parameters are those
 * of newSopOf, so the two cannot drift apart.
 */
async function extract(...[store, version, where]: Parameters<typeof newSopOf>): Promise<Outcome<Extracted>> {
  const sop = await newSopOf(store, version, where);
  if (!sop.ok) return sop;
  const { id, file, fields } = sop;
  try {
    // 'absent' says that no file is expected at the target. The place was only found free earlier,
    // and another file may have arrived since.
    await noted('stamp', () => store.packages.stampInto(file, version, fields, 'absent'), id);
    return { ok: true, id, file, stem: stemOfPackage(file) };
  } catch (error) {
    return refuse('extract', sentenceOf(error));
  }
}

/** Leaves the version where it is. */
export const extractVersionToNewLineage: typeof extract = (store, version, where) =>
  traced(
    'extractReplay',
    () => ({}),
    () => extract(store, version, where),
    endedAs('extracted', ({ id }) => ({ id })),
  );

/**
 * Refusals come first, from the cheapest check to reading the package, and nothing is written
 * until deleteVersion. The caller holds the lineage's lock.
 */
async function split(workshop: DeletionDeps, job: Splitting): Promise<Outcome<Split>> {
  const { store } = workshop;
  const { tip, versionId, title } = job;
  if (!isValidDocId(versionId)) return refuse('bad-id', 'Invalid version id.');
  if (versionId === tip.manifest.id)
    return refuse('current', 'The current version can’t be split out — revert or delete it instead.');
  const archived = archivedFileOf(store, tip.manifest, versionId);
  if (archived === null) return refuse('unsafe', 'That version can’t be split out.');
  // Asked before the package is read, so that a file still syncing gets its own sentence and not
  // the one about a missing manifest.
  if (!(await detectPackageState(archived)).materialized)
    return refuse('syncing', 'That version is still syncing — let it finish, then try again.');
  const version = await store.packages.seePackage(archived).catch(() => null);
  if (!version) return refuse('no-manifest', 'Source version has no manifest.');

  // Settles only the place, id and fields. Unlike extract, no stamp follows here: deleteVersion
  // gets them as becomes, so that leaving the old lineage and becoming an SOP are one job.
  const sop = await newSopOf(store, version, { tip, title });
  note('place', sop.ok ? sop.id : 'error');
  if (!sop.ok) return sop;
  const { id, file } = sop;
  const deleted = await deleteVersion(workshop, {
    ...job,
    becomes: sop,
    // Builds the events from the deletion's result, as the relinked edges are not known earlier.
    // Without edges the payload has no such key.
    newsOf({ relinkedEdges: edges }) {
      const payload = {
        sourceLineageId: tip.manifest.lineage_id,
        versionId,
        extractedLineageId: id,
        ...(edges && { edges }),
      };
      // A split takes it out of this lineage alone, and an unmerge would find it again in the one that it came from.
      const isMerged = listOf(tip.manifest.merge_layers).length > 0;
      // An SOP with one merge layer or more gets both events, one without layers only
      // 'version-split'.
      return [
        { event: 'version-split', payload },
        ...(isMerged ? [{ event: 'prior-deleted' as const, payload: { deletedId: versionId } }] : []),
      ];
    },
  });
  note('delete', deleted.ok ? 'ok' : 'error', versionId);
  // Whatever the deletion's own code was, a split reports 'delete'; the sentence stays.
  if (!deleted.ok) return { ...deleted, why: 'delete' };
  const { relinked, newParent, relinkedEdges: edges } = deleted;
  return {
    ok: true,
    extractedId: id,
    extractedLineageId: id,
    extractedPath: file,
    relinked,
    newParent,
    removedId: versionId,
    edges,
  };
}

/**
 * The traced form that other modules call. The trace starts with the version's and the tip's ids
 * and ends with the ids of the new SOP and the removed version.
 */
export const splitVersion: typeof split = (workshop, job) =>
  traced(
    'splitReplay',
    () => ({ versionId: job.versionId, tipId: job.tip.manifest.id }),
    () => split(workshop, job),
    endedAs('split', ({ extractedId, removedId }) => ({ extracted: extractedId, removed: removedId })),
  );
