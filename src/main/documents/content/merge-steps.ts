// Lays the steps of an edit over the stored ones. What the page does not know of a step is kept;
// a picture that was blurred, replaced or removed leaves no clear copy behind.

import path from 'node:path';
import { codedError, errorMessage } from '../../../shared/errors.ts';
import { framesOf, type StoredFrame, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import type { StepEdit } from '../../../shared/sop-view.ts';
import { stepTexts } from '../../../shared/step-texts.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { sanitizeBlurStrokes } from '../../packages/blur-strokes.ts';
import { hasEditedImage, INLINE_IMAGE_FIELDS, imageMimeForPath } from '../../packages/step-image.ts';
import { pictureIn } from '../working/working-area.ts';
import { readDataUri, type SentPicture } from './edited-picture.ts';
import { stepIdsOf } from './step-ids.ts';

export interface PictureStore {
  wd: string;
  /** Answers the path of the picture's file. */
  storePicture(picture: SentPicture): Promise<string>;
  log: LogLine;
}

type Edit = Untested<StepEdit>;

interface MergedStep {
  step: StoredStep;
  photo: 'kept' | 'replaced' | 'cleared';
}

/** An edit may blur them all. */
const PICTURES_AT_ONCE = 8;
const OTHER_PICTURES = [...INLINE_IMAGE_FIELDS, 'edited_path', 'annotated_path'];

const hidesOldPicture = (edit: Edit) => edit.blurred === true || edit.replaces_photo === true;

function without(step: StoredStep, keys: readonly string[]): StoredStep {
  return Object.fromEntries(Object.entries(step).filter(([key]) => !keys.includes(key)));
}

function withEditedFields(stored: StoredStep, edit: Edit, wd: string): StoredStep {
  const sentPath = textOr(edit.frame_path);
  const namesAnotherPicture = sentPath !== '' && pictureIn(wd, sentPath) !== stored.frame_path;
  // Without its edited picture, a step that comes back would show what that picture hides.
  const returningPicture = hasEditedImage(stored) ? '' : pictureIn(wd, textOr(edit.edited_path));
  const blur_strokes = sanitizeBlurStrokes(edit.blur_strokes);
  return {
    ...stored,
    ...(textOrNull(edit.id) && { id: edit.id }),
    has_screenshot: Boolean(edit.has_screenshot),
    is_section_header: Boolean(edit.is_section_header),
    ...stepTexts(edit),
    ...(Boolean(edit.crop_hint) && { crop_hint: edit.crop_hint }),
    ...(Boolean(edit.annotations) && { annotations: edit.annotations }),
    ...(namesAnotherPicture && { frame_path: sentPath }),
    ...(returningPicture && { edited_path: returningPicture }),
    ...(blur_strokes && { blur_strokes }),
  };
}

/** Fails when a picture that hides the old one cannot be stored: the package would go on carrying the old one. */
async function withSentPicture(step: StoredStep, edit: Edit, store: PictureStore): Promise<StoredStep> {
  const uri = textOrNull(edit.image_data);
  const picture = uri === null ? null : readDataUri(uri);
  if (!picture) {
    if (uri !== null && hidesOldPicture(edit)) throw codedError('EINVAL', 'a replacing picture has no usable data');
    return step;
  }
  try {
    return { ...without(step, INLINE_IMAGE_FIELDS), edited_path: await store.storePicture(picture) };
  } catch (error) {
    if (hidesOldPicture(edit)) throw error;
    store.log(`[updateDocument] edited image kept inline (file write failed): ${errorMessage(error)}`);
    return { ...without(step, [...INLINE_IMAGE_FIELDS, 'edited_path']), screenshot_b64: picture.base64 };
  }
}

function withPhotoSettled(step: StoredStep, edit: Edit): MergedStep {
  if (edit.photo_removed === true && !edit.frame_path && !edit.image_data) {
    // By its `frame_index` the step would find whichever frame bears that number now.
    const bare = without(step, [...OTHER_PICTURES, 'frame_index']);
    return { photo: 'cleared', step: { ...bare, frame_path: '', crop_hint: null } };
  }
  if (hidesOldPicture(edit) && step.edited_path) {
    const replaced = without(step, ['annotated_path']);
    return { photo: 'replaced', step: step.frame_path ? { ...replaced, frame_path: step.edited_path } : replaced };
  }
  const hasPicture = step.frame_path || OTHER_PICTURES.some((key) => step[key]);
  return { photo: 'kept', step: hasPicture ? step : { ...step, crop_hint: null } };
}

/** The original frames follow the steps; one that no step finds is dropped. */
function framesFor(merged: MergedStep[], stored: StoredFrame[]): StoredFrame[] {
  const nameOf = (file: unknown) => path.basename(textOr(file));
  const by = (keyOf: (frame: StoredFrame) => unknown) => new Map(stored.filter(keyOf).map((one) => [keyOf(one), one]));
  const byStep = by((frame) => frame.step_id);
  const byPath = by((frame) => frame.original_path);
  const byName = by((frame) => nameOf(frame.original_path));

  return merged.flatMap(({ step, photo }) => {
    const found = byStep.get(step.id) ?? byPath.get(step.frame_path) ?? byName.get(nameOf(step.frame_path));
    if (!found || photo === 'cleared') return [];
    const frame = { ...found, step_number: step.step_number, step_id: step.id ?? found.step_id };
    if (photo === 'kept') return { ...frame, original_path: step.frame_path || found.original_path };
    const file = textOr(step.edited_path);
    return { ...frame, original_path: file, display_path: null, media_type: imageMimeForPath(file) };
  });
}

export function storedStepsById(manifest: StoredManifest): Map<unknown, StoredStep> {
  const ids = stepIdsOf(manifest);
  return new Map(stepsOf(manifest).map((step, at) => [ids[at], step]));
}

/** The manifest's new `steps`, and its new `original_frames` when it has any. */
export async function mergeSteps(manifest: StoredManifest, edits: Edit[], store: PictureStore) {
  const stored = storedStepsById(manifest);
  const steps = await sideBySide(edits, PICTURES_AT_ONCE, (edit) =>
    withSentPicture(withEditedFields(stored.get(edit.id) ?? {}, edit, store.wd), edit, store),
  );
  let counted = 0;
  const merged = steps.map((step, at) =>
    withPhotoSettled({ ...step, step_number: step.is_section_header ? null : ++counted }, edits[at] ?? {}),
  );
  const frames = framesOf(manifest);
  return {
    steps: merged.map(({ step }) => step),
    ...(frames.length > 0 && { original_frames: framesFor(merged, frames) }),
  };
}
