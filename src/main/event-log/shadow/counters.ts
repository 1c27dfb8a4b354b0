// What has been counted for one rule.

import type { RuleStatus } from '../../../shared/requests/event-log.ts';
import { createTokenBucket } from './token-bucket.ts';

export type RuleCounters = ReturnType<typeof createCounters>;

/**
 * Comes to 12,000 a minute, or 200 a second.
 */
const BUDGET = Object.freeze({ burst: 500, perMinute: 200 * 60 });
const TIMING_SAMPLES = 4096;

/** The newest samples, in nanoseconds. */
function createSamples() {
  const samples: number[] = [];
  let seen = 0;
  return {
    add(ns: number): void {
      // Once 4096 samples are held, the index wraps and the next one overwrites the oldest, at 0.
      samples[seen++ % TIMING_SAMPLES] = ns;
    },
    percentileUs(share: number): number | null {
      // Takes the nearest rank: of 4 samples, a share of 0.5 gives index 1, the second smallest.
      // With none the index is -1, which yields undefined and so null. toSorted works on a copy,
      // since sorting in place would break the order in which add overwrites.
      const ns = samples.toSorted((a, b) => a - b)[Math.ceil(samples.length * share) - 1];
      return ns === undefined ? null : ns / 1000;
    },
  };
}

export function createCounters(elapsed: () => number) {
  const byWord = () => new Map<string, number>();
  return {
    compared: 0,
    matched: 0,
    mismatched: 0,
    overBudget: 0,
    decided: 0,
    overruled: 0,
    skipped: byWord(),
    errors: byWord(),
    fellBack: byWord(),
    bucket: createTokenBucket(BUDGET, elapsed),
    /** The time in the engine, and that with the projection around it. */
    ns: createSamples(),
    total: createSamples(),
  };
}

export const addOne = (counts: Map<string, number>, word: string): void =>
  void counts.set(word, (counts.get(word) ?? 0) + 1);

/**
 * The bucket is taken out to keep it from the status. Plain counts pass through as they are, so a
 * new one appears here by itself, but a new map or sample set must be converted by hand.
 */
export function statusOf({ bucket: _, ns, total, skipped, errors, fellBack, ...counts }: RuleCounters): RuleStatus {
  return {
    ...counts,
    skipped: Object.fromEntries(skipped),
    errors: Object.fromEntries(errors),
    fellBack: Object.fromEntries(fellBack),
    p50us: ns.percentileUs(0.5),
    p99us: ns.percentileUs(0.99),
    overheadP50us: total.percentileUs(0.5),
    overheadP99us: total.percentileUs(0.99),
  };
}
