// A reprocess has the text of every photo step written anew from its photo. These rules join the steps with their
// photos, and with their new words.

import { counted } from '../../../shared/counted.ts';
import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { resolveStepFramePaths } from '../../packages/step-image.ts';
import { isWritten, type ModelStep } from '../../shell/ai/model-sop.ts';

/** Older files join a step to its picture by number or by place, which no longer holds once steps come or go. */
export function withJoinedFramePaths(document: StoredManifest): StoredStep[] {
  const steps = stepsOf(document);
  const found = resolveStepFramePaths({ ...document, steps });
  return steps.map((step, at) => (step.frame_path || !found[at] ? step : { ...step, frame_path: found[at] }));
}

/** The words that the model wrote for a step's photo take the place of its own, which the version before keeps. */
export function withNewWords(step: StoredStep, words: ModelStep | undefined): StoredStep {
  if (!words || !isWritten(words)) return step;
  const { instruction, notes, image_caption } = words;
  return { ...step, instruction, notes, image_caption };
}

export const reprocessChangeText = (changed: number): string =>
  changed > 0
    ? `Regenerated ${counted(changed, 'step description')} from this SOP’s photos.`
    : 'Regenerated the step descriptions from this SOP’s photos; the wording came out unchanged.';
