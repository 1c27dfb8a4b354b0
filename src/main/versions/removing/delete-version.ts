// Takes an earlier version out of its lineage. The chain is closed over it first and its file goes last,
// so a stop anywhere leaves every version there, and the same command finishes it.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOrNull } from '../../../shared/plain.ts';
import type { Reply } from '../../../shared/reply.ts';
import type { PriorDeleted } from '../../../shared/requests/versions.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { endedAs, note, noted, tidying, traced } from '../../kit/plan-trace.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { Source } from '../../packages/package-writer.ts';
import { entriesOf } from '../changes/change-log.ts';
import { deriveTip, edgesOf, type LineageNode, placeholderNode } from '../lineage/nodes.ts';
import { archivedFileOf, type Lineage, readLineageVersions, type Siblings, UNLISTED } from '../lineage/read-lineage.ts';
import {
  type Outcome,
  type Refusal,
  refuse,
  removeSeen,
  type Store,
  sentenceOf,
  stampVersion,
  type Tip,
  wordedOr,
} from '../store.ts';
import { createRelinker, notRelinked } from './relink.ts';
import { fieldsNamed, listsWithout } from './tip-lists.ts';

export type Trash = (file: string) => Promise<void>;
export type Download = (file: string) => Promise<Reply>;

export interface VersionDeletion extends Tip {
  versionId: string;
  siblings?: Siblings;
  keepChangelog?: boolean;
  download: Download;
  /** The Trash, or the very file whose content has been copied elsewhere, which is then removed outright. */
  disposal: { trash: Trash } | { copied: Source };
}

const IS_CURRENT = refuse('current', 'The current version can’t be deleted this way.');
const NOT_RECYCLED = 'The version could not be moved to the Recycle Bin. Nothing was deleted.';

export function recycleVersion({ clock }: Store, trash: Trash, file: string): Promise<void> {
  return retryBusy(() => trash(file), {
    what: 'moving the version to the Recycle Bin',
    target: path.dirname(file),
    clock,
  });
}

/** Only the cached history knows whose child a version in the cloud is. */
async function downloadWithChildren(
  store: Store,
  { tipManifest, versionId, download }: VersionDeletion,
): Promise<Refusal | null> {
  const children = entriesOf(tipManifest.version_history).filter((entry) => entry.parent_version_id === versionId);
  for (const id of [versionId, ...children.map((entry) => entry.version_id)]) {
    const file = archivedFileOf(store, tipManifest, id);
    const reply = file === null ? null : await download(file);
    if (reply && !reply.ok) return { ...reply, why: 'unavailable' };
  }
  return null;
}

/** One stamp closes the tip over the version and trims its lists. Answers how to take that back. */
async function closeTipOver(store: Store, job: VersionDeletion, target: LineageNode, lineage: Lineage) {
  const { tipPath, versionId, keepChangelog = false } = job;
  const newParent = target.parent_version_id;
  const tipId = lineage.tipId ?? '';
  let before: StoredManifest = {};
  await stampVersion(store, tipPath, tipId, (tip) => {
    const fields = {
      ...listsWithout(tip, { versionId, newParent, keepChangelog, lineage }),
      ...(tip.parent_version_id === versionId && { parent_version_id: newParent }),
    };
    before = fieldsNamed(tip, Object.keys(fields));
    return fields;
  });
  return () => stampVersion(store, tipPath, tipId, () => before);
}

async function dispose(store: Store, { disposal }: VersionDeletion, file: string): Promise<Refusal | null> {
  if (file === '') return null;
  try {
    if ('trash' in disposal) await noted('bin', () => recycleVersion(store, disposal.trash, file));
    else await noted('unlink', () => removeSeen(store, disposal.copied));
    return null;
  } catch (error) {
    return refuse('remove', 'trash' in disposal ? wordedOr(error, NOT_RECYCLED) : sentenceOf(error));
  }
}

async function unlinkAndRemove(
  store: Store,
  job: VersionDeletion,
  target: LineageNode,
  lineage: Lineage,
): Promise<Refusal | null> {
  const relinker = createRelinker(store);
  const children = lineage.nodes.filter(
    (node) => node.parent_version_id === target.id && node !== target && !node.isTip,
  );
  note(
    'children',
    children.map(({ id }) => id),
  );
  let failed = await relinker.relink(children, target.parent_version_id);
  try {
    if (!failed) {
      const reopenTip = await noted('tip-history', () => closeTipOver(store, job, target, lineage));
      failed = await dispose(store, job, target.path);
      if (failed) await tidying('undo', reopenTip, lineage.tipId).catch(() => {});
    }
  } catch (error) {
    failed = notRelinked(lineage.tipId ?? '', error);
  }
  if (failed) await relinker.undo();
  return failed;
}

/** A version that the tip names and whose file is in no archive, as after a deletion that met an edit. */
function missingVersion({ version_history }: StoredManifest, versionId: string): LineageNode | undefined {
  const entry = entriesOf(version_history).find((one) => one.version_id === versionId);
  return entry && { ...placeholderNode(versionId), parent_version_id: textOrNull(entry.parent_version_id) };
}

async function deletePrior(store: Store, job: VersionDeletion): Promise<Outcome<PriorDeleted>> {
  const { versionId, tipManifest, siblings } = job;
  if (!isValidDocId(versionId)) return refuse('invalid-id', 'Invalid version id.');
  if (versionId === tipManifest.id) return IS_CURRENT;
  const unavailable = await downloadWithChildren(store, job);
  if (unavailable) return unavailable;

  const lineage = await readLineageVersions(store, job, siblings);
  if (lineage.unlisted) return UNLISTED;
  const target = lineage.nodes.find(({ id }) => id === versionId) ?? missingVersion(tipManifest, versionId);
  if (!target) return refuse('gone', 'That version no longer exists.');
  if (target === deriveTip(lineage.nodes).tip) return IS_CURRENT;
  if (!target.archived || (target.syncing && target.path !== ''))
    return refuse('unsafe', 'That version could not be located safely.');

  const failed = await unlinkAndRemove(store, job, target, lineage);
  if (failed) return failed;
  const newParent = target.parent_version_id;
  const children = lineage.nodes.filter((node) => node.parent_version_id === versionId && node !== target);
  const relinkedEdges = edgesOf(children, ({ id, version_seq }) => ({
    version_id: id,
    parent_version_id: newParent,
    seq: version_seq,
  }));
  return { ok: true, deletedId: versionId, relinked: children.map(({ id }) => id), newParent, relinkedEdges };
}

export const deleteVersion: typeof deletePrior = (store, job) =>
  traced(
    'deletePriorReplay',
    () => ({ versionId: job.versionId, tipId: job.tipManifest.id, bin: 'trash' in job.disposal }),
    () => deletePrior(store, job),
    endedAs('deleted', ({ deletedId, relinked }) => ({ deleted: deletedId, relinked })),
  );
