// Whether a library can be moved at all: every file is here and can be read, and its folder is the library's alone.

import os from 'node:os';
import path from 'node:path';
import { counted } from '../../../../shared/counted.ts';
import { failure, type Reply } from '../../../../shared/reply.ts';
import { diskFiles, pathExists } from '../../../kit/files.ts';
import { isLexicallyUnder } from '../../../kit/path-confine.ts';
import { realFolder } from '../../library-bounds.ts';
import { FOLDER_GONE } from '../../storage-root.ts';
import { type SourceWalk, type WalkedDisk, walkSource } from './source-walk.ts';

/**
 * Every field may be left out: the real disk, the running platform and `os.homedir()` then stand
 * in, so a test can hand over its own.
 */
export type Home = WalkedDisk & { homeDir?: string };

const NOT_REMOVABLE =
  'Your library is a top-level folder (such as your home folder, Documents, or a cloud drive itself), which Ostrel won’t remove after a move. Choose “Create a new library here” instead, or move the files yourself.';

const notDownloadedMessage = (count: number): string =>
  `${counted(count, 'file')} in your library ${count === 1 ? 'is' : 'are'} still in the cloud and not on this computer yet. Download the library first (for example, “Keep on this device”), then move it.`;

/** Links and special files hold nothing of the library's; whatever else could not be carried might be an SOP. */
export function whyIncomplete({ skipped }: SourceWalk): string | null {
  // Only the first hindrance in walk order is named, so somebody with several of them meets the
  // next one on the next try.
  const first = skipped.find(({ reason }) => reason !== 'symlink' && reason !== 'special-file');
  if (!first) return null;
  // `segs` is empty when the root itself could not be listed, and there is no name to quote then.
  // For `['Plant', 'a..b']` the text reads “Plant › a..b”.
  const name = first.segs.length > 0 ? `“${first.segs.join(' › ')}”` : 'Your library’s folder';
  return first.reason === 'unsafe-name'
    ? `${name} can’t be moved, because its name holds two dots in a row or a backslash. Rename it, then try again. Nothing was moved.`
    : `${name} can’t be read, so it would be left behind. Check its permissions, then try again. Nothing was moved.`;
}

/**
 * Most cases look at the parent: `~/Library/CloudStorage/Dropbox` counts, while
 * `~/Library/CloudStorage/Dropbox/Plant` does not, because its parent is `Dropbox`. `My Drive`
 * counts wherever it lies, and so does each folder directly in `Shared drives`.
 */
function isCloudDriveRoot(folder: string, home: string): boolean {
  const parent = path.dirname(folder);
  const mobileDocuments = path.join(home, 'Library', 'Mobile Documents');
  if ([path.join(home, 'Library', 'CloudStorage'), mobileDocuments].includes(parent)) return true;
  if (folder === mobileDocuments || path.basename(folder) === 'My Drive') return true;
  return /^(Shared drives$|OneDrive-SharedLibraries-)/.test(path.basename(parent));
}

async function isMountPoint(folder: string, { files = diskFiles }: WalkedDisk): Promise<boolean> {
  // A failed `stat` gives undefined. If one of the two fails, the devices differ and the folder
  // counts as a mount point, which keeps it; if both fail, they are equal and it does not.
  const deviceOf = async (at: string) => (await files.stat(at).catch(() => null))?.dev;
  return (await deviceOf(folder)) !== (await deviceOf(path.dirname(folder)));
}

/** Null when the folder may go to the Trash after a move. */
export async function whyNotRemovable(sourceRoot: string, computer: Home = {}): Promise<string | null> {
  // Both paths are resolved first, since the comparisons below are between plain strings and would
  // miss a home folder that is reached through a link.
  const [folder, home] = await Promise.all([realFolder(sourceRoot), realFolder(computer.homeDir ?? os.homedir())]);
  const [parent, top] = [path.dirname(folder), path.parse(folder).root];
  if (folder === top) return 'filesystem-root';
  // Home comes first: the question is whether it lies in the library's folder, not the other way
  // round.
  if (isLexicallyUnder(home, folder)) return 'home-or-above';
  if (parent === home) return 'top-level-folder';
  if (isCloudDriveRoot(folder, home)) return 'cloud-drive-root';
  // The mount check reads the disk, so it comes last and is skipped when the path alone gives the
  // answer.
  const isDriveTop = parent === top || parent === path.join(top, 'Volumes') || (await isMountPoint(folder, computer));
  return isDriveTop ? 'drive-top-level' : null;
}

/**
 * The order decides which message wins: a missing folder, then files still in the cloud, then a
 * folder that may not be removed, then items that can't be carried. The code from
 * `whyNotRemovable` serves as a yes or no here, with one text for all its cases.
 */
export async function checkMoveAllowed(sourceRoot: string, computer: Home = {}): Promise<Reply> {
  if (!(await pathExists(sourceRoot, computer.files))) return failure(FOLDER_GONE);
  const walk = await walkSource(await realFolder(sourceRoot), computer);
  if (walk.inCloud.length > 0) return failure(notDownloadedMessage(walk.inCloud.length));
  const error = (await whyNotRemovable(sourceRoot, computer)) ? NOT_REMOVABLE : whyIncomplete(walk);
  return error ? failure(error) : { ok: true };
}
