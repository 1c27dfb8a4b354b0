// A reprocess has the text of every photo step written anew from its photo. These rules join the steps with their
// photos, and with their new words.

import { counted } from '../../../shared/counted.ts';
import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { resolveStepFramePaths } from '../../packages/step-image.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';

/** Older files join a step to its picture by number or by place, which no longer holds once steps come or go. */
export function withJoinedFramePaths(document: StoredManifest): StoredStep[] {
  const steps = stepsOf(document);
  const found = resolveStepFramePaths({ ...document, steps });
  return steps.map((step, at) => (step.frame_path || !found[at] ? step : { ...step, frame_path: found[at] }));
}

/**
 * `words` are those that the model wrote for the photo of a step. Notes that a step has stay: they say what no photo
 * shows, and the model was told not to repeat them. An empty text wipes nothing.
 */
export function withNewWords(step: StoredStep, words: ModelStep | null | undefined): StoredStep {
  if (!words) return step;
  const notes = [textOr(step.notes), words.notes].filter((text) => text.trim() !== '').join('\n');
  return { ...step, instruction: words.instruction, notes, image_caption: words.image_caption || step.image_caption };
}

export const reprocessChangeText = (changed: number): string =>
  changed > 0
    ? `Regenerated ${counted(changed, 'step description')} from this SOP’s photos.`
    : 'Regenerated the step descriptions from this SOP’s photos; the wording came out unchanged.';
