// Comparisons that the engine makes by itself and answers later. Nothing waits for them, and they are only counted.
// Their inputs are whole files or the whole log, so each kind has a small bucket and one runs at a time.

import { fieldsOf, finiteOrNull } from '../../../../shared/plain.ts';
import { type AsyncOperation, type Engine, failureOf } from '../engine.ts';
import type { ShadowState } from '../shadow-state.ts';
import { createTokenBucket } from '../token-bucket.ts';

export interface Lane<Rule extends string> {
  operation: AsyncOperation;
  rules: readonly Rule[];
  burst: number;
  perMinute: number;
  /** Under which a comparison is counted that found its bucket empty. */
  spentWord: string;
}

export function admit(state: ShadowState, rule: string, { unbudgeted = false } = {}): Engine | null {
  if (!state.isOn()) return null;
  const counters = state.countersOf(rule);
  if (unbudgeted || state.hasTime()) return state.engine();
  counters.overBudget++;
  return null;
}

/** Books an answer `{ ok, match, cat, ns }`. */
export function settle(state: ShadowState, rule: string, answer: unknown, spentNs = 0): void {
  const failure = failureOf(answer);
  if (failure) {
    state.countFailure(rule, failure);
    return;
  }
  const { match, cat = 'unknown', ns } = fieldsOf(answer);
  const counters = state.countersOf(rule);
  const inEngine = finiteOrNull(ns);
  counters.compared++;
  if (inEngine !== null) counters.ns.add(inEngine);
  counters.total.add(spentNs);
  if (match === true) counters.matched++;
  else state.countMismatch(rule, { category: String(cat) });
}

export function createLane<const Rule extends string>(state: ShadowState, lane: Lane<Rule>) {
  const buckets = new Map(lane.rules.map((rule) => [rule, createTokenBucket(lane, state.elapsed)]));
  const inFlight = new Set<Promise<unknown>>();

  function failed(rule: Rule, error: string): null {
    state.countFailure(rule, { error });
    return null;
  }

  async function call(rule: Rule, engine: Engine, args: () => unknown[] | null | Promise<unknown[] | null>) {
    const given = await args();
    if (!given) return null;
    const stopwatch = state.stopwatch();
    const answering = engine.call(lane.operation, ...given);
    const spentNs = stopwatch();
    state.charge(spentNs);
    return Promise.resolve(answering).then(
      (answer) => ({ answer, spentNs }),
      () => failed(rule, 'rejected'),
    );
  }

  function mayStart(rule: Rule): boolean {
    if (!state.budget) return true;
    if (inFlight.size > 0) return false;
    const mayGo = buckets.get(rule)?.take() === true;
    if (!mayGo) state.countFailure(rule, { skip: lane.spentWord });
    return mayGo;
  }

  return {
    /** Whether it is worth gathering what a comparison needs. It takes no token. */
    wants(rule: Rule): boolean {
      if (state.budget && (inFlight.size > 0 || !buckets.get(rule)?.hasToken())) return false;
      return admit(state, rule)?.offers(lane.operation) === true;
    },

    /** Never fails. `args` is asked only once the comparison is certain; with null it is dropped. */
    async compare<Booked = void>(
      rule: Rule,
      args: () => unknown[] | null | Promise<unknown[] | null>,
      options: { unbudgeted?: boolean; book?(answer: unknown, spentNs: number): Booked } = {},
    ): Promise<Booked | null> {
      const engine = state.isOn() && (options.unbudgeted || mayStart(rule)) ? admit(state, rule, options) : null;
      if (!engine?.offers(lane.operation)) return null;
      const running: Promise<Booked | null> = call(rule, engine, args)
        .then((answered) => {
          if (!answered) return null;
          if (options.book) return options.book(answered.answer, answered.spentNs);
          settle(state, rule, answered.answer, answered.spentNs);
          return null;
        })
        .catch(() => failed(rule, 'internal'))
        .finally(() => inFlight.delete(running));
      inFlight.add(running);
      return running;
    },

    drain: async (): Promise<void> => void (await Promise.all(inFlight)),
  };
}
