// What the requests about libraries need beyond the accounts room: the way to another folder, and to the user.

import type { DeskWindow, Prompts } from '../../../desktop/desktop.ts';
import { failure } from '../../../shared/reply.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { checkNetworkPath } from '../../kit/network-guard.ts';
import type { MarkerDownloader } from '../../storage/download/marker-download.ts';
import type { LibraryCounts } from '../../storage/location/relocation-question.ts';
import type { SetStorageRoot } from '../../storage/location/root-change.ts';
import { checkRootUsable } from '../../storage/storage-root.ts';

export interface Switching {
  guardedHandle: GuardedHandle;
  setStorageRoot: SetStorageRoot;
  markerDownloader: Pick<MarkerDownloader, 'run'>;
  countLibraryItems(root: string): Promise<LibraryCounts>;
  documentsDir: string;
  prompts: Pick<Prompts, 'ask' | 'folder'>;
  mainWindow(): DeskWindow | null;
}

export const CANCELED = Object.freeze({ ok: true, canceled: true } as const);
export const NO_WINDOW = failure('No active window.');

export async function networkRefusal(folder: string) {
  const network = await checkNetworkPath(folder);
  return network.ok ? null : { ...failure(network.error), status: 'network-refused' };
}

/** Why no library can lie in this folder, or null. */
export async function folderRefusal(folder: string) {
  const refused = await networkRefusal(folder);
  if (refused) return refused;
  const usable = checkRootUsable(folder);
  return usable.ok ? null : failure(usable.error);
}
