// A lineage as a list of its versions, and the rules that need nothing but that list.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { finiteOrNull, isRecord, listOf, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import type { Edge } from '../../../shared/requests/versions.ts';
import { resolveCurrent } from '../../library/current-version.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { isMarked } from '../../packages/kept-copy.ts';

export interface LineageNode {
  id: string;
  parent_version_id: string | null;
  created_at: string;
  /** 0 while it is in the cloud. */
  version_seq: number;
  version: string;
  title: string;
  author?: string;
  version_kind?: string;
  /** These two are absent on a version that no merge has touched. */
  prior_lineage_id?: string | null;
  pre_merge_parent_version_id?: string | null;
  kept_copy?: boolean;
  /** Why the version is there, when no person made it. The change log does not know it. */
  change?: string;
  path: string;
  isTip: boolean;
  archived: boolean;
  /** Its file is a placeholder, so nothing but its id is known. */
  syncing?: true;
}

/** A merge as the tip remembers it. What else it holds is kept as it is. */
export type StoredLayer = PlainRecord & { consumed_lineage_id: string };

export function nodeOf(manifest: StoredManifest, place: Pick<LineageNode, 'path' | 'isTip' | 'archived'>): LineageNode {
  const { version_kind, prior_lineage_id: prior, pre_merge_parent_version_id: earlierParent } = manifest;
  const note = textOrNull(manifest.version_note);
  return {
    id: textOr(manifest.id),
    parent_version_id: textOrNull(manifest.parent_version_id),
    created_at: textOr(manifest.created_at),
    version_seq: finiteOrNull(manifest.version_seq) || 1,
    version: textOr(manifest.version),
    title: textOr(manifest.title),
    author: textOr(manifest.author),
    ...(typeof version_kind === 'string' && { version_kind }),
    ...(prior !== undefined && { prior_lineage_id: textOrNull(prior) }),
    ...(earlierParent !== undefined && { pre_merge_parent_version_id: textOrNull(earlierParent) }),
    kept_copy: isMarked(manifest),
    ...(note !== null && { change: note }),
    ...place,
  };
}

export function placeholderNode(id: string, path = '', created_at = ''): LineageNode {
  const unknown = { parent_version_id: null, version_seq: 0, version: '', title: '' };
  return { id, ...unknown, created_at, path, isTip: false, archived: true, syncing: true };
}

export const deriveTip = <Node extends LineageNode>(nodes: readonly Node[]) =>
  resolveCurrent(nodes.filter((node) => !node.syncing));

/** Null as soon as one link is not sound. */
export function edgesOf<Node>(nodes: readonly Node[], pick: (node: Node) => Edge): Edge[] | null {
  const isSound = ({ version_id, parent_version_id: parent, seq }: Edge) =>
    isValidDocId(version_id) && (parent === null || isValidDocId(parent)) && Number.isInteger(seq) && seq >= 1;
  const edges = nodes.map(pick);
  return edges.every(isSound) ? edges : null;
}

const isLayer = (layer: unknown): layer is StoredLayer => isRecord(layer) && isValidDocId(layer.consumed_lineage_id);

/** Oldest first. A merge from before there were layers shows only in its versions, and counts as one layer. */
export function normalizeMergeLayers(
  tipManifest: StoredManifest,
  nodes: readonly LineageNode[],
  lineageId: unknown,
): StoredLayer[] {
  const { merge_layers, pre_merge_changelog } = tipManifest;
  if (listOf(merge_layers).length > 0) return listOf(merge_layers).filter(isLayer);
  const consumed = nodes.map((node) => node.prior_lineage_id).find((id) => isValidDocId(id) && id !== lineageId);
  const log = Array.isArray(pre_merge_changelog) && { pre_merge_changelog };
  return consumed ? [{ seq: 1, consumed_lineage_id: consumed, consumed_title: '', ...log }] : [];
}
