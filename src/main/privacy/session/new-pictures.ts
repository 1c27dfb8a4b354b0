// A picture that comes with an edit enters the library with the next autosave, long before its blurs are written for good.
// So the file gets it under its covers, and the clear one stays on this computer.

import { readFile } from 'node:fs/promises';
import { isSearching } from '../../../shared/blurs.ts';
import type { Rect } from '../../../shared/rects.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import { blurStill } from '../hatch.ts';
import type { ReadingQueue } from './reading-queue.ts';
import type { SessionState, StepPhoto } from './state.ts';

interface Deps {
  queue: ReadingQueue;
  /** Ends when the session holds the photos that it has been given. */
  photosTaken(): Promise<void>;
  boxesOn(key: string): Rect[];
}

export function createNewPictures(state: SessionState, { queue, photosTaken, boxesOn }: Deps) {
  /** Under which boxes each picture lies in the file, by the beginning of its digest. Every autosave asks for it again. */
  const inFile = new Map<string, { boxes: string; cover: Promise<Buffer> | null }>();
  /** The digests of the pictures that were covered for good here. */
  const finished = new Set<string>();

  /** One picture may be on several steps. */
  const photosOf = (digest: string) =>
    [...state.photos.values()].filter((photo) => state.brought.has(photo.digest) && photo.digest.startsWith(digest));
  const boxesOf = (photos: StepPhoto[]) => photos.flatMap(({ key }) => boxesOn(key));
  const coverWith = async ({ png }: StepPhoto, boxes: Rect[]) => blurStill(await readFile(png), boxes);

  return {
    noteFinished: async (png: Uint8Array) => void finished.add(await digestOfBytes(png)),

    /** Null for a picture that the file may show as it is. */
    async coverOf(digest: string): Promise<Buffer | null> {
      const active = state.blurs.filter(({ on }) => on);
      if ([...finished].some((one) => one.startsWith(digest))) return null;
      if (active.length > 0) {
        if (photosOf(digest).length === 0) await photosTaken();
        if (active.some(isSearching)) await queue.untilRead(photosOf(digest).map(({ key }) => key));
      }
      // The save fails and its edit is kept: without the session, nobody knows what this picture must hide.
      if (state.closed && active.length > 0) throw new Error('the blurs were closed while a picture waited for them');
      const photos = photosOf(digest);
      const boxes = boxesOf(photos);
      const before = inFile.get(digest);
      if (before?.boxes === String(boxes)) return before.cover;
      const cover = photos[0] && boxes.length > 0 ? coverWith(photos[0], boxes) : null;
      inFile.set(digest, { boxes: String(boxes), cover });
      cover?.catch(() => inFile.delete(digest));
      return cover;
    },

    /** The file has it under a cover that is not written for good. */
    mayUncover: (digest: string) => !state.closed && Boolean(inFile.get(digest)?.cover),

    /** The file shows a picture of this edit with other covers than it has now. */
    isFileBehind: () =>
      inFile.entries().some(([digest, { boxes }]) => {
        const photos = photosOf(digest);
        return photos.length > 0 && boxes !== String(boxesOf(photos));
      }),
  };
}
