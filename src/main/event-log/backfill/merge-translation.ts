// The merges that a lineage's packages show.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, finiteOrNull, listOf, textOr } from '../../../shared/plain.ts';
import type { Edge } from '../../../shared/requests/versions.ts';
import { docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import { edgesOf } from '../../versions/lineage/nodes.ts';

/**
 * Works out which lineages were merged into the given one. The names come from the merge layers
 * and from the prior lineage of each version, including those in the version history. Every merge
 * found gets the same edges, drawn from all manifests that came from another lineage.
 */
const seqOf = ({ version_seq }: StoredManifest) => finiteOrNull(version_seq) ?? 0;

function edgesOfMerged(manifests: StoredManifest[]): Edge[] | null {
  const merged = manifests.filter(({ prior_lineage_id }) => isValidDocId(prior_lineage_id));
  // Equal sequence numbers are settled by id, so the order of the files does not matter.
  merged.sort((a, b) => seqOf(a) - seqOf(b) || (textOr(a.id) < textOr(b.id) ? -1 : 1));
  return edgesOf(merged, (manifest) => ({
    version_id: textOr(manifest.id),
    parent_version_id: docIdOrNull(manifest.parent_version_id),
    seq: seqOf(manifest),
  }));
}

export function mergeTranslation(lineageId: string, given: readonly StoredManifest[]) {
  const manifests = given.filter(({ lineage_id }) => lineage_id === lineageId);
  const layers = manifests.flatMap(({ merge_layers }) => listOf(merge_layers).map((layer) => fieldsOf(layer)));
  const versions = manifests.flatMap((manifest) => [manifest, ...listOf(manifest.version_history)]);
  const named = [
    ...layers.map((layer) => layer.consumed_lineage_id),
    ...versions.map((version) => fieldsOf(version).prior_lineage_id),
  ];
  // A lineage named by several manifests is listed once, and the keeper itself is never listed.
  const consumed = [...new Set(named)].filter(isValidDocId).filter((id) => id !== lineageId);
  const edges = edgesOfMerged(manifests);
  // Without edges the key is left out altogether.
  return consumed.sort().map((consumedLineageId) => ({ consumedLineageId, ...(edges?.length && { edges }) }));
}
