// A reprocess has the text of every photo step written anew from its photo. These rules pick the photos, and give the
// new words back to their steps.

import { counted } from '../../../shared/counted.ts';
import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { resolveStepFramePaths } from '../../packages/step-image.ts';

const PROSE_FIELDS = ['instruction', 'notes', 'image_caption'] as const;

type Prose = Partial<Record<(typeof PROSE_FIELDS)[number], string>>;

export interface Rewrite {
  /** The frame path of each photo that the model was shown. */
  framePaths: readonly string[];
  regeneratedSteps: readonly StoredStep[];
  /** For each regenerated step its photo, or null for one that goes beyond them. */
  stepFrameIdx: readonly (number | null)[];
}

/** Older files join a step to its picture by number or by place, which no longer holds once steps come or go. */
export function withJoinedFramePaths(document: StoredManifest): StoredStep[] {
  const steps = stepsOf(document);
  const found = resolveStepFramePaths({ ...document, steps });
  return steps.map((step, at) => (step.frame_path || !found[at] ? step : { ...step, frame_path: found[at] }));
}

/** Only the texts that say something: an empty one must not wipe what a person wrote. */
function regeneratedProse(step: StoredStep): Prose {
  const written = PROSE_FIELDS.filter((field) => textOr(step[field]).trim() !== '');
  return Object.fromEntries(written.map((field) => [field, step[field]]));
}

/** A step without a photo elaborates on the photo before it. */
function pairFramesToProse({ framePaths, regeneratedSteps, stepFrameIdx }: Rewrite) {
  const pairings = new Map<unknown, { prose: Prose; extras: Prose[] }>();
  let current: string | undefined;
  for (const [at, step] of regeneratedSteps.entries()) {
    const own = framePaths[stepFrameIdx[at] ?? -1];
    const prose = regeneratedProse(step);
    current = own ?? current;
    if (own === undefined && prose.instruction) pairings.get(current)?.extras.push(prose);
    if (own !== undefined && !pairings.has(own)) pairings.set(own, { prose, extras: [] });
  }
  return pairings;
}

const elaboration = (prose: Prose): StoredStep => ({
  ...{ notes: '', image_caption: '', ...prose },
  ...{ has_screenshot: false, crop_hint: null, is_section_header: false, annotations: [] },
});

export function reassembleReprocessed(originalSteps: readonly StoredStep[], rewrite: Rewrite) {
  const pairings = pairFramesToProse(rewrite);
  const steps = originalSteps.flatMap((step) => {
    const { prose, extras = [] } = pairings.get(step.frame_path) ?? {};
    return [{ ...step, ...prose }, ...extras.map(elaboration)];
  });
  const regeneratedCount = originalSteps.filter((step) => pairings.has(step.frame_path)).length;
  const keptCount = originalSteps.length - regeneratedCount;
  return { steps, regeneratedCount, keptCount, addedCount: steps.length - originalSteps.length };
}

export const reprocessChangeText = (changed: number): string =>
  changed > 0
    ? `Regenerated ${counted(changed, 'step description')} from this SOP’s photos.`
    : 'Regenerated the step descriptions from this SOP’s photos; the wording came out unchanged.';
