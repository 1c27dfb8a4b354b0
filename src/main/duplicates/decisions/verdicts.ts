// What follows from the decisions that people took on pairs. They are taken on lineages, so they outlive versions.

import { roundTo } from '../../../shared/numbers.ts';
import { finiteOrNull, type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import { DEFAULT_THRESHOLD } from '../../../shared/requests/duplicates.ts';

const NUDGE = Object.freeze({ from: 3, each: 0.01, most: 0.05 });

/** The same for both orders. */
export const pairKey = (lineageA: string, lineageB: string): string => [lineageA, lineageB].sort().join('__');

/** A verdict or a cross-reference, as far as it can be read; other computers write them too. */
export function readDecision(record: PlainRecord) {
  return {
    pair: textOr(record.pair),
    lineageA: textOr(record.lineage_a),
    lineageB: textOr(record.lineage_b),
    verdict: textOr(record.verdict),
    by: textOrNull(record.by),
    why: textOrNull(record.why),
    similarity: finiteOrNull(record.similarity),
    at: textOr(record.at),
    titleA: textOrNull(record.title_a),
    titleB: textOrNull(record.title_b),
  };
}

export type Decision = ReturnType<typeof readDecision>;
export type LatestByPair = ReadonlyMap<string, Decision>;

/** What was decided on a deleted SOP is told again, and counts again, when it is back. */
export const amongListed = (verdicts: readonly Decision[], lineages: ReadonlyMap<string, unknown>): Decision[] =>
  verdicts.filter(
    ({ verdict, lineageA, lineageB }) => verdict === 'merged' || (lineages.has(lineageA) && lineages.has(lineageB)),
  );

/** Of two at the same time, the first stays. */
export function latestVerdictByPair(verdicts: readonly Decision[]): LatestByPair {
  const latest = new Map<string, Decision>();
  for (const verdict of verdicts) {
    const before = latest.get(verdict.pair);
    if (verdict.pair && (!before || verdict.at > before.at)) latest.set(verdict.pair, verdict);
  }
  return latest;
}

export function isSuppressed(latest: LatestByPair, pair: string): boolean {
  const verdict = latest.get(pair)?.verdict;
  return verdict === 'keep-separate' || verdict === 'cross-referenced';
}

/** Whoever keeps many pairs apart is shown a little fewer. */
export function deriveThresholdNudge(verdicts: readonly Decision[]): number {
  const count = verdicts.filter(({ verdict }) => verdict === 'keep-separate').length;
  return roundTo(DEFAULT_THRESHOLD + (count < NUDGE.from ? 0 : Math.min(NUDGE.most, NUDGE.each * count)), 2);
}

/** The links of one lineage that no unlink has ended, by the other lineage. */
export function liveCrossRefsFor(edges: readonly Decision[], latest: LatestByPair, lineageId: string) {
  const links = new Map<string, Decision>();
  for (const edge of edges) {
    if (!edge.pair || latest.get(edge.pair)?.verdict === 'unlinked') continue;
    if (edge.lineageA === lineageId) links.set(edge.lineageB, edge);
    else if (edge.lineageB === lineageId) links.set(edge.lineageA, edge);
  }
  return links;
}

/** Newest first. Every verdict counts, not only each pair's latest. */
export function activityEvents(verdicts: readonly Decision[]): Decision[] {
  const whole = verdicts.filter(({ verdict, at, lineageA, lineageB }) => verdict && at && lineageA && lineageB);
  return whole.sort((a, b) => Number(a.at < b.at) - Number(a.at > b.at));
}
