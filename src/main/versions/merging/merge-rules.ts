// How the versions of two lineages become one chain, and which of them get new labels.

import type { Renumbered } from '../../../shared/requests/versions.ts';
import { bumpVersion, readLabel } from '../../../shared/version-label.ts';
import { byTipPreference } from '../../library/current-version.ts';
import { inOwnOrder, type LineageNode } from '../lineage/nodes.ts';
import { type Outcome, refuse } from '../store.ts';

export type TaggedNode = LineageNode & { lineage_id: string };

export interface MergePlanStep {
  id: string;
  path: string;
  origin_lineage_id: string;
  isTip: boolean;
  new_lineage_id: string;
  new_parent_version_id: string | null;
  new_version_seq: number;
  /** Over any number of merges: the lineage that it first belonged to, and the parent that it had there. */
  prior_lineage_id: string | null;
  pre_merge_parent_version_id: string | null;
}

const byDate = (a: LineageNode, b: LineageNode) => byTipPreference(b, a);

/** By date, but each lineage keeps its own order, so that it can be taken out again as it was. */
function zipByDate(keeper: TaggedNode[], other: TaggedNode[]): TaggedNode[] {
  const chain: TaggedNode[] = [];
  while (keeper[0] && other[0]) chain.push(...(byDate(keeper[0], other[0]) <= 0 ? keeper : other).splice(0, 1));
  return [...chain, ...keeper, ...other];
}

export function interleaveLineages(
  nodes: readonly TaggedNode[],
  keeperLineageId: string,
): Outcome<{ ordered: MergePlanStep[]; tipId: string }> {
  if (new Set(nodes.map(({ id }) => id)).size < nodes.length)
    return refuse('interleave', 'Duplicate version id across the two lineages.');
  const { keeper = [], other = [] } = Object.groupBy(nodes, (node) =>
    node.lineage_id === keeperLineageId ? 'keeper' : 'other',
  );
  const chain = zipByDate(inOwnOrder(keeper), inOwnOrder(other));
  const ordered = chain.map(({ id, path, isTip, lineage_id, parent_version_id, ...merged }, at) => {
    const { prior_lineage_id = lineage_id, pre_merge_parent_version_id = parent_version_id } = merged;
    const place = {
      new_lineage_id: keeperLineageId,
      new_parent_version_id: chain[at - 1]?.id ?? null,
      new_version_seq: at + 1,
    };
    return { id, path, isTip, origin_lineage_id: lineage_id, ...place, prior_lineage_id, pre_merge_parent_version_id };
  });
  const tip = ordered.at(-1);
  return tip ? { ok: true, ordered, tipId: tip.id } : refuse('interleave', 'No versions to merge.');
}

/** Whether a lineage's visible package is its last version, by its chain and by its date. */
export function endsInItsTip(nodes: readonly LineageNode[]): boolean {
  const last = inOwnOrder(nodes).at(-1);
  return last?.isTip === true && nodes.every((node) => node.created_at.localeCompare(last.created_at) <= 0);
}

/** The run of the tip's own lineage at the end of the chain moves on past every label before it. */
export function planMergeRenumber(
  ordered: readonly MergePlanStep[],
  labels: ReadonlyMap<string, string>,
): Renumbered[] {
  const runStart = 1 + ordered.findLastIndex((step) => step.prior_lineage_id !== ordered.at(-1)?.prior_lineage_id);
  if (runStart === 0) return [];
  const labelOf = (step: MergePlanStep | undefined) => readLabel(labels.get(step?.id ?? ''));
  const nextMajor = 1 + Math.max(...ordered.slice(0, runStart).map((step) => labelOf(step).major));
  const first = labelOf(ordered[runStart]);
  let last = '';
  return ordered.slice(runStart).flatMap((step) => {
    const { major, minor } = labelOf(step);
    const moved =
      major > first.major
        ? `${nextMajor + major - first.major}.${minor}`
        : `${nextMajor}.${Math.max(0, minor - first.minor)}`;
    // An earlier state that was kept has the number of its version. In the merged chain each has its own.
    const to = moved.localeCompare(last, 'en', { numeric: true }) > 0 ? moved : bumpVersion(last, 'incremental');
    last = to;
    const from = labels.get(step.id) || null;
    return to === from ? [] : [{ version_id: step.id, from, to }];
  });
}
