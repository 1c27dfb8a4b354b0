// The current version has no file in the archive. When one lies there all the same, as after an edit that met a new
// version, no history would show what it says.

import { hasSameContent } from '../commit/version-fields.ts';
import { giveWay } from '../lineage/archive.ts';
import { deriveTip } from '../lineage/nodes.ts';
import { archivedFileOf, readLineageVersions, type Siblings, seeVisible } from '../lineage/read-lineage.ts';
import { type Store, tipOf } from '../store.ts';

/** Answers whether there was one, which is the version before it now. The caller holds the lineage's lock. */
export async function showHiddenState(store: Store, lineageId: string, siblings: Siblings): Promise<boolean> {
  const visible = await seeVisible(store, lineageId, siblings);
  const lineage = visible[0] && (await readLineageVersions(store, tipOf(visible[0]), siblings));
  const path = lineage && deriveTip(lineage.nodes).tip?.path;
  const current = visible.find(({ file }) => file === path);
  const slot = current && archivedFileOf(store, { lineage_id: lineageId }, current.manifest.id);
  const archived = slot ? await store.packages.seePackage(slot).catch(() => null) : null;
  if (!current || !archived || archived.manifest.id !== current.manifest.id) return false;
  if (hasSameContent(current, archived)) return false;
  await giveWay(store, archived, current);
  return true;
}
