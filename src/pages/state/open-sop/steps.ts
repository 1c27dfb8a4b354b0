// The open SOP's record and the changes to its list of steps. Nothing here touches its input.

import { WHOLE_PICTURE } from '../../../shared/framing.ts';
import type { DocumentView, PictureFlags, StepView } from '../../../shared/sop-view.ts';

export interface EditorStep extends StepView, PictureFlags {
  /** The quarter turns clockwise that its photo has made since the SOP was opened. Its blurs turn with it. */
  turns?: number;
}

export interface EditorDoc extends DocumentView {
  steps: EditorStep[];
}

export type StepKind = 'text' | 'image' | 'section';

export const removedPhotoPatch = {
  photo_removed: true,
  replaces_photo: false,
  has_screenshot: true,
  image_data: null,
  image_edited: false,
  image_caption: '',
  crop_hint: null,
  frame_path: '',
  edited_path: '',
  annotations: [],
} satisfies Partial<EditorStep>;

/**
 * Says outright that this is another photo. A removal and an upload can travel in one save, and the
 * old file, its framing and its marks must not survive that.
 */
export function newPhotoPatch(dataUrl: string): Partial<EditorStep> {
  return {
    image_data: dataUrl,
    has_screenshot: true,
    photo_removed: false,
    replaces_photo: true,
    crop_hint: { ...WHOLE_PICTURE },
    annotations: [],
  };
}

/** What tells one picture from another; "" for a step without one. */
export function pictureOf(step: EditorStep): string {
  return step.image_data || step.edited_path || step.frame_path;
}

/** Where a step's picture is found, and what the next save must be told of it. */
export function fileOfPicture(step: EditorStep) {
  const { image_data, frame_path, edited_path, image_edited, photo_removed, replaces_photo, blurred } = step;
  return { image_data, frame_path, edited_path, image_edited, photo_removed, replaces_photo, blurred };
}

/** The steps whose picture file is shown no more: the next save drops it from the package. */
export function withLostFiles(before: readonly EditorStep[], after: readonly EditorStep[]): EditorStep[] {
  const stillShows = (step: EditorStep) => (other: EditorStep) =>
    other.id === step.id && pictureOf(other) === pictureOf(step);
  return before.filter(
    (step, at) => step !== after[at] && !step.image_data && pictureOf(step) && !after.some(stillShows(step)),
  );
}

export function newStepId(now: number, random: () => number = Math.random): string {
  return `s${now.toString(36)}${random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}

export function newStep(id: string, kind: StepKind): EditorStep {
  return {
    id,
    step_number: null,
    instruction: '',
    notes: '',
    image_caption: '',
    frame_path: '',
    image_data: null,
    image_edited: false,
    crop_hint: null,
    annotations: [],
    has_screenshot: kind === 'image',
    is_section_header: kind === 'section',
  };
}

/** Steps whose number stays are the very same records, so their rows are not drawn again. */
function renumberSteps(steps: EditorStep[]): EditorStep[] {
  let count = 0;
  return steps.map((step) => {
    const number = step.is_section_header ? null : ++count;
    return (step.step_number || null) === number ? step : { ...step, step_number: number };
  });
}

/** The step's place, or −1. `hint` decides between steps that share an id, as in files merged by hand. */
export function stepIndex(steps: EditorStep[], stepId: string, hint?: number): number {
  if (hint !== undefined && steps[hint]?.id === stepId) return hint;
  return steps.findIndex((step) => step.id === stepId);
}

export function withStepInserted(steps: EditorStep[], afterIndex: number, step: EditorStep): EditorStep[] {
  return renumberSteps(steps.toSpliced(afterIndex + 1, 0, step));
}

export function withStepDeleted(steps: EditorStep[], index: number): EditorStep[] {
  return renumberSteps(steps.toSpliced(index, 1));
}

/** Null when there is no such move. */
export function withStepMoved(steps: EditorStep[], from: number, to: number): EditorStep[] | null {
  const step = steps[from];
  if (!step || !steps[to] || from === to) return null;
  return renumberSteps(steps.toSpliced(from, 1).toSpliced(to, 0, step));
}
