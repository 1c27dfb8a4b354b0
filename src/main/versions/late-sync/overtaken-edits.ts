// A history shows each version once, and its visible file before the archived one. Where the two hold different states,
// as when one person edited a version while another made the next one of it, the archived state would be hidden.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import type { Sibling } from '../../library/index-tables.ts';
import { asUuid } from '../../packages/ids.ts';
import { keptCopyMarker } from '../../packages/kept-copy.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { hasSameContent } from '../commit/version-fields.ts';
import { CROSSED_NOTE, giveWay } from '../lineage/archive.ts';
import { deriveTip } from '../lineage/nodes.ts';
import { archivedFileOf, isSameFile, readLineageVersions, seeVisible } from '../lineage/read-lineage.ts';
import { type Store, tipOf } from '../store.ts';
import { addsNothing } from './same-text.ts';

/** From the file alone, so that every computer writes the same. */
export async function fieldsOfCopy({ file, manifest }: SeenPackage): Promise<StoredManifest> {
  const kept_copy = keptCopyMarker({ of: manifest.id, from: null, nowIso: textOr(manifest.updated_at) });
  return { id: asUuid(await digestOf(file)), kept_copy, version_note: CROSSED_NOTE };
}

/** The archive's state of a version that is visible in another one. */
async function otherStateOf(store: Store, lineage_id: string, seen: SeenPackage): Promise<SeenPackage | null> {
  const slot = archivedFileOf(store, { lineage_id }, seen.manifest.id);
  const archived = slot === null ? null : await store.packages.seePackage(slot).catch(() => null);
  return archived && archived.manifest.id === seen.manifest.id && !hasSameContent(seen, archived) ? archived : null;
}

/** Answers how many versions got an id of their own. The caller holds the lineage's lock. */
export async function settleOvertakenEdits(
  store: Store,
  lineageId: string,
  siblings: readonly Sibling[],
): Promise<number> {
  const visible = await seeVisible(store, lineageId, siblings);
  const [first] = visible;
  const lineage = first && (await readLineageVersions(store, tipOf(first), siblings));
  const current = lineage && deriveTip(lineage.nodes).tip;
  if (!current) return 0;

  let count = 0;
  for (const seen of visible) {
    const archived = await otherStateOf(store, lineageId, seen);
    if (!archived) continue;
    // The current version keeps its id, as after a new version that was deleted again.
    if (isSameFile(seen.file, current.path)) await giveWay(store, archived, seen);
    else if (addsNothing(seen, archived)) continue;
    else await store.packages.stampInto(seen.file, seen, await fieldsOfCopy(seen), seen.signature);
    count++;
  }
  return count;
}
