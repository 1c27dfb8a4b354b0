// One person edited an SOP while another made a new version of it. Then two files are visible: the new version, and the
// edit, which still bears the id of the version that lies in the archive and so hides it. It becomes a copy of its own.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import type { Sibling } from '../../library/index-tables.ts';
import { asUuid } from '../../packages/ids.ts';
import { keptCopyMarker } from '../../packages/kept-copy.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { hasSameContent } from '../commit/version-fields.ts';
import { CROSSED_NOTE } from '../lineage/archive.ts';
import { deriveTip } from '../lineage/nodes.ts';
import { archivedFileOf, isSameFile, readLineageVersions, readSibling } from '../lineage/read-lineage.ts';
import { type Store, tipOf } from '../store.ts';

/** From the file alone, so that every computer writes the same. */
export async function fieldsOfCopy({ file, manifest }: SeenPackage): Promise<StoredManifest> {
  const kept_copy = keptCopyMarker({ of: manifest.id, from: null, nowIso: textOr(manifest.updated_at) });
  return { id: asUuid(await digestOf(file)), kept_copy, version_note: CROSSED_NOTE };
}

/** Answers how many files became copies. The caller holds the lineage's lock. */
export async function settleOvertakenEdits(
  store: Store,
  lineageId: string,
  siblings: readonly Sibling[],
): Promise<number> {
  const { packages } = store;
  const visible: SeenPackage[] = [];
  for (const sibling of siblings) {
    const node = await readSibling(store, sibling.path, lineageId);
    if (node) visible.push(await packages.seePackage(node.path));
  }
  const [first] = visible;
  if (!first || visible.length === 1) return 0;
  const { tip: current } = deriveTip((await readLineageVersions(store, tipOf(first), siblings)).nodes);

  let count = 0;
  for (const seen of visible) {
    const slot = archivedFileOf(store, { lineage_id: lineageId }, seen.manifest.id);
    if (!current || isSameFile(seen.file, current.path) || slot === null) continue;
    const archived = await packages.seePackage(slot).catch(() => null);
    if (!archived || archived.manifest.id !== seen.manifest.id || hasSameContent(seen, archived)) continue;
    await packages.stampInto(seen.file, seen, await fieldsOfCopy(seen), seen.signature);
    count++;
  }
  return count;
}
