// macOS takes synced files off the disk when it wants room. The user is told once for each library
// to keep its folder downloaded.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { listOf } from '../../shared/plain.ts';
import type { ReplyOf } from '../../shared/requests/declared.ts';
import { createStateFile } from '../kit/state-file.ts';
import { syncedFolder } from '../storage/cloud/synced-folder.ts';

const RECORD_NAME = 'keep-downloaded-noted.json';
const ROOTS_REMEMBERED = 200;

export async function keepDownloadedNote(library: {
  root: string;
  isDefault: boolean;
  userDataDir: string;
  platform: NodeJS.Platform;
}): Promise<ReplyOf<'library-keep-downloaded-note'>> {
  const { root, isDefault, userDataDir, platform } = library;
  if (platform !== 'darwin' || isDefault || !syncedFolder(root, { platform }).synced) return { show: false };

  const record = createStateFile(path.join(userDataDir, RECORD_NAME), { read: listOf });
  const noted = record.get().filter((key) => typeof key === 'string');
  const key = createHash('sha256').update(path.resolve(root)).digest('hex').slice(0, 32);
  if (noted.includes(key)) return { show: false };

  // A failure only means that the note shows once more.
  await record.set([...noted, key].slice(-ROOTS_REMEMBERED));
  return { show: true, folder: path.basename(root) };
}
