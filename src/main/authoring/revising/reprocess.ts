// Builds the fragment of a reprocess: the SOP's own steps, with the words that the model writes for their photos.
// The SOP is unpacked into a folder of the build's own, so that the copy which an editor shows stays as it is.

import { readFile } from 'node:fs/promises';
import { errorCode } from '../../../shared/errors.ts';
import { DEFAULT_GROUP, type StoredStep } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { saysOnlyPicture } from '../../../shared/prompt-kinds.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { BuildContext } from '../../capture/builds/fragments.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { stepImageSources } from '../../packages/step-image.ts';
import { isWritten } from '../../shell/ai/model-sop.ts';
import type { SubmitFrame } from '../../vision/submit-frames.ts';
import type { Workbench } from '../sources/builders.ts';
import type { Fragment } from '../sources/fragment.ts';
import type { AuthoringSurroundings } from '../surroundings.ts';
import { withJoinedFramePaths, withNewWords } from './reprocess-assemble.ts';

const NO_PHOTOS =
  'This SOP has no photos to reprocess. Reprocess rewrites step descriptions from the pictures, so a text-only SOP has nothing to re-read.';

/** The picture that the reader shows, and never the clear one under it. Nothing outside the SOP's own folder is read. */
async function visionImageFor(step: StoredStep, wd: string): Promise<Buffer | null> {
  const framePath = textOr(step.frame_path);
  const [shown] = framePath === '' ? [] : stepImageSources(step, framePath);
  if (shown?.kind === 'inline') return Buffer.from(shown.b64, 'base64');
  return shown && isLexicallyUnder(shown.path, wd) ? readFile(shown.path).catch(() => null) : null;
}

/** A step whose picture cannot be read or decoded counts as one without a photo. */
async function collectPhotos(
  { pictures }: AuthoringSurroundings,
  steps: StoredStep[],
  wd: string,
  signal?: AbortSignal,
) {
  const photos = new Map<StoredStep, Uint8Array>();
  const nullWhenUndecodable = (error: unknown) => (errorCode(error) === 'EPICTURE' ? null : Promise.reject(error));
  for (const step of steps) {
    const shown = await visionImageFor(step, wd);
    const bytes = shown && (await unlessCancelled(signal, pictures.sanitizeImage(shown)).catch(nullWhenUndecodable));
    if (bytes) photos.set(step, bytes);
  }
  return photos;
}

function framesFor(photos: Map<StoredStep, Uint8Array>): SubmitFrame[] {
  return Array.from(photos, ([{ instruction, notes }, png_bytes], index) => ({
    // They have just come out of the decoder.
    index,
    png_bytes,
    trusted_capture: true,
    described: [textOr(instruction), textOr(notes)].filter((text) => text && !saysOnlyPicture(text)).join('\n'),
  }));
}

export async function buildReprocessFragment(
  around: AuthoringSurroundings,
  pkg: string,
  { signal }: BuildContext,
  { makeFolder }: Workbench,
): Promise<Fragment | Failure> {
  const wd = await makeFolder();
  const { doc, slug } = await around.packages.openPackage(pkg, wd);
  const originalSteps = withJoinedFramePaths(doc);
  const photos = await collectPhotos(around, originalSteps, wd, signal);
  if (photos.size === 0) return failure(NO_PHOTOS);

  const written = await around.vision.describePictures(framesFor(photos), signal);
  const words = new Map([...photos.keys()].map((step, at) => [step, written.steps[at]]));
  const steps = originalSteps.map((step) => withNewWords(step, words.get(step)));
  const rewritten = written.steps.filter(isWritten).length;
  around.log(`[reprocess] ${slug}: ${photos.size} photo(s) re-read — ${rewritten} step(s) regenerated`);

  // Only the words of the steps were to change: what somebody wrote or chose beside them stays.
  const { overview, category } = written.details;
  const details = {
    overview: textOr(doc.overview).trim() ? undefined : overview,
    category: doc.category && doc.category !== DEFAULT_GROUP ? undefined : category,
  };
  return { ok: true, wd, document: { steps, original_frames: doc.original_frames, frames_dir: '', ...details } };
}
