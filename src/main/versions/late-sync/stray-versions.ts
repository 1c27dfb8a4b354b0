// When two computers change one archived version before they hear of each other, the sync client keeps the second file
// under a name of its own. No request finds a version there, so it is moved to where one is looked for.

import path from 'node:path';
import { docIdOrNull } from '../../packages/ids.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { moveIntoSlot } from '../lineage/archive.ts';
import type { Store } from '../store.ts';

/** Answers whether it was moved. The caller holds the lineage's lock. */
export async function settleStray(store: Store, file: string, lineageId: string): Promise<boolean> {
  if (!(await detectPackageState(file)).materialized) return false;
  const stray = await store.packages.seePackage(file);
  const id = docIdOrNull(stray.manifest.id);
  if (id === null || id + OSTREL_EXT === path.basename(file) || stray.manifest.lineage_id !== lineageId) return false;
  return (await moveIntoSlot(store, stray)).ok;
}
