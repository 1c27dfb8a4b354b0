// Two people write in one draft, and the sync client keeps the second file under the name of a conflict.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { giveOrdinaryName, ordinaryNameFor } from '../../storage/cloud/ordinary-names.ts';
import type { Area } from '../surroundings.ts';
import { copyToken, isPackageName, isPlainFile } from './held-sops.ts';
import { MARKER_ENDINGS } from './marker-file.ts';

/** What people noted on the copy stands under its token, which is made from its name. */
async function moveMarkers({ files }: Area, dir: string, from: string, to: string): Promise<void> {
  for (const ending of Object.values(MARKER_ENDINGS))
    await files
      .rename(path.join(dir, copyToken(from) + ending), path.join(dir, copyToken(to) + ending))
      .catch(() => {});
}

/** Never fails. */
export async function nameDraftCopies(area: Area, dir: string): Promise<void> {
  const names = await area.files.readdir(dir).catch(() => []);
  for (const name of names.filter((each) => isPackageName(each) && ordinaryNameFor(each) !== null)) {
    const file = path.join(dir, name);
    try {
      const place = (await isPlainFile(area, file)) ? await giveOrdinaryName(file, area.files) : null;
      if (place) await moveMarkers(area, dir, stemOfPackage(file), stemOfPackage(place));
    } catch (error) {
      area.log(`a copy of a draft keeps its name for now: ${errorMessage(error)}`);
    }
  }
}
