// The texts that a person writes on a step. Saving, checking, comparing, translating and blurring all go by this list.

import { textOr, type Untested } from './plain.ts';
import type { StepView } from './sop-view.ts';

type NotWritten = 'id' | 'frame_path' | 'edited_path' | 'image_data';
type TextField = { [K in keyof StepView]-?: string extends StepView[K] ? K : never }[keyof StepView];
export type StepText = Exclude<TextField, NotWritten>;
export type StepTexts = Pick<StepView, StepText>;

/** The build fails here while a text of `StepView` is missing. Those that a step need not have stay absent. */
const PRESENCE: { readonly [K in StepText]: undefined extends StepView[K] ? 'optional' : 'always' } = {
  instruction: 'always',
  notes: 'always',
  image_caption: 'always',
  heading: 'optional',
};

export const STEP_TEXTS = Object.keys(PRESENCE) as readonly StepText[];

export function stepTexts(
  step: Untested<StepTexts>,
  textOf: (field: StepText) => string = (field) => textOr(step[field]),
): StepTexts {
  const held = STEP_TEXTS.filter((field) => PRESENCE[field] === 'always' || typeof step[field] === 'string');
  return Object.fromEntries(held.map((field) => [field, textOf(field)])) as StepTexts;
}
