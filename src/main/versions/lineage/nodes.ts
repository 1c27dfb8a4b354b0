// A lineage as a list of its versions, and the rules that need nothing but that list.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { finiteOrNull, isRecord, listOf, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import type { Edge } from '../../../shared/requests/versions.ts';
import { byTipPreference, resolveCurrent } from '../../library/current-version.ts';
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

/** The end of the lineage. Where that has diverged it may lie in the archive, and nothing is written there. */
export const newestVersion = <Node extends LineageNode>(nodes: readonly Node[]) =>
  resolveCurrent(nodes.filter((node) => !node.syncing)).tip;

/** The visible versions, and those that they were made from. */
function linesOfVisible<Node extends LineageNode>(nodes: readonly Node[]): Node[] {
  const found = new Set(nodes.filter((node) => !node.archived));
  for (const { parent_version_id } of found) {
    const parent = nodes.find(({ id }) => id === parent_version_id);
    if (parent) found.add(parent);
  }
  return [...found];
}

/** An archived version is the current one only when nothing is visible, even where it was made from the visible one. */
export function deriveTip<Node extends LineageNode>(given: readonly Node[]) {
  const nodes = given.filter((node) => !node.syncing);
  const lines = linesOfVisible(nodes);
  const current = resolveCurrent(nodes);
  return lines.length === 0 ? current : { ...current, tip: resolveCurrent(lines).tip };
}

/** The order within one lineage. Not by date, which the editor's date field changes. */
export function inOwnOrder<Node extends LineageNode>(nodes: readonly Node[]): Node[] {
  const childLast = (a: Node, b: Node) => Number(a.parent_version_id === b.id) - Number(b.parent_version_id === a.id);
  return nodes.toSorted(
    (a, b) =>
      a.version_seq - b.version_seq || Number(a.isTip) - Number(b.isTip) || childLast(a, b) || byTipPreference(b, a),
  );
}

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
