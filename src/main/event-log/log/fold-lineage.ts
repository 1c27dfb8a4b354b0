// One lineage as the log tells it, and which of its versions is current: of those from which nothing descends,
// and whose ancestry reaches a first version without a gap, the one with the highest number.

export interface FoldNode {
  id: string;
  parent: string | null;
  seq: number;
  content: string | null;
  /** These three are those of the record that introduced it. */
  lc: number;
  hash: string;
  device: string;
  /** The nearest ancestor that has not been deleted. */
  effectiveParent: string | null;
}

export interface FoldLineage {
  lineage_id: string;
  /** With the deleted ones. */
  versions: Map<string, FoldNode>;
  current: FoldNode | null;
  leaves: FoldNode[];
  /** The leaves that have a gap in their ancestry. */
  pending: FoldNode[];
  placement: { folder: string; stem: string } | null;
  mergedInto: string | null;
  absorbed: string[];
  tombstoned: boolean;
  branched: boolean;
}

export const newLineage = (lineage_id: string): FoldLineage => ({
  lineage_id,
  versions: new Map(),
  current: null,
  leaves: [],
  pending: [],
  placement: null,
  mergedInto: null,
  absorbed: [],
  tombstoned: false,
  branched: false,
});

/** Neither merged into another nor deleted. */
export const isStanding = ({ mergedInto, tombstoned }: FoldLineage): boolean => mergedInto === null && !tombstoned;

export const byCurrentPreference = (a: FoldNode, b: FoldNode): number =>
  b.seq - a.seq || b.lc - a.lc || Number(a.hash > b.hash) - Number(a.hash < b.hash);

/** Both walks are bounded, for parents may name each other. */
export function settleLineage(lineage: FoldLineage, deleted: ReadonlySet<string>): void {
  const { versions } = lineage;
  const live = [...versions.values()].filter(({ id }) => !deleted.has(id));
  for (const node of live) {
    let parent = node.parent || null;
    for (let steps = 0; parent !== null && deleted.has(parent) && steps <= versions.size; steps++) {
      parent = versions.get(parent)?.parent || null;
    }
    node.effectiveParent = parent;
  }

  function isConnected(leaf: FoldNode): boolean {
    let node: FoldNode | undefined = leaf;
    for (let steps = 0; node && !deleted.has(node.id) && steps <= live.length; steps++) {
      if (node.effectiveParent === null) return true;
      node = versions.get(node.effectiveParent);
    }
    return false;
  }

  const parents = new Set(live.map(({ effectiveParent }) => effectiveParent));
  const ends = live.filter(({ id }) => !parents.has(id));
  lineage.leaves = (ends.length > 0 ? ends : live).sort(byCurrentPreference);
  const connected = new Set(lineage.leaves.filter(isConnected));
  lineage.pending = lineage.leaves.filter((leaf) => !connected.has(leaf));
  lineage.current = connected.values().next().value ?? null;
  lineage.branched = connected.size > 1;
}
