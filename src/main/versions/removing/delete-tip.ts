// Deletes the current version: a copy of it goes to the Recycle Bin, and its parent takes its place in the visible file.

import os from 'node:os';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { counted } from '../../../shared/counted.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import type { TipDeleted } from '../../../shared/requests/versions.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { isValidDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { logWithNotes } from '../changes/change-log.ts';
import { tipFacts } from '../lineage/archive.ts';
import { archivedFileOf, type Lineage, readLineageVersions, UNLISTED } from '../lineage/read-lineage.ts';
import {
  CHANGED,
  isChange,
  type Outcome,
  type Refusal,
  refuse,
  removeSeen,
  type Store,
  sentenceOf,
  tipOf,
  wordedOr,
} from '../store.ts';
import { recycleVersion, type Trash } from './delete-version.ts';
import { createRelinker } from './relink.ts';
import { listsWithout, withoutEntriesOf } from './tip-lists.ts';

const MAX_LABEL = 20;

const ONLY_VERSION = refuse(
  'only-version',
  'This is the only version — there’s no earlier version to fall back to. Delete the whole SOP instead.',
);

function nameInTrash({ file, manifest }: SeenPackage): string {
  const label = textOr(manifest.version)
    .replace(/[^A-Za-z0-9.]/g, '')
    .slice(0, MAX_LABEL);
  return `${stemOfPackage(file)} (${label ? `version ${label}` : 'deleted version'})${OSTREL_EXT}`;
}

async function recycleCopy(store: Store, tip: SeenPackage, trash: Trash): Promise<Refusal | null> {
  const { files, packages } = store;
  let folder: string | undefined;
  try {
    folder = await files.mkdtemp(path.join(os.tmpdir(), 'ostrel-deleted-version-'));
    const copy = path.join(folder, nameInTrash(tip));
    await packages.replacePackage(copy, tip, { expect: 'absent' });
    await noted('bin', () => recycleVersion(store, trash, copy));
    return null;
  } catch (error) {
    const reason = wordedOr(error, '');
    return isChange(error)
      ? CHANGED
      : refuse(
          'bin',
          `The current version could not be moved to the Recycle Bin${reason && ` (${reason})`}. Nothing was deleted.`,
        );
  } finally {
    if (folder) await files.rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Null when the parent knows all that the tip knows, as it does until a note is edited or a version deleted. */
function listsForParent(tip: StoredManifest, parent: StoredManifest, lineage: Lineage): StoredManifest | null {
  const leaving = { versionId: textOr(tip.id), newParent: textOr(parent.id), keepChangelog: false, lineage };
  const lists = listsWithout({ ...tip, changelog: logWithNotes(tip) }, leaving);
  lists.version_history = withoutEntriesOf(lists.version_history, parent.id);
  return Object.keys(lists).every((name) => isDeepStrictEqual(lists[name] ?? [], parent[name] ?? [])) ? null : lists;
}

/**
 * The parent gets its lists while still in the archive. So if the slot outlives a crash, it holds the bytes
 * of the visible file, and the next commit does not take it for another state of that version.
 */
async function promote(store: Store, tip: SeenPackage, parent: SeenPackage, lineage: Lineage): Promise<Refusal | null> {
  const { packages } = store;
  let source: Source = parent;
  let promoted: Source;
  try {
    const lists = listsForParent(tip.manifest, parent.manifest, lineage);
    const stamped =
      lists && (await noted('stamp', () => packages.stampInto(parent.file, parent, lists, parent.signature)));
    if (stamped) source = { file: parent.file, signature: stamped };
    const signature = await noted('replace', () =>
      packages.replacePackage(tip.file, source, { expect: tip.signature }),
    );
    promoted = { file: tip.file, signature };
  } catch (error) {
    return isChange(error) ? CHANGED : refuse('promote', `Could not restore the earlier version: ${sentenceOf(error)}`);
  }
  // When a colleague's file has already replaced the promoted one, the slot is all there is of the parent.
  await noted('unlink-prior', () => removeSeen(store, source, { onlyWhile: promoted })).catch(() => {});
  return null;
}

function withStuck(failed: Refusal, relinkStuck: string[]): Refusal & { relinkStuck?: string[] } {
  if (relinkStuck.length === 0) return failed;
  const howMany = relinkStuck.length === 1 ? 'One version' : counted(relinkStuck.length, 'version');
  const error = `${failed.error} ${howMany} could not be pointed back at the current version; deleting the current version again will finish the change.`;
  return { ...failed, error, relinkStuck };
}

async function deleteTip(
  store: Store,
  tip: SeenPackage,
  trash: Trash,
): Promise<Outcome<TipDeleted & { createdAt: string }, { relinkStuck?: string[] }>> {
  const { id: deletedId, parent_version_id: newTipId } = tip.manifest;
  if (!isValidDocId(deletedId)) return refuse('no-id', 'The current version has no stable id.');
  if (!isValidDocId(newTipId)) return ONLY_VERSION;
  const file = archivedFileOf(store, tip.manifest, newTipId);
  if (file === null) return refuse('prior-unsafe', 'The earlier version could not be located safely.');
  const parent = await store.packages.seePackage(file).catch(() => null);
  if (!parent) return refuse('prior-unavailable', 'The earlier version isn’t available yet (still downloading?).');
  if (parent.manifest.id !== newTipId || parent.manifest.lineage_id !== tip.manifest.lineage_id) {
    return refuse('prior-unverified', 'The earlier version failed verification — the current version was NOT deleted.');
  }
  const lineage = await readLineageVersions(store, tipOf(tip));
  if (lineage.unlisted) return UNLISTED;

  const relinker = createRelinker(store);
  const children = lineage.nodes.filter((node) => node.parent_version_id === deletedId && node.id !== newTipId);
  note(
    'children',
    children.map(({ id }) => id),
  );
  const unlinked = await relinker.relink(children, newTipId);
  const failed = unlinked
    ? { ...unlinked, error: `${unlinked.error} Nothing was deleted.` }
    : ((await recycleCopy(store, tip, trash)) ?? (await promote(store, tip, parent, lineage)));
  if (failed) return withStuck(failed, await relinker.undo());
  const { version, created_at } = parent.manifest;
  return { ok: true, deletedId, newTipId, newVersion: textOr(version), createdAt: textOr(created_at) };
}

export const deleteTipVersion: typeof deleteTip = (store, tip, trash) =>
  traced(
    'deleteTipReplay',
    () => ({ ...tipFacts(tip), bin: true }),
    () => deleteTip(store, tip, trash),
    endedAs('deleted', ({ deletedId, newTipId, newVersion }) => ({
      deleted: deletedId,
      newTip: newTipId,
      version: newVersion,
    })),
  );
