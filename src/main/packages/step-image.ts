// Which picture a step shows. The editor, the exports and the review all ask here, so they never disagree.

import path from 'node:path';
import { framesOf, type Manifest, type Step } from '../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, textOr, textOrNull, type Untested } from '../../shared/plain.ts';

export const INLINE_IMAGE_FIELDS = ['image_data', 'screenshot_b64', 'image_b64'] as const;

export type ImageSource = { kind: 'inline'; b64: string } | { kind: 'edited' | 'annotated' | 'frame'; path: string };

const MIME_BY_ENDING = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
]);

export const imageMimeForPath = (file: string): string =>
  MIME_BY_ENDING.get(path.extname(file).toLowerCase()) ?? 'image/png';

export const extForImageMime = (mime: string): string =>
  MIME_BY_ENDING.entries().find(([, known]) => known === mime.toLowerCase())?.[0] ?? '.png';

const inlineImage = (step: Untested<Step>) =>
  INLINE_IMAGE_FIELDS.map((field) => textOrNull(step[field])).find(Boolean) ?? null;

export const inlineImageB64 = (step: Untested<Step>): string | null =>
  inlineImage(step)?.replace(/^data:[^,]*,/, '') ?? null;

export function inlineImageDataUri(step: Untested<Step>): string | null {
  const inline = inlineImage(step);
  return inline === null || inline.startsWith('data:') ? inline : `data:image/png;base64,${inline}`;
}

export const hasInlineImage = (step: Untested<Step>): boolean => inlineImage(step) !== null;

export const hasEditedImage = (step: Untested<Step>): boolean =>
  hasInlineImage(step) || textOrNull(step.edited_path) !== null;

/** Show the first that can be used. An edited picture hides the captured one for good: it may have been blurred. */
export function stepImageSources(step: Untested<Step>, framePath: string): ImageSource[] {
  const b64 = inlineImageB64(step);
  const files = [
    { kind: 'edited', path: textOr(step.edited_path) },
    { kind: 'annotated', path: textOr(step.annotated_path) },
    { kind: 'frame', path: hasEditedImage(step) ? '' : framePath },
  ] as const;
  const inFiles = files.filter((source) => source.path !== '');
  return b64 ? [{ kind: 'inline', b64 }, ...inFiles] : inFiles;
}

/**
 * The captured picture of each entry of `steps`, or "": its own, else the original frame with its id or number,
 * else, when there are exactly as many frames as steps, the frame at its place.
 */
export function resolveStepFramePaths(document: Untested<Manifest>): string[] {
  const steps = listOf(document.steps);
  const byId = new Map<unknown, string>();
  const byNumber = new Map<unknown, string>();
  const inOrder: string[] = [];
  for (const frame of framesOf(document)) {
    const file = textOr(frame.original_path);
    if (frame.step_id) byId.set(frame.step_id, file);
    if (frame.step_number !== undefined && frame.step_number !== null) byNumber.set(frame.step_number, file);
    if (file) inOrder.push(file);
  }
  const oneToOne = inOrder.length === steps.filter((step) => !fieldsOf<Step>(step).is_section_header).length;

  let place = 0;
  return steps.map((step) => {
    if (!isRecord(step)) return '';
    const named =
      textOr(step.frame_path) || byId.get(step.id) || byNumber.get(step.frame_index ?? step.step_number ?? 0);
    if (step.is_section_header) return named ?? '';
    const file = named || (oneToOne && inOrder[place]) || '';
    if (file) place++;
    return file;
  });
}
