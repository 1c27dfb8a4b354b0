// Gives the pictures of imported documents to the steps that the model wrote, and writes them as frames.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { framesOf, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { markerNumbersIn, piecesAroundMarkers, withoutMarkers } from '../../../shared/picture-markers.ts';
import { integerOrNull, listOf, textOr } from '../../../shared/plain.ts';
import { isCaption } from '../../../shared/source-lines.ts';
import { diskFiles } from '../../kit/files.ts';
import { FRAMES_DIR } from '../../packages/package-limits.ts';
import { extForImageMime } from '../../packages/step-image.ts';
import type { ImportedImage } from './import-records.ts';
import { unmatchedWarning } from './import-warnings.ts';

export type StepPictures = Map<StoredStep, ImportedImage>;

/** A step, and the number of the picture that it is to show. */
interface Placed {
  step: StoredStep;
  number?: number;
}

const pictureStep = (number?: number, instruction = ''): Placed => ({
  step: { instruction, notes: '', image_caption: '', crop_hint: null, has_screenshot: false },
  number,
});

const addNotes = ({ step }: Placed, text: string) => {
  if (text) step.notes = [textOr(step.notes), text].filter(Boolean).join('\n');
};

/** A caption that follows the marker stays with the picture, where it can be read. Answers the rest of the text. */
function takeCaption(placed: Placed, text: string): string {
  const [first = '', ...others] = text.split('\n');
  if (!isCaption(first)) return text;
  addNotes(placed, first.trim());
  return others.join('\n').trim();
}

/**
 * The step without its markers. It shows the first picture, and each further one gets a step right after it, which
 * takes the text between the two. Markers without a picture are the document's own text, and go as well.
 */
function splitAtPictures(step: StoredStep, hasPicture: (number: number) => boolean): Placed[] {
  const [instruction, caption, notes] = [textOr(step.instruction), textOr(step.image_caption), textOr(step.notes)];
  const inLine = markerNumbersIn(`${instruction}\n${caption}`);
  const inNotes = markerNumbersIn(notes);
  if (inLine.length + inNotes.length === 0) return [{ step }];
  const [before = '', ...after] = piecesAroundMarkers(notes);
  Object.assign(step, { instruction: withoutMarkers(instruction), notes: before });
  if (caption) step.image_caption = withoutMarkers(caption);
  const [first, ...others] = new Set(inLine.filter(hasPicture));
  const placed: Placed[] = [{ step, number: first }, ...others.map((number) => pictureStep(number))];

  let last = placed.at(-1) ?? { step };
  let between = '';
  for (const [at, number] of inNotes.entries()) {
    if (hasPicture(number) && last.number === undefined) last.number = number;
    else if (hasPicture(number) && !placed.some((one) => one.number === number)) {
      last = pictureStep(number, between);
      placed.push(last);
      between = '';
    }
    addNotes(last, between);
    const text = after[at] ?? '';
    const shown = placed.find((one) => one.number === number);
    between = shown ? takeCaption(shown, text) : text;
  }
  addNotes(last, between);
  return placed;
}

/** A picture that no step names follows the one before it. */
function placeAfterOthers(placed: Placed[], { index }: ImportedImage): boolean {
  const known = placed.filter(({ number = 0 }) => number > 0 && number < index);
  const nearest = Math.max(0, ...known.map(({ number = 0 }) => number));
  const at = placed.findLastIndex(({ number }) => number === nearest);
  placed.splice(at === -1 ? placed.length : at + 1, 0, pictureStep(index));
  return at !== -1;
}

/** Gives each picture its step. `unmatched` counts those that only found a place at the end, which is warned of. */
export function attachDocxImages(document: StoredManifest, images: readonly ImportedImage[]) {
  const byIndex = new Map<number | undefined, ImportedImage>(images.map((image) => [image.index, image]));
  const placed = stepsOf(document).flatMap((step) => splitAtPictures(step, (number) => byIndex.has(number)));
  const named = new Set(placed.map(({ number }) => number));
  const left = images.filter(({ index }) => !named.has(index)).sort((a, b) => a.index - b.index);
  const unmatched = left.filter((image) => !placeAfterOthers(placed, image)).length;
  if (unmatched > 0) document.warnings = [...listOf(document.warnings), unmatchedWarning(unmatched)];

  let count = 0;
  document.steps = placed.map(({ step }) =>
    Object.assign(step, { step_number: step.is_section_header ? null : ++count }),
  );
  const attached: StepPictures = new Map();
  for (const { step, number } of placed) {
    const image = byIndex.get(number);
    if (image) attached.set(step, image);
  }
  return { attached, unmatched };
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
