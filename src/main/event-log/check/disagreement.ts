// The files decide which version of a lineage is current. This measures how far the log is from their answer.

import type { FoldState } from '../log/fold.ts';
import { type FoldLineage, isStanding } from '../log/fold-lineage.ts';

/**
 * Sets the current version that the files give for each lineage against the one in the log's
 * folded state. `compare` goes through the files' lineages first and then those that only the log
 * has, and `count` keeps a line for each that does not agree. It yields before each lineage, so
 * its caller can spread the work, and the result is the generator's return value.
 */
const NO_COUNTS = Object.freeze({
  agree: 0,
  'engine-has-no-record': 0,
  'engine-pending-gap': 0,
  'engine-sees-tombstoned': 0,
  'engine-sees-merged': 0,
  'resolver-has-no-answer': 0,
  'different-version': 0,
});

export type Reason = keyof typeof NO_COUNTS;

export interface Disagreement {
  lineage_id: string;
  reason: Reason;
  resolver: string | null;
  engine: string | null;
  engine_nodes: number;
  engine_leaves: number;
  engine_pending: number;
}

/** A lineage that only the log knows counts as a disagreement, but not in `total`. */
export interface Comparison {
  /**
   * If two of the files' three lineages agree and the log has one more, `total` is 3, `agreed` 2
   * and `disagreed` 2.
   */
  total: number;
  agreed: number;
  disagreed: number;
  counts: Record<Reason, number>;
  lines: Disagreement[];
}

/**
 * The engine's counts are left out, so a change in them alone does not make a report a new one.
 */
const SAID = ['lineage_id', 'reason', 'resolver', 'engine'] as const;

/**
 * Lines are compared by position, so the same lines in another order are not the same.
 */
export const saySame = (some: readonly Disagreement[], others: readonly Disagreement[]): boolean =>
  some.length === others.length && some.every((line, at) => SAID.every((field) => line[field] === others[at]?.[field]));

export function classify(resolver: string | null, lineage: FoldLineage | undefined): Reason {
  if (!lineage) return 'engine-has-no-record';
  // Deletion and merging are asked first: such a lineage may still have a current version, which
  // must not count as an answer.
  if (lineage.tombstoned) return 'engine-sees-tombstoned';
  if (lineage.mergedInto !== null) return 'engine-sees-merged';
  if (!lineage.current) return lineage.pending.length > 0 ? 'engine-pending-gap' : 'engine-has-no-record';
  if (!resolver) return 'resolver-has-no-answer';
  return resolver === lineage.current.id ? 'agree' : 'different-version';
}

/** `resolverCurrents` holds the current version by lineage, as the files tell it. */
export function* compare(
  resolverCurrents: ReadonlyMap<string, { id: string }>,
  state: FoldState,
): Generator<void, Comparison> {
  const counts: Comparison['counts'] = { ...NO_COUNTS };
  const lines: Disagreement[] = [];

  function count(lineage_id: string, reason: Reason): void {
    counts[reason]++;
    if (reason === 'agree') return;
    const lineage = state.lineages.get(lineage_id);
    lines.push({
      lineage_id,
      reason,
      resolver: resolverCurrents.get(lineage_id)?.id || null,
      engine: (lineage && isStanding(lineage) && lineage.current?.id) || null,
      engine_nodes: lineage?.versions.size ?? 0,
      engine_leaves: lineage?.leaves.length ?? 0,
      engine_pending: lineage?.pending.length ?? 0,
    });
  }

  for (const [lineageId, { id }] of resolverCurrents) {
    yield;
    count(lineageId, classify(id, state.lineages.get(lineageId)));
  }
  for (const [lineageId, lineage] of state.lineages) {
    yield;
    // A deleted or merged lineage that the files lack too is no disagreement.
    if (isStanding(lineage) && !resolverCurrents.has(lineageId)) count(lineageId, 'resolver-has-no-answer');
  }
  return { total: resolverCurrents.size, agreed: counts.agree, disagreed: lines.length, counts, lines };
}
