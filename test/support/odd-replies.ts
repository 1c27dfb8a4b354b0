// What models make of a good answer on their bad days: each takes the steps that were asked for and answers something
// else. Whatever it is, no word of the user may be lost by it.

import type { PlainRecord } from '../../src/shared/plain.ts';
import { type ModelReply, says } from './scripted-model.ts';

/**
 * One step of the good answer, from which the replies below are distorted. They spread it into new
 * objects and leave the given one unchanged, so the same steps can be passed to one reply after
 * another.
 */
export interface GoodStep extends PlainRecord {
  /**
   * Some replies turn this into text, start it at 0 or 40, repeat it or drop it, so it cannot be
   * relied on to find the step again.
   */
  step_number: number;
  /**
   * Holds the words that must survive. Depending on the reply they turn up under another key,
   * among the warnings or in the notes of a neighbouring step.
   */
  instruction: string;
  /**
   * A string in a good step, but replies also put null, undefined or a list of texts here; the
   * unknown type of the steps in the record lets them through.
   */
  notes: string;
  /** The numbered pieces that it was written from: a reply that says something else names none. */
  from: number[];
}

/**
 * Accepts anything as steps, because several replies need numbers, null or a keyed record there.
 * The extra fields are spread last, so they can replace a default: the reply that moves the
 * instructions among the warnings overrides the empty list this way.
 */
const sop = (steps: unknown, more: PlainRecord = {}) => ({
  title: 'A title',
  overview: '',
  warnings: [],
  steps,
  ...more,
});
/**
 * Numbers by position. Three steps get 1, 2, 3, or 0, 1, 2 when the first is 0. On a reversed list
 * the former last step becomes number 1, so the numbers no longer reveal the wrong order.
 */
const renumbered = (steps: GoodStep[], first = 1) => steps.map((step, at) => ({ ...step, step_number: first + at }));
/**
 * Keeps the indexes 0, 2 and 4, so of five steps the numbers 1, 3 and 5 remain. Renumbered
 * afterwards they read 1, 2, 3 and the gap no longer shows.
 */
const odd = (steps: GoodStep[]) => steps.filter((_, at) => at % 2 === 0);
/**
 * Moves the instruction to the given key and leaves out the step number and the source pieces, so
 * only the position, the words and the notes can tell which step it was.
 */
const under = (name: string) => (steps: GoodStep[]) =>
  says(sop(steps.map(({ instruction, notes }) => ({ [name]: instruction, notes }))));
/**
 * Changes the number alone and keeps the words, notes and source pieces, so a wrong result in
 * these cases comes from how the number is read.
 */
const numberedBy = (form: (step_number: number) => unknown) => (steps: GoodStep[]) =>
  says(sop(steps.map((step) => ({ ...step, step_number: form(step.step_number) }))));
/**
 * Serialises the record itself, because text has to stand around it. The JSON inside is whole, but
 * the reply does not parse until the surroundings are cut away.
 */
const spoken = (before: string, steps: GoodStep[], after = '') =>
  says(`${before}${JSON.stringify(sop(steps))}${after}`);

/**
 * Works on whatever steps the test asked for, so a result can be compared with the very words that
 * went in.
 */
type OddReply = (steps: GoodStep[]) => ModelReply;

/** There are steps in these, one for each that was asked for. */
export const READABLE: Record<string, OddReply> = {
  'as asked': (steps) => says(sop(steps)),
  'a bare list': (steps) => says(steps),
  'in a fence': (steps) => spoken('```json\n', steps, '\n```'),
  'after prose with braces': (steps) => spoken('I see {a} screen and [1] note. ', steps, ' Is {that} all right?'),
  'wrapped as "sop"': (steps) => says({ sop: sop(steps) }),
  'under "procedure"': (steps) => says({ title: 'A title', procedure: steps }),
  'under "procedure", in it "steps"': (steps) => says({ procedure: { steps } }),
  'keyed by number': (steps) => says(sop(Object.fromEntries(steps.map((step) => [step.step_number, step])))),
  'as plain texts': (steps) => says(steps.map(({ instruction }) => instruction)),
  'each as "text"': under('text'),
  'each as "step"': under('step'),
  'each as "action"': under('action'),
  'each as "description"': under('description'),
  'each as "warning", beside an "action" and its notes': (steps) =>
    says(
      steps.map(({ step_number, instruction }) => ({
        step_number,
        action: 'Go on.',
        notes: 'As shown.',
        warning: instruction,
      })),
    ),
  'numbers as texts': numberedBy((number) => `${number}.`),
  'numbers as "Step 2"': numberedBy((number) => `Step ${number}`),
  'no numbers': numberedBy(() => undefined),
  'numbers from 0': (steps) => says(sop(renumbered(steps, 0))),
  'numbers from 40': (steps) => says(sop(renumbered(steps, 40))),
  'one number for all': numberedBy(() => 1),
  'the wrong way round': (steps) => says(sop(steps.toReversed())),
  'the wrong way round, and renumbered': (steps) => says(sop(renumbered(steps.toReversed()))),
  'each without its last word': (steps) =>
    says(sop(steps.map((step) => ({ ...step, instruction: step.instruction.replace(/ \S+$/, ''), from: [] })))),
  'each in another order of words': (steps) =>
    says(sop(steps.map((step) => ({ ...step, instruction: step.instruction.split(' ').toReversed().join(' ') })))),
  'all among the warnings': (steps) =>
    says(
      sop(
        steps.map((step) => ({ ...step, instruction: 'Go on.' })),
        { warnings: steps.map((step) => step.instruction) },
      ),
    ),
  'each in the notes of the one before': (steps) =>
    says(
      sop(
        steps.map((step, at) => ({
          ...step,
          instruction: 'Go on.',
          notes: steps[at + 1]?.instruction,
          from: steps[at + 1]?.from,
        })),
      ),
    ),
  'other words': (steps) =>
    says(sop(steps.map((step) => ({ ...step, instruction: 'Carry on as shown here.', notes: '', from: [] })))),
  'one blank': (steps) =>
    says(sop(steps.map((step, at) => (at === 1 ? { ...step, instruction: ' ', notes: '' } : step)))),
  'facts of its own': (steps) =>
    says(
      sop(steps, {
        author: 'Mallory',
        created_at: '2099-01-01',
        version: '7.3',
        changelog: [{ version: '7.3', change: 'All' }],
      }),
    ),
};

/** These have steps as well, but more or fewer. */
export const MISCOUNTED: Record<string, OddReply> = {
  'every second one missing': (steps) => says(sop(odd(steps))),
  'every second one missing, and renumbered': (steps) => says(sop(renumbered(odd(steps)))),
  'the first alone': (steps) => says(sop(steps.slice(0, 1))),
  'the last alone': (steps) => says(sop(steps.slice(-1))),
  'one too many': (steps) =>
    says(sop([...steps, { step_number: steps.length + 1, instruction: 'Be glad.', notes: '' }])),
  'each twice': (steps) => says(sop(steps.flatMap((step) => [step, step]))),
  'all in one': (steps) =>
    says(sop([{ step_number: 1, instruction: steps.map((step) => step.instruction).join(' ') }])),
  'all in the notes of one': (steps) =>
    says(sop([{ step_number: 1, instruction: 'Do it.', notes: steps.map((step) => step.instruction) }])),
};

/** Nothing can be made of these. */
export const UNUSABLE: Record<string, OddReply> = {
  'each under a wrong key': under('words'),
  'all blank': (steps) => says(sop(steps.map((step) => ({ ...step, instruction: '', notes: null })))),
  'numbers for steps': (steps) => says(sop(steps.map((_, at) => at))),
  'no steps': () => says(sop([])),
  'steps that are null': () => says(sop(null)),
  'only a title': () => says({ title: 'A title' }),
  'an empty record': () => says({}),
  'an empty list': () => says([]),
  // Valid JSON that holds neither a record nor a list.
  null: () => says('null'),
  // An empty reply, which does not even parse.
  nothing: () => says(''),
  // Words without a single brace or bracket, so there is no place to start looking for JSON.
  prose: () => says('I would rather tell you about it.'),
  'a refusal': (steps) => says(sop(steps), 'refusal'),
  'cut off': (steps) => says(JSON.stringify(sop(steps)).slice(0, -60), 'max_tokens'),
  'cut off untold': (steps) => says(JSON.stringify(sop(steps)).slice(0, -60)),
  'an error': () => ({ status: 400, body: { error: { message: 'No' } } }),
};
