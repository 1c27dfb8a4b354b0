// A file of the library bears a sign of the place where the program has put it. One that somebody has copied still bears
// that of its original, so every computer tells the two apart alike, and none needs a memory of its own.

import { hash } from 'node:crypto';
import path from 'node:path';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';

/** Of the path in the library, without the file's ending. Many names fit so short a sign: this one may be blurred later. */
export const signOfPlace = (place: string): string => hash('sha256', place.normalize().toLowerCase()).slice(0, 4);

/** Nothing for a file that the library does not list: it keeps the sign that it has. */
export function placeFields(root: string | null, file: string): { place?: string } {
  const { dir, name } = path.parse(path.relative(root ?? file, file));
  const segments = [...dir.split(path.sep).filter(Boolean), name];
  return root === null || ['..', INTERNAL_PARENT].includes(segments[0] ?? '')
    ? {}
    : { place: signOfPlace(segments.join('/')) };
}
