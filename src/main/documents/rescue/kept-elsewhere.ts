// A sync client that lets another file win over ours often keeps ours beside it, or where it lay before a move.
// That save is not lost, and a kept copy of it would only stand in the library twice.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { liesInReview } from '../in-review.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { holdsSave } from '../working/ancestry.ts';
import type { Baseline } from '../working/baseline.ts';

async function packagesIn(folder: string, { files }: DocumentsSurroundings): Promise<string[]> {
  const entries = await files.readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith(OSTREL_EXT))
    .map(({ name }) => path.join(folder, name));
}

const draftsBeside = async (around: DocumentsSurroundings, file: string): Promise<string[]> =>
  liesInReview(file, around.root()) ? packagesIn(path.dirname(file), around) : [];

/** Of two states of one version, the history has the other under an id of its own. */
async function archivedIn(around: DocumentsSurroundings, lineageId: string): Promise<string[]> {
  const folders = isValidDocId(lineageId) ? versionsLineageSourceDirs(around.root(), lineageId) : [];
  return (await Promise.all(folders.map((folder) => packagesIn(folder, around)))).flat();
}

/**
 * Whether a file in the library, or in Review, holds the working folder's last save. Downloads nothing. `now` is the file
 * that stands for the SOP: after a merge, that is another's.
 */
export async function isKeptElsewhere(
  around: DocumentsSurroundings,
  working: StoredManifest,
  { pkgPath }: Baseline,
  now: StoredManifest | null = null,
) {
  const { library, packages } = around;
  await library.index.refresh();
  const lineageIds = new Set([working, now].map((one) => textOr(one?.lineage_id)));
  const files = [...lineageIds].flatMap(library.index.pathsOfLineage);
  for (const lineageId of lineageIds) files.push(...(await archivedIn(around, lineageId)));
  for (const file of [...files, ...(await draftsBeside(around, pkgPath))]) {
    if (!(await detectPackageState(file)).materialized) continue;
    const other = await packages.readManifest(file).catch(() => null);
    if (other && holdsSave({ ...working, lineage_id: other.lineage_id }, other)) return true;
  }
  return false;
}
