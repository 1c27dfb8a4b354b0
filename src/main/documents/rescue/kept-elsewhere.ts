// A sync client that lets another file win over ours often keeps ours beside it, or where it lay before a move.
// That save is not lost, and a kept copy of it would only stand in the library twice.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { liesInReview } from '../in-review.ts';
import type { Surroundings } from '../surroundings.ts';
import { holdsSave } from '../working/ancestry.ts';
import type { Baseline } from '../working/baseline.ts';

async function draftsBeside({ root, files }: Surroundings, file: string): Promise<string[]> {
  if (!liesInReview(file, root())) return [];
  const folder = path.dirname(file);
  const entries = await files.readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith(OSTREL_EXT))
    .map(({ name }) => path.join(folder, name));
}

/** Whether a file in the library, or in Review, holds the working folder's last save. Downloads nothing. */
export async function isKeptElsewhere(around: Surroundings, working: StoredManifest, { pkgPath }: Baseline) {
  const { library, packages } = around;
  await library.index.refresh();
  for (const file of [
    ...library.index.pathsOfLineage(textOr(working.lineage_id)),
    ...(await draftsBeside(around, pkgPath)),
  ]) {
    if (!(await detectPackageState(file)).materialized) continue;
    const other = await packages.readManifest(file).catch(() => null);
    if (other && holdsSave(working, other)) return true;
  }
  return false;
}
