// The files of a lineage's earlier versions.

import { filesIn } from '../library/listing/library-walk.ts';
import { isValidDocId } from '../packages/ids.ts';
import { entriesOrNone } from '../storage/cloud/cloud-entries.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../storage/library-store.ts';

/**
 * Gathers the absolute paths of a lineage's package files from each of its version folders. An
 * invalid id gives an empty list, and is turned down before any path is built from it.
 */
export async function listArchived(root: string, lineageId: string): Promise<string[]> {
  const files: string[] = [];
  for (const abs of isValidDocId(lineageId) ? versionsLineageSourceDirs(root, lineageId) : []) {
    files.push(...filesIn({ abs, rel: '', entries: await entriesOrNone(abs) }, OSTREL_EXT).map((file) => file.abs));
  }
  return files;
}
