// Builds the fragment of a reprocess: the SOP's own steps, with the words that the model writes for their photos.
// The SOP is unpacked into a folder of the build's own, so that the copy which an editor shows stays as it is.

import { readFile } from 'node:fs/promises';
import { errorCode } from '../../../shared/errors.ts';
import type { StoredStep } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { BuildContext } from '../../capture/builds/fragments.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { stepImageSources } from '../../packages/step-image.ts';
import type { Workbench } from '../sources/builders.ts';
import type { Fragment } from '../sources/fragment.ts';
import type { Surroundings } from '../surroundings.ts';
import { reassembleReprocessed, withJoinedFramePaths } from './reprocess-assemble.ts';

const NO_PHOTOS =
  'This SOP has no photos to reprocess. Reprocess rewrites step descriptions from the pictures, so a text-only SOP has nothing to re-read.';
const NO_TEXT = 'The AI produced no step text — kept the current version unchanged.';

/** The picture that the reader shows, and never the clear one under it. Nothing outside the SOP's own folder is read. */
async function visionImageFor(step: StoredStep, wd: string): Promise<Buffer | null> {
  const framePath = textOr(step.frame_path);
  const [shown] = framePath === '' ? [] : stepImageSources(step, framePath);
  if (shown?.kind === 'inline') return Buffer.from(shown.b64, 'base64');
  return shown && isLexicallyUnder(shown.path, wd) ? readFile(shown.path).catch(() => null) : null;
}

/** A step whose picture cannot be read or decoded counts as one without a photo. */
async function collectPhotoSteps({ pictures }: Surroundings, steps: StoredStep[], wd: string, signal?: AbortSignal) {
  const photos: { framePath: string; bytes: Uint8Array }[] = [];
  const nullWhenUndecodable = (error: unknown) => (errorCode(error) === 'EPICTURE' ? null : Promise.reject(error));
  for (const step of steps) {
    const shown = await visionImageFor(step, wd);
    const bytes = shown && (await unlessCancelled(signal, pictures.sanitizeImage(shown)).catch(nullWhenUndecodable));
    if (bytes) photos.push({ framePath: textOr(step.frame_path), bytes });
  }
  return photos;
}

export async function buildReprocessFragment(
  around: Surroundings,
  pkg: string,
  { author, department, signal }: BuildContext,
  { makeFolder }: Workbench,
): Promise<Fragment | Failure> {
  const wd = await makeFolder();
  const { doc, slug } = await around.packages.openPackage(pkg, wd);
  const originalSteps = withJoinedFramePaths(doc);
  const photos = await collectPhotoSteps(around, originalSteps, wd, signal);
  if (photos.length === 0) return failure(NO_PHOTOS);

  // They have just come out of the decoder.
  const frames = photos.map(({ bytes }, index) => ({ index, png_bytes: bytes, trusted_capture: true }));
  const outputDir = await makeFolder();
  const session = { author, department, frames, outputDir, signal, kind: 'reprocess' } as const;
  const { document: written, stepFrameIdx } = await around.vision.processSession(session);
  if (!written.steps.some(({ instruction }) => instruction?.trim())) return failure(NO_TEXT);

  const framePaths = photos.map(({ framePath }) => framePath);
  const regeneratedSteps = written.steps.map((step) => ({ ...step }));
  const { steps, ...counts } = reassembleReprocessed(originalSteps, { framePaths, regeneratedSteps, stepFrameIdx });
  around.log(
    `[reprocess] ${slug}: ${photos.length} photo(s) re-read — ${counts.regeneratedCount} step(s) regenerated, ${counts.keptCount} kept verbatim, ${counts.addedCount} elaboration(s) added`,
  );
  const details = { overview: written.overview || undefined, category: written.category };
  return { ok: true, wd, document: { steps, original_frames: doc.original_frames, frames_dir: '', ...details } };
}
