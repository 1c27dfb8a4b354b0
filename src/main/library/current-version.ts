// The one rule for which version of a lineage is the current one (its tip). Every version names its parent,
// and several can be present at once: visible, archived, or set aside as kept copies.

import { isValidDocId } from '../packages/ids.ts';

export interface VersionNode {
  id: string | null;
  parent_version_id?: string | null;
  created_at?: string | null;
  kept_copy?: unknown;
  archived?: unknown;
}

export interface CurrentVersion<Node> {
  /** May be archived when every end of the lineage is. */
  tip: Node | null;
  /** The ends of the lineage that compete for the tip, best first. */
  contenders: Node[];
  /** The contenders, then the kept copies that gave way to them. */
  leaves: Node[];
  altVersionExists: boolean;
}

export const isKeptCopy = (node: VersionNode): boolean => Boolean(node.kept_copy);

/** The later made first, then the smaller id. */
export const byTipPreference = (a: VersionNode, b: VersionNode): number =>
  (b.created_at ?? '').localeCompare(a.created_at ?? '') || (a.id ?? '').localeCompare(b.id ?? '');

export const byIndexPreference = (a: VersionNode, b: VersionNode): number =>
  Number(isKeptCopy(a)) - Number(isKeptCopy(b)) || byTipPreference(a, b);

const visibleFirst = (a: VersionNode, b: VersionNode) =>
  Number(Boolean(a.archived)) - Number(Boolean(b.archived)) || byTipPreference(a, b);

function endsOf<Node extends VersionNode>(nodes: Node[]): Node[] {
  const parents = new Set(nodes.map((node) => node.parent_version_id));
  return nodes.filter((node) => !parents.has(node.id));
}

/** The result holds the very nodes that were given. */
export function resolveCurrent<Node extends VersionNode>(given: readonly Node[]): CurrentVersion<Node> {
  const nodes = given.filter((node) => isValidDocId(node.id));
  const keptCopiesYield = nodes.some((node) => !isKeptCopy(node) && !node.archived);
  const pool = keptCopiesYield ? nodes.filter((node) => !isKeptCopy(node)) : nodes;
  const ends = endsOf(pool);
  // Versions that name each other as parent have no end.
  const contenders = (ends.length > 0 ? ends : pool).toSorted(visibleFirst);
  const setAside = keptCopiesYield ? endsOf(nodes).filter(isKeptCopy).sort(visibleFirst) : [];
  const leaves = [...contenders, ...setAside];
  return { tip: contenders[0] ?? null, contenders, leaves, altVersionExists: leaves.length > 1 };
}
