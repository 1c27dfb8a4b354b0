// Puts the engine beside a rule function. The program's own function always runs first, and unchanged.

import { compareCall, consult, type ShadowQuestion } from './ask.ts';
import { type AskingRow, type Row, Throw } from './row.ts';
import type { ShadowState } from './shadow-state.ts';
import { SPEC } from './table/spec.ts';

type Rule = (...call: unknown[]) => unknown;
type Ran = { result: unknown } | { error: unknown };

const wrapped = new WeakSet<object>();
let state: ShadowState | null = null;
/** A projection, or an engine that is a script, may itself call a rule. */
let isAsking = false;

/** Until this is called, a wrapped function is the program's own and nothing is counted. */
export function shadowRulesWith(shadow: ShadowState | null): void {
  state = shadow;
}

function questionOf(name: string, row: AskingRow<unknown[], unknown>, call: unknown[], ran: Ran): ShadowQuestion {
  const result = 'result' in ran ? ran.result : undefined;
  return {
    rule: row.rule ?? name,
    fields: row.fields,
    args: () => row.args(call, result),
    expected: () => ('error' in ran ? { threw: true } : row.expect ? row.expect(result, call) : result),
    adopt: (answer) => (row.adopt ? row.adopt(answer, call, result) : answer),
  };
}

function secondOpinion(shadow: ShadowState, name: string, row: Row, call: unknown[], ran: Ran): Ran {
  if ('remember' in row) {
    if ('result' in ran) row.remember(call, ran.result);
    return ran;
  }
  if ('error' in ran && !row.compareThrow) return ran;
  const question = questionOf(name, row, call, ran);
  const decision = row.expect && !row.adopt ? void compareCall(shadow, question) : consult(shadow, question);
  if (!decision) return ran;
  if (!(decision.value instanceof Throw)) return { result: decision.value };
  return 'error' in ran ? ran : { error: new Error(decision.value.message) };
}

function run(own: Rule, call: unknown[]): Ran {
  try {
    return { result: own(...call) };
  } catch (error) {
    return { error };
  }
}

function wrapOne(name: string, row: Row, own: Rule): Rule {
  function shadowed(...call: unknown[]): unknown {
    if (!state || isAsking) return own(...call);
    let ran = run(own, call);
    isAsking = true;
    try {
      ran = secondOpinion(state, name, row, call, ran);
    } catch {
      state.countFailure('internal', { error: 'internal' });
    } finally {
      isAsking = false;
    }
    if ('error' in ran) throw ran.error;
    return ran.result;
  }
  wrapped.add(shadowed);
  return Object.defineProperties(shadowed, { name: { value: own.name }, length: { value: own.length } });
}

const isUnwrapped = (value: unknown): value is Rule => typeof value === 'function' && !wrapped.has(value);

/** The exports of a file below src/, with those that the table names shadowed. */
export function wrap<Exports extends object>(file: string, own: Exports): Exports {
  const shadowed = Object.entries(SPEC[file] ?? {}).flatMap(([name, row]) => {
    const exported: unknown = Reflect.get(own, name);
    return isUnwrapped(exported) ? [[name, wrapOne(name, row, exported)]] : [];
  });
  return { ...own, ...Object.fromEntries(shadowed) };
}
