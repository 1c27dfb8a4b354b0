// Gives the pictures of imported documents to the steps that the model wrote, and writes them as frames.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { framesOf, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { markerNumbersIn, withoutMarkers } from '../../../shared/picture-markers.ts';
import { integerOrNull, listOf, textOr } from '../../../shared/plain.ts';
import { diskFiles } from '../../kit/files.ts';
import { FRAMES_DIR } from '../../packages/package-limits.ts';
import { extForImageMime } from '../../packages/step-image.ts';
import type { ImportedImage } from './import-records.ts';
import { unmatchedWarning } from './import-warnings.ts';

export type StepPictures = Map<StoredStep, ImportedImage>;

/** Takes the markers out of the step's texts and answers the number of the first. */
function takeMarker(step: StoredStep): number | undefined {
  const [instruction, notes] = [textOr(step.instruction), textOr(step.notes)];
  const [first] = markerNumbersIn(`${instruction} ${notes}`);
  if (first !== undefined)
    Object.assign(step, { instruction: withoutMarkers(instruction), notes: withoutMarkers(notes) });
  return first;
}

/** By marker first; what is left goes in order to the steps without a picture, and the rest is warned of. */
export function attachDocxImages(document: StoredManifest, images: readonly ImportedImage[]) {
  const byIndex = new Map<number | undefined, ImportedImage>(images.map((image) => [image.index, image]));
  const attached: StepPictures = new Map();
  const steps = stepsOf(document);
  for (const step of steps) {
    const image = byIndex.get(takeMarker(step));
    if (image) attached.set(step, image);
  }

  const used = new Set(attached.values());
  const left = images.filter((image) => !used.has(image)).sort((a, b) => a.index - b.index);
  for (const step of steps.filter((one) => !attached.has(one) && one.has_screenshot !== true)) {
    const image = left.shift();
    if (image) attached.set(step, image);
  }
  if (left.length > 0) document.warnings = [...listOf(document.warnings), unmatchedWarning(left.length)];
  return { attached, unmatched: left.length };
}

export async function materializeImportedImages(
  document: StoredManifest,
  attached: StepPictures,
  wd: string,
  files = diskFiles,
): Promise<void> {
  const frames = framesOf(document);
  await files.mkdir(path.join(wd, FRAMES_DIR), { recursive: true });
  for (const step of stepsOf(document)) {
    const image = attached.get(step);
    if (!image) continue;
    const digest = createHash('sha256').update(image.imageBytes).digest('hex').slice(0, 12);
    const number = integerOrNull(step.step_number) ?? frames.length + 1;
    const file = path.join(wd, FRAMES_DIR, `import_${number}_${digest}${extForImageMime(image.contentType)}`);
    await files.writeFile(file, image.imageBytes);
    Object.assign(step, { frame_path: file, has_screenshot: true });
    frames.push({ step_number: step.step_number, original_path: file, media_type: image.contentType });
  }
  document.original_frames = frames;
}
