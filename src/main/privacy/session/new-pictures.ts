// A picture that comes with an edit enters the library with the next autosave, long before its blurs are written for good.
// So the file gets it under its covers, and whole under one while these are not known. The clear one stays on this computer.

import { readFile } from 'node:fs/promises';
import type { Rect } from '../../../shared/rects.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import { blurStill, nothingButHatch } from '../hatch.ts';
import { type GivenPhoto, isUncertain, type SessionState, type StepPhoto } from './state.ts';

/** Null while they are not known: then all of the picture is hidden. */
type Hidden = readonly Rect[] | null;

export function createNewPictures(state: SessionState, boxesOn: (key: string) => Rect[]) {
  /** What each picture hides in the file, by its id. Every autosave asks for it again. */
  const inFile = new Map<string, { hidden: string; cover: Promise<Buffer> | null }>();
  /** The digests of the pictures that were covered for good here. */
  const finished = new Set<string>();

  /** Its name is known long before it is open. */
  const isPicture = ({ photo, token }: GivenPhoto, id: string) => (photo?.id ?? state.kin.nameOf(token)) === id;
  /** One picture may be on several steps. */
  const keysOf = (id: string) => [...state.given].flatMap(([key, given]) => (isPicture(given, id) ? [key] : []));
  /** Whoever turns a picture of the file brings nothing new, and a kill would leave it hidden for good. */
  const isNew = (id: string) => state.kin.kinOf(id).every(([kin]) => state.brought.has(kin));

  function hiddenOn(id: string): Hidden {
    const keys = keysOf(id);
    const isBroughtNow = state.blurs.some(({ on }) => on) && state.given.values().some(isUnopenedFromPage);
    if (keys.length === 0) return isBroughtNow && !state.pictures.has(id) ? null : [];
    if (!isNew(id)) return [];
    return keys.some((key) => isUncertain(state, key)) ? null : keys.flatMap(boxesOn);
  }

  async function coverWith(hidden: Hidden, photo: StepPhoto | undefined): Promise<Buffer> {
    return hidden && photo ? blurStill(await readFile(photo.png), hidden) : nothingButHatch(photo);
  }

  return {
    noteFinished: async (png: Uint8Array) => void finished.add(await digestOfBytes(png)),

    /** Null for a picture that the file may show as it is. */
    async coverOf(id: string): Promise<Buffer | null> {
      if ([...finished].some((one) => one.startsWith(id))) return null;
      const hidden = hiddenOn(id);
      const before = inFile.get(id);
      if (before?.hidden === String(hidden)) return before.cover;
      const cover = hidden?.length === 0 ? null : coverWith(hidden, state.pictures.get(id));
      inFile.set(id, { hidden: String(hidden), cover });
      cover?.catch(() => inFile.delete(id));
      return cover;
    },

    /** The file shows a picture of this edit with other covers than it has now. */
    isFileBehind: () =>
      inFile.entries().some(([id, { hidden }]) => keysOf(id).length > 0 && hidden !== String(hiddenOn(id))),
  };
}

const isUnopenedFromPage = ({ item, isTried }: GivenPhoto) => item.isBrought === true && !isTried;
