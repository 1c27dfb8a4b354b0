// After a move the old folder goes to the Trash, or stays where it is. It is never deleted.

import type { SourceKeptReason } from '../../../../shared/requests/storage.ts';
import { retryBusy } from '../../../kit/busy-retry.ts';
import { syncedFolder } from '../../cloud/synced-folder.ts';
import type { RelocationManifest } from './move-tree.ts';
import { type Home, whyNotRemovable } from './source-checks.ts';
import { isSourceUnchanged, walkSource } from './source-walk.ts';

interface Removal extends Home {
  manifest: RelocationManifest;
  trash(folder: string): Promise<void>;
  /** Other people work in the library that was left. */
  shared: boolean;
}

/** Null when the old folder went to the Trash. */
export async function removeMovedSource(removal: Removal): Promise<SourceKeptReason | null> {
  const { manifest, trash, shared } = removal;
  const { sourceReal } = manifest;
  if (await whyNotRemovable(sourceReal, removal)) return 'not-removable';
  if (shared || syncedFolder(sourceReal, removal).synced) return 'synced-folder';
  if (manifest.skipped.length > 0) return 'skipped-items';
  try {
    // Every try looks again: a folder that is busy is one that somebody may be writing to.
    return await retryBusy(
      async () => {
        if (!isSourceUnchanged(manifest, await walkSource(sourceReal, removal))) return 'changed-since-copy';
        await trash(sourceReal);
        return null;
      },
      { what: 'moving the old library folder to the Trash', target: sourceReal },
    );
  } catch {
    return 'trash-failed';
  }
}
