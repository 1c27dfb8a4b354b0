// Moves a file or folder where a rename cannot: onto a drive that is mounted inside the library.
// Nothing is removed before all of it is safely copied, and nothing is removed that was not copied.

import path from 'node:path';
import type { Files } from '../../kit/files.ts';
import { type StatSignature, signatureChanged } from '../../storage/cloud/package-integrity.ts';
import { copyVerifiedAtomic } from '../../storage/verified-copy.ts';

interface Copied {
  from: string;
  to: string;
  isFolder: boolean;
  before: StatSignature;
}

/** False when the copy failed; the source is then as it was. Throws when the source cannot be removed. */
export async function moveAcrossVolumes(source: string, target: string, files: Files): Promise<boolean> {
  const copied: Copied[] = [];
  const remove = (entry: string, isFolder: boolean) => (isFolder ? files.rmdir(entry) : files.unlink(entry));

  async function copy(from: string, to: string): Promise<void> {
    const found = await files.lstat(from);
    if (found.isDirectory()) await files.mkdir(to);
    else if (found.isSymbolicLink()) await files.symlink(await files.readlink(from), to);
    else await copyVerifiedAtomic(from, to, { createOnly: true, files });
    copied.push({ from, to, isFolder: found.isDirectory(), before: found });
    if (!found.isDirectory()) return;
    for (const name of await files.readdir(from)) await copy(path.join(from, name), path.join(to, name));
  }

  try {
    await copy(source, target);
    // Copying takes its time, and a colleague's save that landed meanwhile is not in the copy.
    for (const { from, before } of copied) {
      if (signatureChanged(before, await files.lstat(from))) throw new Error('changed while it was copied');
    }
  } catch {
    for (const { to, isFolder } of copied.toReversed()) await remove(to, isFolder).catch(() => {});
    return false;
  }
  for (const { from, isFolder, before } of copied.toReversed()) {
    if (!isFolder && signatureChanged(before, await files.lstat(from))) throw new Error('changed while it was moved');
    await remove(from, isFolder);
  }
  return true;
}
