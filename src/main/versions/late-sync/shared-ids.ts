// An SOP that was merged away can be back: a colleague was editing it, or somebody has put back a backup. Then two SOPs
// have a version under one id, and no request could tell them apart. The one that is back goes on under an id of its own.

import { digestOf } from '../../kit/file-digest.ts';
import type { Duplicate } from '../../library/index-tables.ts';
import { asUuid } from '../../packages/ids.ts';
import { underFreshId } from '../changes/change-log.ts';
import { type Siblings, seeVisible } from '../lineage/read-lineage.ts';
import { manifestOrNull, type Store } from '../store.ts';

/** Answers whether there was any. The caller holds the lineage's lock. */
export async function giveOwnIds(
  store: Store,
  lineageId: string,
  siblings: Siblings,
  duplicates: readonly Duplicate[],
): Promise<boolean> {
  let given = false;
  for (const back of await seeVisible(store, lineageId, siblings)) {
    const holders = duplicates.find(({ id }) => id === back.manifest.id)?.paths ?? [];
    const manifests = await Promise.all(holders.map((file) => manifestOrNull(store, file)));
    const isMerged = manifests.some(
      (one) => one?.id === back.manifest.id && one?.lineage_id !== lineageId && one?.prior_lineage_id === lineageId,
    );
    if (!isMerged) continue;
    // From the bytes, so that every computer writes the same.
    const fields = underFreshId(back.manifest, asUuid(await digestOf(back.file)));
    await store.packages.stampInto(back.file, back, fields, back.signature);
    given = true;
  }
  return given;
}
