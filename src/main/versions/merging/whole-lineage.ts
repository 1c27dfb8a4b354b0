// A lineage with every one of its packages seen, as merging and unmerging need it: they rewrite them all.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { entriesOf } from '../changes/change-log.ts';
import { isSameState } from '../commit/version-fields.ts';
import { giveWay } from '../lineage/archive.ts';
import { historyEntryOf } from '../lineage/cached-history.ts';
import { inOwnOrder, type LineageNode, normalizeMergeLayers, type StoredLayer } from '../lineage/nodes.ts';
import { archivedFileOf, readLineageVersions, UNLISTED } from '../lineage/read-lineage.ts';
import { changedElsewhere, type Outcome, type Refusal, removeSeen, type Store, tipOf } from '../store.ts';

export interface WholeLineage {
  lineageId: string;
  tip: SeenPackage;
  nodes: LineageNode[];
  layers: StoredLayer[];
  packageOf(id: string): SeenPackage;
}

export async function readWholeLineage(
  store: Store,
  tip: SeenPackage,
  whileSyncing: Refusal,
): Promise<Outcome<WholeLineage>> {
  const { nodes, unlisted, skippedSyncing } = await readLineageVersions(store, tipOf(tip));
  if (unlisted) return UNLISTED;
  if (skippedSyncing > 0) return whileSyncing;
  const packages = new Map<unknown, SeenPackage>();
  for (const node of nodes) {
    const seen = node.isTip ? tip : await store.packages.seePackage(node.path);
    packages.set(seen.manifest.id, seen);
  }
  function packageOf(id: string): SeenPackage {
    const seen = packages.get(id);
    if (!seen) throw changedElsewhere();
    return seen;
  }
  const lineageId = textOr(tip.manifest.lineage_id);
  return { ok: true, lineageId, tip, nodes, layers: normalizeMergeLayers(tip.manifest, nodes, lineageId), packageOf };
}

/**
 * A commit that was cut off leaves a copy of the current version in its archive. When that holds an earlier state
 * it becomes a version of its own, and the slot is cleared. Answers the tip as it is afterwards.
 */
export async function clearOwnSlot(store: Store, tip: SeenPackage): Promise<SeenPackage> {
  const slot = archivedFileOf(store, { lineage_id: tip.manifest.lineage_id }, tip.manifest.id);
  if (slot === null) return tip;
  const held = await store.packages.seePackage(slot);
  if (!isSameState(held, tip)) return giveWay(store, held, tip);
  await removeSeen(store, held);
  return tip;
}

/** The change log that one part of a merged SOP had by itself; null when that cannot be told any more. */
export function deriveOriginalChangelog(
  { lineageId, nodes, layers, packageOf }: WholeLineage,
  partId: string,
  stored: unknown,
): unknown[] | null {
  if (Array.isArray(stored)) return stored;
  const newest = inOwnOrder(nodes.filter((node) => (node.prior_lineage_id ?? lineageId) === partId)).at(-1);
  if (!newest) return null;
  if (!newest.isTip) return listOf(packageOf(newest.id).manifest.changelog);
  const layer = partId === lineageId ? layers[0] : layers.find((one) => one.consumed_lineage_id === partId);
  return Array.isArray(layer?.pre_merge_changelog) ? layer.pre_merge_changelog : null;
}

/** The cached history for a tip whose earlier versions will have these manifests. Its own log knows the newer notes. */
export function historyOf(earlier: readonly StoredManifest[], tipLog: unknown) {
  return earlier.map((version) => {
    const logged = entriesOf(tipLog).filter((entry) => entry.version_id === version.id);
    return historyEntryOf(version, logged.length > 0 ? logged : version.changelog);
  });
}
