// The working folder of each token, its lock, and where its saves go once one of them has become a kept copy.

import path from 'node:path';
import { createLocks } from '../../kit/locks.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { openDir } from './working-area.ts';

export type WorkingFolders = ReturnType<typeof createWorkingFolders>;

export function createWorkingFolders({ workingDir, files, clock }: DocumentsSurroundings) {
  const of = (token: string): string => openDir(workingDir, token);
  let made = 0;

  /** What stays behind is cleared at the next start. */
  const remove = (folder: string): Promise<void> => files.rm(folder, { recursive: true, force: true }).catch(() => {});

  /** For an SOP that is being put together. */
  async function makeNewWorkingDir(): Promise<string> {
    const folder = path.join(workingDir, `_new_${process.pid}_${clock.now()}_${++made}`);
    await files.mkdir(folder, { recursive: true });
    return folder;
  }

  return {
    of,
    remove,
    makeNewWorkingDir,
    /** By token. Held by whoever reads, changes, replaces or removes the token's folder. */
    locks: createLocks(),
    /** Token → the id of the kept copy into which its edit went. */
    forkedSessions: new Map<string, string>(),
  };
}
