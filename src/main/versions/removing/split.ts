// Makes one version an SOP of its own. An earlier version then leaves its old lineage; the current one is only copied.

import path from 'node:path';
import { localDay } from '../../../shared/local-day.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import type { Split } from '../../../shared/requests/versions.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { deriveStem, isValidDocId, mintDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { hasSameContent, NOT_INHERITED } from '../commit/version-fields.ts';
import { freePlaceBeside } from '../lineage/free-place.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import { nowIso, type Outcome, refuse, removeSeen, type Store, sentenceOf, type Tip } from '../store.ts';
import { type Download, deleteVersion } from './delete-version.ts';
import { NO_MERGE_FIELDS } from './tip-lists.ts';

interface Extracted extends Source {
  id: string;
  stem: string;
}

interface Splitting extends Tip {
  versionId: string;
  title: string;
  download: Download;
}

/** What turns a version into the first of a lineage of its own. */
export function firstVersionFields(id: string, title: string, now: string): StoredManifest {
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
    changelog: [{ version: '1.0', date: localDay(now), change: 'Initial document creation.' }],
    version_history: [],
  };
}

async function extract(
  store: Store,
  version: SeenPackage,
  where: { beside: string; title: string },
): Promise<Outcome<Extracted>> {
  const title = where.title.trim() || textOr(version.manifest.title).trim() || 'Untitled';
  const place = await freePlaceBeside(store, where.beside, title);
  if (!place.ok) return place;
  const id = mintDocId();
  try {
    const fields = firstVersionFields(id, title, nowIso(store));
    const signature = await noted('stamp', () => store.packages.stampInto(place.file, version, fields, 'absent'), id);
    return { ok: true, id, file: place.file, signature, stem: stemOfPackage(place.file) };
  } catch (error) {
    return refuse('extract', sentenceOf(error));
  }
}

/** The new SOP is placed in the folder of the package `beside`. */
export const extractVersionToNewLineage: typeof extract = (store, version, where) =>
  traced(
    'extractReplay',
    () => ({}),
    () => extract(store, version, where),
    endedAs('extracted', ({ id }) => ({ id })),
  );

/** The new SOP of this very split, when that was cut off before the version had left its lineage. */
export async function alreadyExtracted(
  store: Store,
  { tipPath, tipManifest, versionId, title }: Omit<Splitting, 'download'>,
): Promise<Extracted | null> {
  const places = [
    path.join(path.dirname(tipPath), deriveStem(title) + OSTREL_EXT),
    archivedFileOf(store, tipManifest, versionId),
  ];
  const see = async (file: string | null) =>
    file !== null && (await detectPackageState(file)).materialized
      ? store.packages.seePackage(file).catch(() => null)
      : null;
  const [made, version] = await Promise.all(places.map(see));
  if (!made || !version) return null;
  const { id, lineage_id, created_at } = made.manifest;
  const isItsCopy =
    created_at === version.manifest.created_at &&
    hasSameContent(made, { ...version, manifest: { ...version.manifest, title } });
  return isItsCopy && isValidDocId(id) && id === lineage_id ? { ...made, id, stem: stemOfPackage(made.file) } : null;
}

async function split(store: Store, job: Splitting): Promise<Outcome<Split>> {
  const { tipPath, tipManifest, versionId, title } = job;
  if (!isValidDocId(versionId)) return refuse('bad-id', 'Invalid version id.');
  if (versionId === tipManifest.id)
    return refuse('current', 'The current version can’t be split out — revert or delete it instead.');
  const file = archivedFileOf(store, tipManifest, versionId);
  if (file === null) return refuse('unsafe', 'That version can’t be split out.');
  if (!(await detectPackageState(file)).materialized)
    return refuse('syncing', 'That version is still syncing — let it finish, then try again.');
  const version = await store.packages.seePackage(file).catch(() => null);
  if (!version) return refuse('no-manifest', 'Source version has no manifest.');

  const left = await alreadyExtracted(store, job);
  const made = left
    ? ({ ok: true, ...left } as const)
    : await extractVersionToNewLineage(store, version, { beside: tipPath, title });
  note('extract', made.ok ? made.id : 'error');
  if (!made.ok) return made;
  const deleted = await deleteVersion(store, { ...job, disposal: { copied: version } });
  note('delete', deleted.ok ? 'ok' : 'error', versionId);
  if (!deleted.ok) {
    if (!left) await noted('undo', () => removeSeen(store, made, { onlyWhile: version })).catch(() => {});
    return { ...deleted, why: 'delete' };
  }
  const { relinked, newParent, relinkedEdges: edges } = deleted;
  return {
    ok: true,
    extractedId: made.id,
    extractedLineageId: made.id,
    extractedPath: made.file,
    relinked,
    newParent,
    removedId: versionId,
    edges,
  };
}

export const splitVersion: typeof split = (store, job) =>
  traced(
    'splitReplay',
    () => ({ versionId: job.versionId, tipId: job.tipManifest.id }),
    () => split(store, job),
    endedAs('split', ({ extractedId, removedId }) => ({ extracted: extractedId, removed: removedId })),
  );
