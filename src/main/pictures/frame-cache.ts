// The one door for pictures from outside: each is decoded where it can do no harm and encoded anew, and only once.

import { open, readFile } from 'node:fs/promises';
import { errorMessage } from '../../shared/errors.ts';
import { stopIfCancelled } from '../kit/cancelled.ts';
import { digestOfBytes } from '../kit/file-digest.ts';
import { createLocks } from '../kit/locks.ts';
import type { LogLine } from '../kit/log-file.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { createCacheFolder } from './cache-folder.ts';
import { pixelsToUnpack, sniffImageType } from './picture-type.ts';
import { type Decode, type DecodeOptions, NOT_ACCEPTED, pictureError, reencode } from './pixels.ts';

export const CACHE_DIRNAME = 'frame-cache';
const CACHE_MAX_BYTES = 2 ** 30;
const CLEANED_AT_ONCE = 4;
/** A window stands still over many pictures that are larger. */
const MOST_PIXELS_SHOWN = 40_000_000;
const REDUCED_SIDE = 4000;

const reducedKey = (key: string) => `${key}-reduced.jpg`;

export interface FrameCacheDeps {
  dir: string;
  decode: Decode;
  progress(report: { done: number; total: number }): void;
  print: LogLine;
  maxBytes?: number;
}

export type Pictures = ReturnType<typeof createFrameCache>;

export function createFrameCache({ dir, decode, progress, print, maxBytes = CACHE_MAX_BYTES }: FrameCacheDeps) {
  const folder = createCacheFolder(dir, maxBytes);
  const underWay = new Map<string, Promise<Buffer>>();
  const reducing = createLocks();
  let generation = 0;

  async function findOrClean(bytes: Uint8Array, key: string, began: number, options: DecodeOptions): Promise<Buffer> {
    const kept = await folder.read(key);
    if (kept) return kept;
    const clean = await reencode(bytes, sniffImageType(bytes) === 'jpeg' ? 'jpeg' : 'png', { ...options, decode });
    const cleanKey = await digestOfBytes(clean);
    // Whoever has signed out meanwhile must not find their pictures back in the folder.
    if (began !== generation) return clean;
    await folder
      .store(key, cleanKey, clean)
      .catch((error) => print(`[frame-cache] could not store a clean image: ${errorMessage(error)}`));
    return clean;
  }

  /** A JPEG stays one; all else becomes a PNG. `pictureSentence` words the failures. */
  async function sanitizeImage(bytes: Uint8Array, options: DecodeOptions = {}): Promise<Buffer> {
    if (!sniffImageType(bytes)) throw pictureError(NOT_ACCEPTED);
    const began = generation;
    const key = await digestOfBytes(bytes);
    const cleaning = underWay.get(key) ?? findOrClean(bytes, key, began, options).finally(() => underWay.delete(key));
    underWay.set(key, cleaning);
    return cleaning;
  }

  /** Cleans ahead what is not clean yet, and reports its progress. Failures show when the picture is asked for. */
  async function prewarm(pictures: readonly Uint8Array[], signal?: AbortSignal): Promise<void> {
    const work = new Map<string, Uint8Array>();
    for (const bytes of pictures.filter(({ length }) => length > 0)) {
      const key = await digestOfBytes(bytes);
      if (!(await folder.has(key))) work.set(key, bytes);
    }
    let done = 0;
    await sideBySide([...work.values()], CLEANED_AT_ONCE, async (bytes) => {
      stopIfCancelled(signal);
      await sanitizeImage(bytes).catch(() => {});
      progress({ done: ++done, total: work.size });
    });
  }

  async function clearCache(): Promise<void> {
    generation++;
    await folder.clear().catch((error) => print(`[frame-cache] could not clear: ${errorMessage(error)}`));
  }

  /** Drops the cleaned copy of the picture whose bytes have this SHA-256. */
  async function forget(key: string): Promise<void> {
    const kept = await folder.read(key);
    await folder.remove(new Set([reducedKey(key), ...(kept ? [key, await digestOfBytes(kept)] : [])]));
  }

  /** The file itself, or a smaller copy of a picture that is too large for a page. */
  async function fileToShow(file: string): Promise<string> {
    const began = generation;
    await using opened = await open(file);
    const { buffer } = await opened.read(Buffer.alloc(32), 0, 32, 0);
    if (pixelsToUnpack(buffer) <= MOST_PIXELS_SHOWN) return file;
    const bytes = await opened.readFile();
    const key = reducedKey(await digestOfBytes(bytes));
    // It takes seconds, and an SOP that is opened anew asks again.
    return reducing.run(key, async () => {
      if (await folder.has(key)) return folder.fileOf(key);
      const reduced = await reencode(bytes, 'jpeg', { decode, longestSide: REDUCED_SIDE });
      if (began === generation) await folder.store(key, key, reduced);
      return folder.fileOf(key);
    });
  }

  return {
    forget,
    fileToShow,
    sanitizeImage,
    prewarm,
    clearCache,
    readCleanImage: async (file: string) => sanitizeImage(await readFile(file)),
    /** For a picture that must be a PNG whatever it was. It is not kept. */
    reencodePng: (bytes: Uint8Array, options?: DecodeOptions) => reencode(bytes, 'png', { ...options, decode }),
  };
}
