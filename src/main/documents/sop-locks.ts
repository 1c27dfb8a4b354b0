// The two locks of a writer, taken in the one order that cannot deadlock: the lineage's, then the working folder's.

import type { Locks } from '../kit/locks.ts';
import type { Resolution } from './resolution.ts';
import type { DocumentsSurroundings } from './surroundings.ts';
import { readBaseline } from './working/baseline.ts';
import type { WorkingFolders } from './working/working-folders.ts';

export type SopLocks = ReturnType<typeof createSopLocks>;

export function createSopLocks(
  { files }: DocumentsSurroundings,
  { lineageLocks, folders, resolution }: { lineageLocks: Locks; folders: WorkingFolders; resolution: Resolution },
) {
  /** The working copy knows the lineage even when the package is gone. An SOP without one is locked by its token. */
  async function keyOf(token: string): Promise<string> {
    const baseline = await readBaseline(folders.of(token), files).catch(() => null);
    return (baseline ? baseline.lineageId : await resolution.lineageOf(token)) ?? token;
  }

  async function run<T>(token: string, work: () => Promise<T>): Promise<T> {
    // Looking the key up in the folder's queue keeps the writers of one token in the order in which they came.
    const key = await folders.locks.run(token, () => keyOf(token));
    return lineageLocks.run(key, () => folders.locks.run(token, work));
  }

  return { run };
}
