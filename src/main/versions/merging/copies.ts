// The visible copies of an SOP go with it when it is merged into another, and come back with it when the two are parted.
// By themselves they would pass for an SOP whose history is gone.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { isMarked, keptCopyMarker } from '../../packages/kept-copy.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { type Siblings, seeOthers } from '../lineage/read-lineage.ts';
import { type Rewrite, rewriteOf } from '../plans/rewrite-plan.ts';
import { fieldsNamed, MERGE_FIELDS, NEVER_MERGED, NO_MERGE_FIELDS } from '../removing/tip-lists.ts';
import type { Store } from '../store.ts';

/** Marked as copies, or the newest of them could pass for the merged SOP's current version. */
export async function copiesJoin(
  store: Store,
  tip: SeenPackage,
  siblings: Siblings,
  into: { lineageId: string; lists: StoredManifest },
): Promise<Rewrite[]> {
  return (await seeOthers(store, tip, siblings)).map((copy) => {
    const { id, updated_at, lineage_id } = copy.manifest;
    const marker = keptCopyMarker({ of: id, from: null, nowIso: textOr(updated_at) });
    return rewriteOf(copy, copy.file, {
      lineage_id: into.lineageId,
      prior_lineage_id: lineage_id,
      ...fieldsNamed(into.lists, MERGE_FIELDS),
      ...(!isMarked(copy.manifest) && { kept_copy: marker }),
    });
  });
}

export async function copiesLeave(
  store: Store,
  tip: SeenPackage,
  siblings: Siblings,
  lineageId: string,
): Promise<Rewrite[]> {
  const leaving = (await seeOthers(store, tip, siblings)).filter(
    ({ manifest }) => manifest.prior_lineage_id === lineageId,
  );
  return leaving.map((copy) =>
    rewriteOf(copy, copy.file, { lineage_id: lineageId, ...NEVER_MERGED, ...NO_MERGE_FIELDS }),
  );
}
