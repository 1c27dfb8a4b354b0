// The picture of every step, ready for any writer: chosen as the reader chooses it, cleaned, framed and marked.
// A picture that fails anywhere on that way is left out. It never goes out showing more than its author meant it to.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { framingOf } from '../../../shared/framing.ts';
import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { listOf } from '../../../shared/plain.ts';
import { stopIfCancelled } from '../../kit/cancelled.ts';
import type { Files } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { confinedRealFile } from '../../kit/path-confine.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { resolveStepFramePaths, stepImageSources } from '../../packages/step-image.ts';
import type { ExportJob } from '../export-jobs.ts';
import type { Workshop } from '../workshop/workshop.ts';

export interface PictureDeps {
  sanitizeImage(bytes: Uint8Array): Promise<Uint8Array>;
  /** Cleans ahead, and tells the main window how far it is. */
  prewarm(pictures: Uint8Array[], signal: AbortSignal): Promise<unknown>;
  workshop: Workshop;
  files: Files;
  log: LogLine;
}

const AT_ONCE = 3;

export function createStepPictures({ sanitizeImage, prewarm, workshop, files, log }: PictureDeps) {
  function leaveOut(position: number, reason: string): null {
    log(`[export] the picture of entry ${position + 1} is left out: ${reason}`);
    return null;
  }

  async function readUnder(folder: string, file: string): Promise<Uint8Array | null> {
    const found = confinedRealFile(file, folder);
    return found.ok ? files.readFile(found.safePath).catch(() => null) : null;
  }

  async function storedPicture(step: StoredStep, position: number, framePath: string, wd: string) {
    const sources = step.is_section_header ? [] : stepImageSources(step, framePath);
    for (const source of sources) {
      if (source.kind === 'inline') return Buffer.from(source.b64, 'base64');
      const bytes = await readUnder(wd, source.path);
      if (bytes) return bytes;
      // The pictures behind an edited one may show what the edit hid.
      if (source.kind === 'edited') break;
    }
    return sources.length > 0 ? leaveOut(position, 'its file cannot be read') : null;
  }

  /** A decoder that cannot run at all says nothing about the picture: the file would only seem to be whole. */
  function cleaned(stored: Uint8Array, position: number): Promise<Uint8Array | null> {
    return sanitizeImage(stored).catch((error: unknown) => {
      if (errorCode(error) === 'EPICTURE') return leaveOut(position, errorMessage(error));
      throw new Error('The pictures could not be prepared. Try again.', { cause: error });
    });
  }

  function framed(clean: Uint8Array, { crop_hint, annotations }: StoredStep, position: number, lang: string) {
    const marks = listOf(annotations);
    return workshop.run('framePicture', clean, crop_hint, marks, lang).catch((error: unknown) => {
      if (errorCode(error) === 'EWORKSHOP') throw error;
      return framingOf(crop_hint) || marks.length > 0 ? leaveOut(position, errorMessage(error)) : clean;
    });
  }

  /** One entry for each of `stepsOf(doc)`: numbers may repeat or be missing, so pictures go by position. */
  return async function stepPictures(
    doc: StoredManifest,
    wd: string,
    lang: string,
    { signal, tell }: ExportJob,
  ): Promise<(Uint8Array | null)[]> {
    const steps = stepsOf(doc);
    const framePaths = resolveStepFramePaths({ ...doc, steps });
    const found = await sideBySide([...steps.entries()], AT_ONCE, async ([position, step]) => {
      return { position, step, stored: await storedPicture(step, position, framePaths[position] ?? '', wd) };
    });
    const pictures = found.map(({ stored }) => stored).filter((stored) => stored !== null);
    await prewarm(pictures, signal);
    let done = 0;
    return sideBySide(found, AT_ONCE, async ({ position, step, stored }) => {
      stopIfCancelled(signal);
      const clean = stored && (await cleaned(stored, position));
      const picture = clean && (await framed(clean, step, position, lang));
      if (stored) tell({ stage: 'pictures', done: ++done, total: pictures.length });
      return picture;
    });
  };
}
