// The one state behind every comparison with the engine: the module, the budget of time, the counters and the log.

import { type Clock, systemClock } from '../../../shared/clock.ts';
import { errorCode } from '../../../shared/errors.ts';
import type { RuleStatus, ShadowStatus } from '../../../shared/requests/event-log.ts';
import { addOne, createCounters, type RuleCounters, statusOf } from './counters.ts';
import { type Engine, type EngineFailure, loadEngine } from './engine.ts';
import { openMismatchLog } from './mismatch-log.ts';

export type ShadowState = ReturnType<typeof createShadowState>;

export interface ShadowOptions {
  enabled?: boolean;
  /** Null when there is no module's file. */
  addonPath: string | null;
  logDir?: string;
  /**
   * False lifts the limit of time here and, in the lanes, both the token buckets and the rule of
   * one comparison at a time.
   */
  budget?: boolean;
  decide?: boolean;
  decideOff?: readonly string[];
  onMismatch?(rule: string, args: unknown[], expected: unknown, answer: unknown): void;
  clock?: Pick<Clock, 'now' | 'elapsed'>;
}

interface Mismatch {
  category: string;
  /** Without them, only the rule's name is hashed. */
  args?: unknown[];
  expected?: unknown;
  answer?: unknown;
}

/**
 * Ten milliseconds of each second, for all rules together. `hasTime` looks before a call and
 * `charge` books after it, so the last call let in may overrun: with 9 ms spent, a call of 4 ms
 * still runs and leaves 13.
 */
const GLOBAL_NS_PER_SEC = 10_000_000;
const ERROR_LIMIT = 50;

export function createShadowState(options: ShadowOptions) {
  const { enabled = true, addonPath, logDir, budget = true, onMismatch, clock = systemClock } = options;
  const decideOff = new Set(options.decideOff);
  const rules = new Map<string, RuleCounters>();
  const decide = enabled && addonPath !== null && options.decide === true;
  let on = enabled && addonPath !== null;
  // Having no module counts as a failed load from the start: `engine` then tries nothing, and
  // `setEnabled` cannot switch on.
  let loadFailed = addonPath === null ? 'ENOENT' : null;
  let loaded: Engine | null = null;
  let errors = 0;
  let second = { number: 0, ns: 0 };
  // Opened once. If comparisons are off at the start or the folder cannot be set up, mismatches
  // are counted but not written, even after a later `setEnabled(true)`.
  const writeLog = on && logDir ? openMismatchLog(logDir, clock.now) : null;

  /** Loaded at first need. A failure is never tried again. */
  function engine(): Engine | null {
    try {
      // `??=` keeps the first engine for all later calls. After a failure `loadFailed` is set, so
      // this is passed over and the answer is null.
      if (addonPath !== null && loadFailed === null) loaded ??= loadEngine(addonPath);
    } catch (error) {
      loadFailed = errorCode(error) ?? 'load-failed';
      on = false;
    }
    return loaded;
  }

  function countersOf(rule: string): RuleCounters {
    const counters = rules.get(rule) ?? createCounters(clock.elapsed);
    rules.set(rule, counters);
    return counters;
  }

  function thisSecond() {
    const number = Math.floor(clock.now() / 1000);
    // Any other second starts at zero, an earlier one too if the clock was set back. Unspent time
    // is not carried over.
    if (second.number !== number) second = { number, ns: 0 };
    return second;
  }

  function countFailure(rule: string, failure: EngineFailure): void {
    if ('skip' in failure) addOne(countersOf(rule).skipped, failure.skip);
    else addOne(countersOf(rule).errors, failure.error);
    // Skips never end the comparisons. Errors do, summed over all rules: the 50th clears `on`.
    // `setEnabled` does not reset the sum, so once the limit is reached and comparisons are
    // switched on again, the next error ends them.
    if ('error' in failure && ++errors >= ERROR_LIMIT) on = false;
  }

  function countMismatch(rule: string, mismatch: Mismatch): void {
    // A caller that gives only a category, as `settle` does, has null reported as the expected
    // value and the category as the answer.
    const { category, args, expected, answer } = { expected: null, answer: mismatch.category, ...mismatch };
    countersOf(rule).mismatched++;
    try {
      onMismatch?.(rule, args ?? [], expected, answer);
    } catch {
      // Only somebody who was looking on.
    }
    writeLog?.(rule, category, args ?? [rule]);
  }

  function info(): unknown {
    try {
      // Asks only a module that is already loaded, so that looking at the status does not load
      // one. An answer that cannot be cloned, such as one holding a function, becomes null.
      return (loaded?.offers('rulesInfo') && structuredClone(loaded.call('rulesInfo'))) || null;
    } catch {
      return null;
    }
  }

  function status(): ShadowStatus {
    const byRule = Object.fromEntries(rules.entries().map(([rule, counters]) => [rule, statusOf(counters)]));
    const sum = (of: (rule: RuleStatus) => number) =>
      Object.values(byRule).reduce((total, rule) => total + of(rule), 0);
    return {
      on,
      decide: decide && on,
      decideOff: [...decideOff].sort(),
      loaded: loaded !== null,
      loadFailed,
      errors,
      compared: sum((rule) => rule.compared),
      mismatched: sum((rule) => rule.mismatched),
      decided: sum((rule) => rule.decided),
      overruled: sum((rule) => rule.overruled),
      rules: byRule,
      info: info(),
    };
  }

  return {
    budget,
    engine,
    countersOf,
    countFailure,
    countMismatch,
    status,
    elapsed: clock.elapsed,
    isOn: () => on,
    /** Stays so when comparisons end; such calls then fall back. */
    decides: (rule: string) => decide && !decideOff.has(rule),
    hasTime: () => !budget || thisSecond().ns < GLOBAL_NS_PER_SEC,
    charge(ns: number): void {
      // Booked to the second in which the work ended: begun at 0.9 s and charged at 1.1 s, it
      // counts against second 1.
      thisSecond().ns += ns;
    },
    /** The function answers the nanoseconds since now. */
    stopwatch(): () => number {
      const start = clock.elapsed();
      // The clock counts in milliseconds, the budget in nanoseconds: 0.25 becomes 250000.
      return () => Math.round((clock.elapsed() - start) * 1e6);
    },
    setEnabled(wanted: boolean): boolean {
      on = wanted && enabled && loadFailed === null;
      return on;
    },
  };
}
