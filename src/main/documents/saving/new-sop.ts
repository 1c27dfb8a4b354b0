// Where every new SOP ends, whatever it was made from: sealed under a free name in the active folder, and indexed.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { withNewDefaults } from '../../packages/new-manifest.ts';
import type { Surroundings } from '../surroundings.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import type { SopWriter } from './sop-writer.ts';

export interface Placed {
  id: string;
  slug: string;
  /** Relative to the library root. */
  folder: string;
}

export function createNewSopWriter(around: Surroundings, folders: WorkingFolders, writer: SopWriter) {
  const { library, isDefaultRoot, clock } = around;

  /** A build that has pictures brings the folder that holds them; it is removed once they are in the package. */
  return async function persistNewDocument(draft: StoredManifest, picturesFolder?: string): Promise<Placed> {
    const wd = picturesFolder ?? (await folders.makeNewWorkingDir());
    const doc = withNewDefaults(draft, new Date(clock.now()).toISOString());
    const { abs, rel } = await library.activeFolder();
    // A folder made where a drive belongs would hide the SOP as soon as the drive is back.
    const placing = { context: 'new-document', createFolder: isDefaultRoot() };
    const { pkg } = await writer.sealUnderFreeName({ wd, slug: doc.id, doc }, abs, placing);
    library.index.record(doc.id, pkg);
    await around.onNewSop?.(pkg);
    await folders.remove(wd);
    return { id: doc.id, slug: stemOfPackage(pkg), folder: rel };
  };
}
