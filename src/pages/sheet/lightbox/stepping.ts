// Which step the lightbox shows, and what the keys do with it.

import type { StepView } from '../../../shared/sop-view.ts';
import { ZOOM_STEP } from './view.ts';

export type PictureResolver = (step: StepView) => string | null;

/** By id, for a reload may bring the steps in another order. The index decides between steps that share an id. */
export interface HeldStep {
  id: string;
  index?: number;
}

export type LightboxAction = { type: 'close' | 'prev' | 'next' | 'reset' } | { type: 'zoom'; factor: number };

export function pictureStepIndexes(steps: StepView[], resolveSrc: PictureResolver): number[] {
  return steps.flatMap((step, index) => (!step.is_section_header && resolveSrc(step) ? [index] : []));
}

/** Null when the step is gone or has no picture: the lightbox then closes. */
export function lightboxView(steps: StepView[], pictureIndexes: number[], held: HeldStep) {
  const index =
    steps[held.index ?? -1]?.id === held.id ? (held.index ?? -1) : steps.findIndex(({ id }) => id === held.id);
  const [step, place] = [steps[index], pictureIndexes.indexOf(index)];
  if (!step || place === -1) return null;

  const numbered = steps.filter((one) => !one.is_section_header);
  const neighbour = (at = -1): HeldStep | null => (steps[at] ? { id: steps[at].id, index: at } : null);
  return {
    step,
    index,
    number: step.step_number || numbered.indexOf(step) + 1,
    stepCount: numbered.length,
    position: place + 1,
    count: pictureIndexes.length,
    prev: neighbour(pictureIndexes[place - 1]),
    next: neighbour(pictureIndexes[place + 1]),
  };
}

export type ShownStep = NonNullable<ReturnType<typeof lightboxView>>;

export const ZOOM_IN: LightboxAction = { type: 'zoom', factor: ZOOM_STEP };
export const ZOOM_OUT: LightboxAction = { type: 'zoom', factor: 1 / ZOOM_STEP };

const KEY_ACTIONS = new Map<string, LightboxAction>([
  ['Escape', { type: 'close' }],
  ['ArrowLeft', { type: 'prev' }],
  ['ArrowRight', { type: 'next' }],
  ['0', { type: 'reset' }],
  ['+', ZOOM_IN],
  ['=', ZOOM_IN],
  ['-', ZOOM_OUT],
  ['_', ZOOM_OUT],
]);

/** With a tool open only the arrows are the lightbox's own. */
export function lightboxKeyAction(key: string, hasTool: boolean): LightboxAction | null {
  return hasTool && !key.startsWith('Arrow') ? null : (KEY_ACTIONS.get(key) ?? null);
}
