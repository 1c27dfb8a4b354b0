// Somebody deletes the current version of an SOP, and a colleague moves the SOP before hearing of it. Then both files are
// there. The SOP's own file knows which version was deleted: that one stays, but only as a copy.

import { textOr } from '../../../shared/plain.ts';
import { wasDeleted } from '../../documents/working/ancestry.ts';
import { isMarked, keptCopyMarker } from '../../packages/kept-copy.ts';
import { type Siblings, seeVisible } from '../lineage/read-lineage.ts';
import type { Store } from '../store.ts';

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
