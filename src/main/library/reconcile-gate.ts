// Sorts the planned clean-up of a lineage by who must agree to it, and says when files are at rest
// enough to be touched without asking.

import type { Drift } from '../../shared/listing.ts';
import type { SettleObservation } from './reconcile-probe.ts';

/** The kinds of action that may run without the user: so far none, so no file is ever tidied unasked. */
const AUTO_KINDS: readonly string[] = [];

export interface PlannedAction {
  kind: string;
  path?: string;
  from?: string;
  to?: string;
  sameAs?: string;
  archivePath?: string;
}

export interface ReconcilePlan {
  actions: PlannedAction[];
  conflicts: { kind: string }[];
  /** The lineage has more than one visible package. */
  drifted: boolean;
}

export interface HealthRow extends Drift {
  lineage_id: string;
  title: string;
  kinds: Record<'auto' | 'oneClick' | 'refused', string[]>;
}

export function tierActions({ actions, conflicts }: ReconcilePlan) {
  const changes = actions.filter(({ kind }) => kind !== 'keep');
  return {
    auto: changes.filter(({ kind }) => AUTO_KINDS.includes(kind)),
    oneClick: changes.filter(({ kind }) => !AUTO_KINDS.includes(kind)),
    refused: conflicts,
  };
}

export function healthRow(lineage: { lineageId: string; title: string; plan: ReconcilePlan }): HealthRow {
  const { auto, oneClick, refused } = tierActions(lineage.plan);
  const kindsOf = (tier: { kind: string }[]) => tier.map(({ kind }) => kind);
  return {
    lineage_id: lineage.lineageId,
    title: lineage.title,
    drifted: lineage.plan.drifted,
    autoFixable: auto.length,
    needsConfirm: oneClick.length,
    needsDecision: refused.length,
    kinds: { auto: kindsOf(auto), oneClick: kindsOf(oneClick), refused: kindsOf(refused) },
  };
}

/** The same lineage on every computer, so that two of them do not tidy different ones at once. */
export function pickOne<Candidate extends { lineageId: string; auto: unknown[] }>(candidates: Candidate[]) {
  const ready = candidates.filter(({ auto }) => auto.length > 0);
  return ready.sort((a, b) => a.lineageId.localeCompare(b.lineageId))[0] ?? null;
}

type Rest = Pick<SettleObservation, 'allPresent' | 'allStable' | 'sampledOverMs'> &
  Record<'minSampleMs' | 'quietForMs' | 'minQuietMs', number>;

export function settledVerdict(seen: Rest) {
  const lasted = (ms: number, least: number) => Number.isFinite(ms) && ms >= least;
  const tests = [
    ['files-not-fully-present', seen.allPresent],
    ['files-still-changing', seen.allStable],
    ['stability-not-sampled-long-enough', lasted(seen.sampledOverMs, seen.minSampleMs)],
    ['library-not-quiet', lasted(seen.quietForMs, seen.minQuietMs)],
  ] as const;
  const reason = tests.find(([, passed]) => !passed)?.[0];
  return { settled: reason === undefined, reason: reason ?? ('settled' as const) };
}

export function pathsTouchedBy(actions: PlannedAction[]): string[] {
  const named = actions.flatMap(({ path, from, to, sameAs, archivePath }) => [path, from, to, sameAs, archivePath]);
  return [...new Set(named.flatMap((file) => file || []))];
}
