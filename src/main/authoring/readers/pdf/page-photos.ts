// The photos of a PDF's pages, each with its place, as long as there is room for more.

import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { mediaTypeOf } from '../../../pictures/picture-type.ts';
import type { ElementList } from '../import-records.ts';
import { encodePicture } from './encode-picture.ts';
import { paintedPictures } from './painted-pictures.ts';
import type { Box, Matrix } from './places.ts';
import { describePicture, type PictureTrace } from './read-trace.ts';

export interface Photo extends Box {
  /** Null where it gave no picture, or there was no room for it. */
  bytes: Buffer | null;
  met: PictureTrace;
}

const OBJ_TIMEOUT_MS = 8000;
/** About 7 mm. What is placed smaller is a sign, such as a step's number. */
const SMALLEST_PHOTO = 20;

function resolveImageObject(page: PDFPageProxy, name: string): Promise<unknown> {
  const byName = name.startsWith('g_') ? page.commonObjs : page.objs;
  const store = [page.objs, page.commonObjs].find((one) => one.has(name)) ?? byName;
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const timer = setTimeout(resolve, OBJ_TIMEOUT_MS);
  store.get(name, resolve);
  return promise.finally(() => clearTimeout(timer));
}

const isPhoto = ({ left, right, top, bottom }: Box) => Math.max(right - left, bottom - top) >= SMALLEST_PHOTO;

/** The same picture at the same place of every page is a logo. */
export const nameOfPhoto = ({ left, top, bytes }: Photo): string =>
  `${Math.round(left)} ${Math.round(top)} ${bytes?.length} ${bytes?.subarray(-64, -12).toString('latin1')}`;

/** `room` counts them. A logo that is on every page counts once. */
export function createPhotoReader(room: ElementList) {
  /** By the name of the image object; null for one that gave no picture. */
  const encoded = new Map<string, Buffer | null>();
  const known = new Set<string>();
  const isFull = () => !room.hasRoomFor(1);

  /** `picture` is the name of an image object, or an inline picture itself. */
  async function encodedOf(page: PDFPageProxy, picture: unknown, met: PictureTrace): Promise<Buffer | null> {
    function encode(pixels: unknown): Promise<Buffer | null> {
      met.m = describePicture(pixels);
      met.e = {};
      return encodePicture(pixels, met.e);
    }
    met.p = 1;
    if (typeof picture !== 'string') return encode(picture);
    if (encoded.has(picture)) met.c = 1;
    else {
      encoded.set(picture, null);
      encoded.set(picture, await encode(await resolveImageObject(page, picture)));
    }
    return encoded.get(picture) ?? null;
  }

  /** Undefined for a page that is not looked at, since there is no room left. */
  return async (page: PDFPageProxy, toPage: Matrix): Promise<Photo[] | undefined> => {
    if (isFull()) {
      if (room.skipped() === 0) room.skipPicture();
      return undefined;
    }
    const photos: Photo[] = [];
    for (const { picture, ...box } of (await paintedPictures(page, toPage)).filter(isPhoto)) {
      const met: PictureTrace = typeof picture === 'string' ? { x: 0, n: picture } : { x: 1 };
      const photo: Photo = { ...box, met, bytes: null };
      photos.push(photo);
      if (isFull()) {
        room.skipPicture();
        continue;
      }
      photo.bytes = await encodedOf(page, picture, met).catch(() => null);
      const name = nameOfPhoto(photo);
      if (photo.bytes && !known.has(name)) room.addPicture(photo.bytes, mediaTypeOf(photo.bytes));
      known.add(name);
    }
    return photos;
  };
}
