// Sorts the versions of a merged SOP into the lineage that is taken out and the one that stays.

import { isValidDocId } from '../../packages/ids.ts';
import { inOwnOrder, type LineageNode, type StoredLayer } from '../lineage/nodes.ts';
import { type Outcome, type Refusal, refuse } from '../store.ts';

export interface UnmergeGroup {
  lineageId: string;
  tipId: string;
  /** Oldest first, each with its new parent and number. */
  nodes: LineageNode[];
}

/**
 * poppedLayer is the very object from the given layers, so callers can leave it out of the rest by
 * identity.
 */
export interface UnmergePlan {
  poppedGroup: UnmergeGroup;
  keeperGroup: UnmergeGroup;
  poppedLayer: StoredLayer;
  noLayersRemain: boolean;
  targetLineageId: string;
}

type Reasoned = { reason: string };

const cannot = (reason: string, error: string): Refusal & Reasoned => ({ ...refuse('plan', error), reason });

/**
 * The second argument holds only older members of the same group, oldest first, so a parent comes
 * before its child and never from the other group.
 */
type ParentRule = (node: LineageNode, earlier: LineageNode[]) => string | null;

const theOneBefore: ParentRule = (_node, earlier) => earlier.at(-1)?.id ?? null;

/** A parent that has been deleted since gives way to the version before. */
const asBeforeTheMerge: ParentRule = (node, earlier) =>
  earlier.find(({ id }) => id === node.pre_merge_parent_version_id)?.id ?? theOneBefore(node, earlier);

function groupOf(lineageId: string, members: LineageNode[], parentOf: ParentRule): UnmergeGroup {
  // Numbers start again at 1 without gaps: members that stood at 2, 5 and 6 in the merged lineage
  // become 1, 2 and 3.
  const nodes = inOwnOrder(members).map((node, at, all) => ({
    ...node,
    parent_version_id: parentOf(node, all.slice(0, at)),
    version_seq: at + 1,
  }));
  return { lineageId, tipId: nodes.at(-1)?.id ?? '', nodes };
}

/** Without a target, the newest layer is taken out. */
export function planUnmergeLayer(
  nodes: readonly LineageNode[],
  layers: readonly StoredLayer[],
  lineageId: string,
  target?: string | null,
): Outcome<UnmergePlan, Reasoned> {
  if (nodes.length === 0) return cannot('empty', 'No versions found.');
  if (layers.length === 0) return cannot('not-merged', 'This SOP isn’t a merged lineage — there’s nothing to unmerge.');
  // A single version without a valid prior lineage is enough to refuse, since it belongs to
  // neither side.
  if (!nodes.every((node) => isValidDocId(node.prior_lineage_id))) {
    return cannot(
      'post-merge-versions',
      'This SOP has versions created after a merge, so it can’t be unmerged automatically. Delete the newer versions first.',
    );
  }
  // Searching from the end gives the newest layer when no target is named, and the newest match
  // when one lineage was merged in twice.
  const poppedLayer = layers.findLast((layer) => !target || layer.consumed_lineage_id === target);
  if (!poppedLayer) return cannot('no-such-layer', 'That merged SOP isn’t part of this lineage’s merge history.');

  const targetLineageId = poppedLayer.consumed_lineage_id;
  // Versions from other layers stay as well: with B and C merged into A, taking out B leaves those
  // of A and C together.
  const { popped, staying } = Object.groupBy(nodes, (node) =>
    node.prior_lineage_id === targetLineageId ? 'popped' : 'staying',
  );
  if (!popped) return cannot('layer-empty', 'That merge has no versions to separate.');
  // Object.groupBy leaves out a key without members, so past this check both groups have a tip.
  if (!staying || targetLineageId === lineageId)
    return cannot('keeper-empty', 'Unmerging would leave the keeper empty — can’t separate.');
  return {
    ok: true,
    poppedGroup: groupOf(targetLineageId, popped, asBeforeTheMerge),
    keeperGroup: groupOf(lineageId, staying, theOneBefore),
    poppedLayer,
    noLayersRemain: layers.length === 1,
    targetLineageId,
  };
}
