// Where a version that becomes an SOP of its own is put: beside the SOP that it came from, named after its title.

import path from 'node:path';
import { pathExists } from '../../kit/files.ts';
import { confinedRealDirAsync, realPathOrNull } from '../../kit/path-confine.ts';
import { deriveStem, nextFreeStem } from '../../packages/ids.ts';
import { hasIcloudPlaceholderAsync } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { type Outcome, refuse, type Store } from '../store.ts';
import { NO_ROOT } from './archive.ts';

/**
 * Only works out a path: nothing is created or reserved, so the name is known to be free just at
 * the last look.
 */
export async function freePlaceBeside(
  { root, files }: Store,
  neighbour: string,
  title: string,
): Promise<Outcome<{ file: string }>> {
  const folder = path.dirname(neighbour);
  const realRoot = realPathOrNull(root);
  if (realRoot === null) return NO_ROOT;
  // Comes before the confinement test, where a null is reported as an escape whatever its cause.
  if (realPathOrNull(folder) === null) return refuse('dest', 'Destination folder not found.');
  if ((await confinedRealDirAsync(realRoot, folder)) === null)
    return refuse('escaped', 'Destination escaped the library root.');

  const fileOf = (stem: string) => path.join(folder, stem + OSTREL_EXT);
  // A file that is in the cloud may have only a placeholder here, and its name must count as taken
  // too.
  const isTaken = async (stem: string) =>
    (await pathExists(fileOf(stem), files)) || hasIcloudPlaceholderAsync(fileOf(stem));
  // A title of nothing but spaces trims to an empty string, so 'Untitled' is used.
  const stem = await nextFreeStem(deriveStem(title.trim() || 'Untitled'), isTaken);
  return (await isTaken(stem))
    ? refuse('name-exists', 'Destination name unexpectedly exists.')
    : { ok: true, file: fileOf(stem) };
}
