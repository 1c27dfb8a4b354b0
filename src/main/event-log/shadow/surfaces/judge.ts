// The engine as the judge of plan traces: it replays each finished operation, and may stop a step of a few.

import { isRecord } from '../../../../shared/plain.ts';
import type { Judge, Plan } from '../../../kit/plan-trace.ts';
import { callEngine, compareCall } from '../ask.ts';
import { addOne } from '../counters.ts';
import type { ShadowState } from '../shadow-state.ts';
import { admit } from './external.ts';

/**
 * Being listed is not enough to stop a step: admit also requires that the state lets the rule
 * decide.
 */
export const PLAN_DECIDES = [
  'approveReplay',
  'approveProcessReplay',
  'approveVersionReplay',
  'deleteTipReplay',
  'deletePriorReplay',
  'deleteArchiveReplay',
  'createLibraryReplay',
];

/**
 * Never throws into the running operation. An engine that is off and an unexpected error both come
 * back as fellBack, and only the error is counted as a failure.
 */
function nextStep(state: ShadowState, { rule, input, steps }: Plan): ReturnType<typeof callEngine> {
  try {
    if (!state.isOn()) return { fellBack: 'engine-missing' };
    // The rule's name yields the name passed for the single step: approveReplay becomes
    // approveNext.
    return callEngine(state, rule, [input, JSON.stringify(steps)], rule.replace(/Replay$/, 'Next'));
  } catch {
    state.countFailure(rule, { error: 'internal' });
    return { fellBack: 'internal' };
  }
}

export function judgeOf(state: ShadowState): Judge {
  return {
    admit(rule) {
      const isGated = state.decides(rule) && PLAN_DECIDES.includes(rule);
      // A gated plan is admitted outside the budget, since its steps depend on the answer. A
      // refused admission returns a falsy value instead of either word.
      return admit(state, rule, { unbudgeted: isGated }) && (isGated ? 'gated' : 'watched');
    },
    planNext(plan) {
      const answered = nextStep(state, plan);
      // An answer that is not a record also gives null, but does not count as a fallback.
      if ('value' in answered) return isRecord(answered.value) ? answered.value : null;
      addOne(state.countersOf(plan.rule).fellBack, answered.fellBack);
      return null;
    },
    planStepDecided: (rule) => void state.countersOf(rule).decided++,
    planStepRefused(rule, why) {
      // A refused step is booked twice, as overruled and as a mismatch whose category holds the
      // reason.
      state.countersOf(rule).overruled++;
      state.countMismatch(rule, { category: `decided:${why}` });
    },
    plan: ({ rule, input, steps }, end) =>
      compareCall(state, {
        rule,
        args: () => [input, JSON.stringify(steps)],
        // The engine gets the whole steps but is compared on k and a only. The round trip through
        // JSON drops undefined fields, so { a: undefined } is expected as {}, as it would look in
        // parsed JSON.
        expected: () => JSON.parse(JSON.stringify({ steps: steps.map(({ k, a }) => ({ k, a })), end })),
        fields: ['steps', 'end'],
      }),
  };
}
