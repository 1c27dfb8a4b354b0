// The small JSON files beside a held item. Anybody who can write the library can put anything in their place,
// so one is read without following a link, without waiting on a pipe, and only up to a cap.

import { constants } from 'node:fs';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { isRecord, type PlainRecord, parseJson } from '../../../shared/plain.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { Area } from '../surroundings.ts';

export type MarkerDisk = Pick<Area, 'files' | 'clock' | 'machine'>;

/** A held item, by its owner folder and its id or copy token. */
export interface ItemPlace {
  dir: string;
  id: string;
}

export const MARKER_ENDINGS = Object.freeze({
  claim: '.claim',
  waiting: '.waiting.json',
  done: '.done.json',
  hand: '.hand.json',
  folder: '.folder.json',
});

type MarkerKind = keyof typeof MARKER_ENDINGS;

type MarkerRead =
  | { state: 'read'; fields: PlainRecord }
  | { state: 'empty'; mtimeMs: number; fields?: undefined }
  | { state: 'missing' | 'unfit'; fields?: undefined };

const MAX_MARKER_BYTES = 4096;
const WARILY = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Null for an id that may not be part of a path. */
export const markerPath = ({ dir, id }: ItemPlace, kind: MarkerKind): string | null =>
  isValidDocId(id) ? path.join(dir, id + MARKER_ENDINGS[kind]) : null;

export async function readMarker(
  { files }: MarkerDisk,
  file: string | null,
  cap = MAX_MARKER_BYTES,
): Promise<MarkerRead> {
  if (file === null) return { state: 'missing' };
  try {
    await using handle = await files.open(file, WARILY);
    const found = await handle.stat();
    if (!found.isFile() || found.size > cap) return { state: 'unfit' };
    const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(cap + 1), 0, cap + 1, 0);
    if (bytesRead === 0) return { state: 'empty', mtimeMs: found.mtimeMs };
    const fields = bytesRead > cap ? null : parseJson(buffer.toString('utf8', 0, bytesRead));
    return isRecord(fields) ? { state: 'read', fields } : { state: 'unfit' };
  } catch (error) {
    return { state: errorCode(error) === 'ENOENT' ? 'missing' : 'unfit' };
  }
}

export async function writeMarker(
  { files, clock }: MarkerDisk,
  file: string | null,
  fields: PlainRecord,
): Promise<void> {
  if (file !== null)
    await writeFileSafely(file, JSON.stringify(fields), { what: 'saving a review note', files, clock });
}
