// Between two folders of one library: what has been deleted or renamed in the one goes from the other, too. Only whoever
// moves the library asks for it. A folder that was left long ago says nothing about what is gone.

import fs from 'node:fs/promises';
import path from 'node:path';
import { digestOf } from '../../../kit/file-digest.ts';
import { INTERNAL_PARENT } from '../../../kit/internal-folder.ts';
import { confinedRealFile, safeJoinUnder, safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { TMP_SUBDIR } from '../../library-store.ts';
import { copyVerifiedAtomic } from '../../verified-copy.ts';
import { isPeoplesOwn, type Trip } from './bring-along.ts';
import { whyIncomplete } from './source-checks.ts';
import { isGone, keyOf, type SourceWalk } from './source-walk.ts';

type ToTrash = (file: string) => Promise<void>;

/** Where the folder's drive has no Trash, a copy goes into that of the other folder. */
async function recycle(file: string, { fromReal }: Trip, trash: ToTrash): Promise<void> {
  try {
    await trash(file);
  } catch (error) {
    const folder = await safeMkdirpUnderAsync(fromReal, [INTERNAL_PARENT, TMP_SUBDIR]);
    if (!folder) throw error;
    const copy = path.join(folder, path.basename(file));
    await copyVerifiedAtomic(file, copy);
    await trash(copy).finally(() => fs.rm(copy, { force: true }));
    await fs.rm(file);
  }
}

/** Gives up at the first folder that still holds anything. */
async function removeEmptied(root: string, segs: string[], present: ReadonlySet<string>): Promise<void> {
  if (segs.length === 0 || present.has(segs.join('/'))) return;
  await fs.rmdir(path.join(root, ...segs));
  await removeEmptied(root, segs.slice(0, -1), present);
}

/** `walk` is of the folder where things have gone. What somebody has changed in the other one stays there. */
export async function removeGone(walk: SourceWalk, trip: Trip, trash: ToTrash): Promise<void> {
  const { fromReal, toReal, known } = trip;
  if (walk.inCloud.length > 0 || whyIncomplete(walk)) return;
  const present = new Set([...walk.files.map(keyOf), ...walk.dirs.map((segs) => segs.join('/'))]);
  for (const [key, sum] of known) {
    if (present.has(key)) continue;
    const segs = key.split('/');
    const [file, name] = [safeJoinUnder(toReal, segs), segs.at(-1) ?? ''];
    if (!file || !confinedRealFile(file, toReal).ok || (await digestOf(file)) !== sum) continue;
    if (!(await isGone(fromReal, { segs: segs.slice(0, -1), name }))) continue;
    await (isPeoplesOwn(segs) ? recycle(file, trip, trash) : fs.rm(file));
    await removeEmptied(toReal, segs.slice(0, -1), present).catch(() => {});
  }
}
