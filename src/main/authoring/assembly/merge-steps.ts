// Every road that puts new content into an SOP ends here: the fragment's steps are appended, inserted or put in place
// of the SOP's own. Neither document is changed.

import { randomUUID } from 'node:crypto';
import { framesOf, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { finiteOrNull, isRecord, listOf, textOr } from '../../../shared/plain.ts';
import { isImportWarning } from '../readers/import-warnings.ts';

export type MergeMode = 'append' | 'insert' | 'replace';

export interface MergeOptions {
  mode?: MergeMode;
  /** For "insert": the place in the step list, section headers included. Without one the steps go to the end. */
  index?: number | null;
  /** The fragment's steps are the SOP's own, rewritten: they keep every field but the id. */
  ownSteps?: boolean;
}

export interface MergeResult {
  doc: StoredManifest;
  addedCount: number;
  /** The number of the last step before the new ones; 0 when there is none. */
  afterStepNumber: number;
  replaced: boolean;
}

const PICTURE_FIELDS = ['frame_path', 'screenshot_b64', 'image_b64', 'edited_path'] as const;

export function normalizeFragmentStep(step: StoredStep): StoredStep {
  const pictures = PICTURE_FIELDS.filter((field) => step[field]).map((field) => [field, step[field]]);
  return {
    id: randomUUID(),
    step_number: 0,
    instruction: textOr(step.instruction),
    notes: textOr(step.notes),
    image_caption: textOr(step.image_caption),
    has_screenshot: typeof step.has_screenshot === 'boolean' ? step.has_screenshot : pictures.length > 0,
    crop_hint: isRecord(step.crop_hint) ? step.crop_hint : null,
    is_section_header: Boolean(step.is_section_header),
    annotations: listOf(step.annotations),
    ...Object.fromEntries(pictures),
  };
}

function renumbered(steps: StoredStep[]): StoredStep[] {
  let number = 0;
  return steps.map((step) => ({ ...step, step_number: step.is_section_header ? null : ++number }));
}

/** The picture entries of the steps, in their order. Of two entries for one file the later counts. */
export function framesOfSteps(steps: StoredStep[], documents: StoredManifest[]) {
  const byPath = new Map(documents.flatMap(framesOf).map((frame) => [frame.original_path, frame]));
  return steps.flatMap((step) => {
    const frame = step.frame_path ? byPath.get(step.frame_path) : undefined;
    return frame ? { ...frame, step_number: step.step_number } : [];
  });
}

export function mergeSteps(target: StoredManifest, fragment: StoredManifest, options: MergeOptions = {}): MergeResult {
  const replaced = options.mode === 'replace';
  const kept = replaced ? [] : stepsOf(target);
  const added = stepsOf(fragment).map((step) =>
    options.ownSteps ? { ...step, id: randomUUID() } : normalizeFragmentStep(step),
  );
  const index = options.mode === 'insert' ? finiteOrNull(options.index) : null;
  const point = Math.max(0, Math.trunc(index ?? kept.length));
  const steps = renumbered([...kept.slice(0, point), ...added, ...kept.slice(point)]);
  const warnings = [...new Set([...listOf(target.warnings), ...listOf(fragment.warnings).filter(isImportWarning)])];
  const doc = {
    ...target,
    ...(warnings.length > 0 && { warnings }),
    steps,
    original_frames: framesOfSteps(steps, replaced ? [fragment] : [target, fragment]),
    frames_dir: (!replaced && target.frames_dir) || fragment.frames_dir || '',
  };
  const before = kept.slice(0, point).findLast((step) => !step.is_section_header);
  return { doc, addedCount: added.length, afterStepNumber: finiteOrNull(before?.step_number) ?? 0, replaced };
}
