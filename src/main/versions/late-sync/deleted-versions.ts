// Somebody deletes the current version of an SOP, and a colleague moves the SOP before hearing of it. Then both files are
// there. The SOP's own file knows which version was deleted: that one stays, but only as a copy. An earlier one comes back
// when a colleague deletes its neighbour at the same time, and goes again.

import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { wasDeleted } from '../../documents/working/ancestry.ts';
import { deletedUnseen } from '../../library/listing/package-facts.ts';
import { isMarked, keptCopyMarker } from '../../packages/kept-copy.ts';
import { entriesOf } from '../changes/change-log.ts';
import { archivedFileOf, type Siblings, seeVisible } from '../lineage/read-lineage.ts';
import { type DeletionDeps, deleteVersion } from '../removing/delete-version.ts';
import { manifestOrNull, type Store } from '../store.ts';

/** Answers whether there was any. The caller holds the lineage's lock. */
export async function setDeletedAside(store: Store, lineageId: string, siblings: Siblings): Promise<boolean> {
  const visible = await seeVisible(store, lineageId, siblings);
  const back = visible.filter(({ manifest }) => visible.some((other) => wasDeleted(manifest, other.manifest)));
  const unmarked = back.length < visible.length ? back.filter(({ manifest }) => !isMarked(manifest)) : [];
  for (const seen of unmarked) {
    const { id, updated_at } = seen.manifest;
    // From the file alone, so that every computer writes the same.
    const kept_copy = keptCopyMarker({ of: id, from: null, nowIso: textOr(updated_at) });
    await store.packages.stampInto(seen.file, seen, { kept_copy }, seen.signature);
  }
  return unmarked.length > 0;
}

/**
 * A sync client keeps both files when two people have stamped one version, and each names what its writer has deleted.
 * And a version that was deleted before its file had come may come all the same. Answers whether the SOP, which lies in
 * `current`, still had any of it. The caller holds the lineage's lock.
 */
export async function deleteAgain(workshop: DeletionDeps, current: string, siblings: Siblings): Promise<boolean> {
  const { store } = workshop;
  const download = async () => ({ ok: true as const });
  let tip = await store.packages.seePackage(current);
  const { id, lineage_id } = tip.manifest;
  const twins = (await seeVisible(store, lineage_id, siblings)).filter(({ manifest }) => manifest.id === id);
  let isAny = false;
  for (const { manifest } of twins) {
    const unseen = deletedUnseen(manifest);
    const deleted = listOf(manifest.deleted_versions).map((one) => textOr(fieldsOf(one).version_id));
    // Of what it has deleted itself, a single file still has only what somebody took out of the Trash.
    for (const versionId of twins.length > 1 ? deleted : unseen) {
      const file = archivedFileOf(store, tip.manifest, versionId);
      const back = file && (await manifestOrNull(store, file));
      const isListed = entriesOf(tip.manifest.version_history).some((entry) => entry.version_id === versionId);
      if (back ? !(unseen.includes(versionId) || wasDeleted(back, manifest)) : !isListed) continue;
      isAny = (await deleteVersion(workshop, { tip, versionId, siblings, download })).ok || isAny;
      tip = await store.packages.seePackage(current);
    }
  }
  return isAny;
}
