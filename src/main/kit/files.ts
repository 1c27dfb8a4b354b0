// The file system as a collaborator, so that tests can make the disk fail, fill up or stand still.

import fs from 'node:fs/promises';

export type Files = typeof fs;

export const diskFiles: Files = fs;

/** Whether anything lies at the path. A link counts, wherever it points. */
export function pathExists(path: string, files: Files = diskFiles): Promise<boolean> {
  return files.lstat(path).then(
    () => true,
    () => false,
  );
}
