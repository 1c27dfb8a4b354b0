// Puts one question to the engine while the program's own answer is already there: to compare the two,
// or to let the engine decide. Nothing that goes wrong here reaches the caller.

import { fieldsOf } from '../../../shared/plain.ts';
import { addOne } from './counters.ts';
import { classify, same } from './difference.ts';
import { decode, failureOf } from './engine.ts';
import { CONTENT_HASH_RULE, NO_ADOPT, OTHER_INPUTS, type Projected, SKIP } from './row.ts';
import type { ShadowState } from './shadow-state.ts';

/** Nothing is projected before it is certain that the engine will be asked. */
export interface ShadowQuestion {
  rule: string;
  args(): Projected;
  expected(): unknown;
  fields?: readonly string[];
  /** Makes a result of a differing answer. By default the answer itself is taken. */
  adopt?(answer: unknown): unknown;
}

/** `fellBack` says why there is no value. */
export function callEngine(
  state: ShadowState,
  rule: string,
  args: unknown[],
  asRule = rule,
): { value: unknown } | { fellBack: string } {
  const engine = state.engine();
  if (!engine) return { fellBack: 'engine-missing' };
  const spentNs = state.stopwatch();
  const answer =
    rule === CONTENT_HASH_RULE ? engine.call('rulesContentSha256', args[0]) : engine.call('rulesCall', asRule, args);
  state.countersOf(rule).ns.add(spentNs());
  const failure = failureOf(answer);
  if (!failure) return { value: decode(fieldsOf(answer).value) };
  const lacksRule = 'error' in failure && failure.error === 'unknown-rule';
  state.countFailure(rule, lacksRule ? { skip: 'engine-lacks-rule' } : failure);
  return { fellBack: lacksRule ? 'engine-lacks-rule' : 'skip' in failure ? 'declined' : 'engine-error' };
}

function ask(
  state: ShadowState,
  question: ShadowQuestion,
  prefix: string,
): { value: unknown; differs: boolean } | { fellBack: string } {
  const { rule } = question;
  const counters = state.countersOf(rule);
  const spentNs = state.stopwatch();
  try {
    const args = question.args();
    if (args === SKIP || args === OTHER_INPUTS) return { fellBack: args === SKIP ? 'unjudged' : 'inputs' };
    const expected = question.expected();
    const answered = callEngine(state, rule, args);
    if ('fellBack' in answered) return answered;
    counters.compared++;
    counters.total.add(spentNs());
    const { value: answer } = answered;
    const differs = !same(expected, answer);
    if (differs)
      state.countMismatch(rule, {
        category: prefix + classify(expected, answer, question.fields),
        args,
        expected,
        answer,
      });
    else counters.matched++;
    return { value: differs && question.adopt ? question.adopt(answer) : answer, differs };
  } catch {
    state.countFailure(rule, { error: 'internal' });
    return { fellBack: 'internal' };
  } finally {
    state.charge(spentNs());
  }
}

export function compareCall(state: ShadowState, question: ShadowQuestion): void {
  if (!state.isOn()) return;
  const counters = state.countersOf(question.rule);
  if (!state.hasTime() || (state.budget && !counters.bucket.take())) return void counters.overBudget++;
  const asked = ask(state, { ...question, adopt: undefined }, '');
  const why = 'fellBack' in asked && asked.fellBack;
  if (why === 'unjudged' || why === 'inputs') addOne(counters.skipped, why);
}

/** What the engine puts in place of the program's result; null when that stands. No budget applies. */
function decideCall(state: ShadowState, question: ShadowQuestion): { value: unknown } | null {
  const counters = state.countersOf(question.rule);
  const asked = state.isOn() ? ask(state, question, 'decided:') : { fellBack: 'engine-off' };
  if ('fellBack' in asked || asked.value === NO_ADOPT) {
    addOne(counters.fellBack, 'fellBack' in asked ? asked.fellBack : 'not-adoptable');
    return null;
  }
  counters.decided++;
  if (asked.differs) counters.overruled++;
  return asked.differs ? asked : null;
}

/** Decides where decide mode covers the rule, and else only compares. */
export function consult(state: ShadowState, question: ShadowQuestion): { value: unknown } | null {
  if (state.decides(question.rule)) return decideCall(state, question);
  compareCall(state, question);
  return null;
}
