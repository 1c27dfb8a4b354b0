// Removes what a move has made at its destination, never through a link and never what has come there since.

import path from 'node:path';
import { errorCode } from '../../../../shared/errors.ts';
import type { Files } from '../../../kit/files.ts';
import { confinedRealDirAsync } from '../../../kit/path-confine.ts';
import { sideBySide } from '../../../kit/side-by-side.ts';

/** Whoever tries a move again waits for it, perhaps on a slow share. */
const FILES_AT_ONCE = 16;

/** Whole paths below the real target, in the order in which they were made. */
export interface MadeThings {
  files: string[];
  folders: string[];
}

/**
 * The newest first: the identity file goes before anything that it vouches for. Gives the number of files that stayed.
 * `remove` answers whether the file is out of the way.
 */
export async function takeBack(
  { files: made, folders }: MadeThings,
  targetReal: string,
  files: Files,
  remove = async (file: string): Promise<boolean> => {
    if ((await files.lstat(file)).isFile()) await files.unlink(file);
    return true;
  },
) {
  let stayed = 0;

  async function removeFile(file: string): Promise<void> {
    // Out of reach, or behind a link that somebody put there.
    if (!(await confinedRealDirAsync(targetReal, path.dirname(file))) || !(await remove(file))) stayed++;
  }

  const removeOrCount = (file: string) =>
    removeFile(file).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') stayed++;
    });
  const [newest, ...others] = made.toReversed();
  if (newest) await removeOrCount(newest);
  await sideBySide(others, FILES_AT_ONCE, removeOrCount);
  for (const folder of folders.toReversed()) {
    if ((await files.realpath(folder).catch(() => null)) === folder) await files.rmdir(folder).catch(() => {});
  }
  return stayed;
}
