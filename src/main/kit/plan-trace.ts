// Records the steps of an operation on the library's files across awaits, for a judge to replay. The judge may also
// stop a step that it does not expect. Without one, which is the usual case, each function only runs its work.

import { AsyncLocalStorage } from 'node:async_hooks';
import { fieldsOf, isRecord, type PlainRecord } from '../../shared/plain.ts';
import { canonicalJson } from './canonical-json.ts';

export const MAX_STEPS = 600;

export type TraceRule = `${string}Replay`;

/** A step's kind, its argument and its outcome. */
export interface TracedStep {
  k: string;
  a?: unknown;
  o: unknown;
}

export interface Plan {
  rule: TraceRule;
  input: PlainRecord;
  steps: TracedStep[];
}

/** None of these throws. */
export interface Judge {
  admit(rule: TraceRule): 'gated' | 'watched' | null;
  /** `{ next: { k, a }, done }`, or null when it has no answer. */
  planNext(plan: Plan): PlainRecord | null;
  planStepDecided(rule: TraceRule): void;
  planStepRefused(rule: TraceRule, why: string): void;
  plan(plan: Plan, outcome: PlainRecord): void;
}

interface Trace extends Plan {
  judge: Judge;
  over: boolean;
  decide: boolean;
  refused: boolean;
}

export class PlanRefused extends Error {
  override readonly name = 'PlanRefused';
  readonly code = 'ENGINE_REFUSED';

  constructor() {
    super('A safety check stopped this before it changed anything.');
  }
}

const current = new AsyncLocalStorage<Trace | null>();
let appointed: Judge | null = null;

export function setJudge(judge: Judge | null): void {
  appointed = judge;
}

/** How most operations end: with a word and a few facts, or refused. */
export function endedAs<Result extends { ok: boolean }>(
  end: string,
  facts?: (good: Extract<Result, { ok: true }>) => PlainRecord,
) {
  const isGood = (result: Result): result is Extract<Result, { ok: true }> => result.ok;
  return (result: Result): PlainRecord =>
    isGood(result) ? { end, ...facts?.(result) } : { end: 'failed', why: fieldsOf(result).why };
}

function start(judge: Judge, rule: TraceRule, input: () => PlainRecord): Trace | null {
  try {
    const admitted = judge.admit(rule);
    const state = { over: false, decide: admitted === 'gated', refused: false };
    return admitted && { rule, input: { ...input() }, steps: [], judge, ...state };
  } catch {
    return null;
  }
}

function end(trace: Trace | null, outcome: () => PlainRecord): void {
  if (!trace || trace.over || trace.refused) return;
  // What the operation has left running is no step of it.
  trace.over = true;
  try {
    const expected = trace.decide ? trace.judge.planNext(trace) : null;
    if (expected && !expected.done) trace.judge.planStepRefused(trace.rule, expected.next ? 'ended-early' : 'diverged');
    trace.judge.plan(trace, outcome());
  } catch {
    // The operation is over, and its result stands.
  }
}

/** Inside one of the operations `partOf`, its steps count as theirs. Any other outer trace hears nothing of them. */
export async function traced<Result>(
  rule: TraceRule,
  input: () => PlainRecord,
  work: () => Promise<Result>,
  endOf: (result: NoInfer<Result>) => PlainRecord,
  partOf: readonly string[] = [],
): Promise<Result> {
  if (!appointed || partOf.includes(current.getStore()?.rule ?? '')) return work();
  const trace = start(appointed, rule, input);
  try {
    const result = await current.run(trace, work);
    end(trace, () => endOf(result));
    return result;
  } catch (error) {
    end(trace, () => ({ end: 'threw', at: trace?.steps.at(-1)?.k ?? null }));
    throw error;
  }
}

/** Records a finished step, or a fact that the operation branches on. */
export function note(k: string, o: unknown = null, a?: unknown): void {
  const trace = current.getStore();
  if (!trace || trace.over) return;
  if (trace.steps.length === MAX_STEPS) trace.over = true;
  else trace.steps.push({ k, ...(a !== undefined && { a }), o });
}

function ask(trace: Trace, k: string, a: unknown): void {
  const expected = trace.judge.planNext(trace);
  if (!expected) {
    trace.decide = false;
    return;
  }
  const { next, done } = expected;
  trace.refused = !isRecord(next) || next.k !== k || canonicalJson(next.a) !== canonicalJson(a);
  if (!trace.refused) trace.judge.planStepDecided(trace.rule);
  else trace.judge.planStepRefused(trace.rule, next ? 'other-step' : done ? 'already-done' : 'diverged');
}

/** Throws `PlanRefused` when the judge expects something else, now or at an earlier step. */
export function gate(k: string, a?: unknown, { cleanup = false }: { cleanup?: boolean } = {}): void {
  const trace = current.getStore();
  if (!trace?.decide) return;
  if (!trace.refused && !trace.over) ask(trace, k, a);
  if (trace.refused && !cleanup) throw new PlanRefused();
}

/** One step that changes a file: asked for, done and recorded. */
export async function noted<T>(
  k: string,
  work: () => T | Promise<T>,
  a?: unknown,
  options?: { cleanup?: boolean },
): Promise<T> {
  try {
    gate(k, a, options);
    const result = await work();
    note(k, 'ok', a);
    return result;
  } catch (error) {
    note(k, 'error', a);
    throw error;
  }
}

/** A step that tidies up or takes back. It is asked for like any other, but never stopped. */
export const tidying = <T>(k: string, work: () => T | Promise<T>, a?: unknown): Promise<T> =>
  noted(k, work, a, { cleanup: true });
