// Lists everything that a move must carry, exactly enough to tell afterwards whether any of it has changed.

import type { BigIntStats } from 'node:fs';
import path from 'node:path';
import { errorCode } from '../../../../shared/errors.ts';
import { diskFiles, type Files, pathExists } from '../../../kit/files.ts';
import { INTERNAL_PARENT } from '../../../kit/internal-folder.ts';
import { isSafeSegment } from '../../../kit/safe-names.ts';
import { sideBySide } from '../../../kit/side-by-side.ts';
import { blocksZeroMeansDataless } from '../../cloud/sync-state.ts';
import { IDENTITY_BASENAME, identityPath } from '../../identity/identity-file.ts';
import { MOVED_MARKS } from '../../identity/moved-mark.ts';
import { nameBehindStub, OS_CRUFT } from '../../library-names.ts';
import { TMP_SUBDIR } from '../../library-store.ts';

const LOOKS_AT_ONCE = 16;
/** In the hidden folder. */
const STAYS_BEHIND = [TMP_SUBDIR, ...MOVED_MARKS];

export interface WalkedDisk {
  files?: Files;
  platform?: NodeJS.Platform;
}

export interface SourceFile {
  /** The names that lead from the root to the file's folder. */
  segs: string[];
  name: string;
  size: number;
  mtimeMs: number;
  /** Device, inode, size and time: the same as long as it is the same, unchanged file. */
  stamp: string;
}

export interface SourceWalk {
  /** Parents before their children. */
  dirs: string[][];
  files: SourceFile[];
  skipped: {
    segs: string[];
    reason: 'unsafe-name' | 'unreadable' | 'symlink' | 'special-file' | 'unreadable-folder';
  }[];
  inCloud: string[][];
}

export const stampOf = ({ dev, ino, size, mtimeNs }: BigIntStats): string => `${dev}:${ino}:${size}:${mtimeNs}`;

/** Its path below the root, alike on every system. */
export const keyOf = ({ segs, name }: Pick<SourceFile, 'segs' | 'name'>): string => [...segs, name].join('/');

/** By which a folder passes for the library. */
export const isIdentity = (file: SourceFile): boolean => keyOf(file) === `${INTERNAL_PARENT}/${IDENTITY_BASENAME}`;

/** Deleted or renamed. On a drive that was just pulled out everything seems to be, so the library has to be there. */
export const isGone = async (root: string, { segs, name }: Pick<SourceFile, 'segs' | 'name'>): Promise<boolean> =>
  !(await pathExists(path.join(root, ...segs, name))) && (await pathExists(identityPath(root)));

export const totalBytes = (files: SourceFile[]): number => files.reduce((sum, { size }) => sum + size, 0);

export async function walkSource(root: string, disk: WalkedDisk = {}): Promise<SourceWalk> {
  const { files = diskFiles, platform = process.platform } = disk;
  const walk: SourceWalk = { dirs: [], files: [], skipped: [], inCloud: [] };

  /** Null when it can't be had, undefined for what somebody has deleted or renamed since it was listed. */
  const unlessGone = (error: unknown) => (errorCode(error) === 'ENOENT' ? undefined : null);

  async function visit(folder: string[]): Promise<void> {
    const listed = await files.readdir(path.join(root, ...folder)).catch(unlessGone);
    if (listed === undefined && folder.length > 0) return;
    if (!listed) return void walk.skipped.push({ segs: folder, reason: 'unreadable-folder' });
    const isInternal = folder.length === 1 && folder[0] === INTERNAL_PARENT;
    // What the system leaves in every folder is in the new one, too, and would stop the move there.
    const isCarried = (name: string) => !(isInternal && STAYS_BEHIND.includes(name)) && !OS_CRUFT.includes(name);
    const names = listed.filter(isCarried).sort((a, b) => a.localeCompare(b));
    const look = (name: string) => files.lstat(path.join(root, ...folder, name), { bigint: true }).catch(unlessGone);
    const statuses = await sideBySide(names, LOOKS_AT_ONCE, look);

    for (const [at, name] of names.entries()) {
      const [segs, found] = [[...folder, name], statuses[at]];
      if (found === undefined) continue;
      if (!isSafeSegment(name)) walk.skipped.push({ segs, reason: 'unsafe-name' });
      else if (!found) walk.skipped.push({ segs, reason: 'unreadable' });
      else if (found.isFile()) noteFile(folder, name, found);
      else if (!found.isDirectory())
        walk.skipped.push({ segs, reason: found.isSymbolicLink() ? 'symlink' : 'special-file' });
      else {
        walk.dirs.push(segs);
        await visit(segs);
      }
    }
  }

  function noteFile(segs: string[], name: string, found: BigIntStats): void {
    const size = Number(found.size);
    if (nameBehindStub(name) || blocksZeroMeansDataless(platform, size, Number(found.blocks))) {
      walk.inCloud.push([...segs, name]);
    } else walk.files.push({ segs, name, size, mtimeMs: Number(found.mtimeMs), stamp: stampOf(found) });
  }

  await visit([]);
  return walk;
}

/** Whether a later walk found all that the earlier one carried, unchanged, and nothing else. */
export function isSourceUnchanged(earlier: Pick<SourceWalk, 'dirs' | 'files'>, later: SourceWalk): boolean {
  const contents = ({ dirs, files }: typeof earlier) =>
    new Set([...dirs.map((segs) => segs.join('/')), ...files.map((file) => `${keyOf(file)}/${file.stamp}`)]);
  const isWhole = later.skipped.length === 0 && later.inCloud.length === 0;
  return isWhole && contents(earlier).symmetricDifference(contents(later)).size === 0;
}
