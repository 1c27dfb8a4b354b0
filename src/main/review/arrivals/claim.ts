// The only exclusion between reviewers on several computers: a file that is created exclusively and carries a token.

import { randomBytes } from 'node:crypto';
import { errorCode } from '../../../shared/errors.ts';
import type { MarkerNote } from '../../../shared/requests/review.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { type ItemPlace, type MarkerDisk, markerPath, readMarker } from './marker-file.ts';
import { cleanName, noteFrom, removeMarker } from './markers.ts';

export const CLAIM_TTL_MS = 10 * 60_000;
const ATTEMPTS = 3;
const CLAIMING = 'claiming the draft';

export interface Claim {
  ok: true;
  stillMine(): Promise<boolean>;
  /** Leaves alone a claim that another reviewer has taken over. */
  release(): Promise<void>;
}

/** An empty file is a claim whose text is about to be written. */
export async function readClaim(disk: MarkerDisk, item: ItemPlace): Promise<MarkerNote | null> {
  const read = await readMarker(disk, markerPath(item, 'claim'));
  if (read.state === 'empty') return { op: 'approve', by: '', at: read.mtimeMs };
  return noteFrom(read.fields, ['approve', 'discard']);
}

/** In both directions, or a clock that is far ahead would block the item for good. */
export const isFresh = ({ at }: MarkerNote, now: number): boolean => Math.abs(now - at) <= CLAIM_TTL_MS;

/** False when the name is taken. A temporary and a rename would not exclude anybody on a disk without hard links. */
async function createClaim({ files, clock }: MarkerDisk, file: string, text: string): Promise<boolean> {
  try {
    await retryBusy(() => files.writeFile(file, text, { flag: 'wx' }), { what: CLAIMING, target: file, clock });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    // A full disk gives the file its name and no text.
    if (errorCode(error) === 'ENOSPC') await files.rm(file, { force: true }).catch(() => {});
    throw error;
  }
}

/** An approval takes over a discard's claim, however fresh. Throws when the claim cannot be written. */
export async function claim(
  disk: MarkerDisk,
  item: ItemPlace,
  { op, by }: { op: 'approve' | 'discard'; by: string },
): Promise<Claim | { ok: false; held: MarkerNote | null }> {
  const file = markerPath(item, 'claim');
  const at = disk.clock.now();
  const token = `${process.pid}-${at}-${randomBytes(6).toString('hex')}`;
  const text = JSON.stringify({ op, by: cleanName(by), at, machine: disk.machine, token });

  const stillMine = async () => (await readMarker(disk, file)).fields?.token === token;
  async function release(): Promise<void> {
    if (await stillMine()) await removeMarker(disk, file, 'releasing the draft');
  }

  for (let attempt = 0; file !== null && attempt < ATTEMPTS; attempt++) {
    if (await createClaim(disk, file, text)) return { ok: true, stillMine, release };
    const held = await readClaim(disk, item);
    const givesWay = op === 'approve' && held?.op === 'discard';
    if (held && isFresh(held, at) && !givesWay) return { ok: false, held };
    await removeMarker(disk, file, CLAIMING);
  }
  return { ok: false, held: null };
}
