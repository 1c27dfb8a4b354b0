// Where every new SOP ends, whatever it was made from: held in Review or, where it holds none,
// sealed under a free name in the active folder, and indexed.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { withNewDefaults } from '../../packages/new-manifest.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import type { SopWriter } from './sop-writer.ts';

export interface PlacedSop {
  id: string;
  slug: string;
  /** Relative to the library root; a held SOP has none yet. */
  folder?: string;
  held?: true;
}

export interface Placing {
  /** By default as the user's role says. */
  hold?: boolean;
  /** The folder that a held SOP is meant for; by default the active one. */
  folderRel?: string;
}

export function createNewSopWriter(around: DocumentsSurroundings, folders: WorkingFolders, writer: SopWriter) {
  const { library, review, root, isDefaultRoot, files, clock } = around;

  /** A build that has pictures brings the folder that holds them; it is removed once they are in the package. */
  return async function persistNewDocument(
    draft: StoredManifest,
    picturesFolder?: string,
    { hold = review().holdsNewSops(), folderRel }: Placing = {},
  ): Promise<PlacedSop> {
    const wd = picturesFolder ?? (await folders.makeNewWorkingDir());
    const doc = withNewDefaults(draft, new Date(clock.now()).toISOString());
    const { abs, rel } = await library.activeFolder();
    // A folder made where a drive belongs would hide the SOP as soon as the drive is back.
    const createFolder = isDefaultRoot();
    if (hold) {
      await (createFolder ? files.mkdir(root(), { recursive: true }) : files.access(root()));
      await review().holdNew(doc, folderRel ?? rel, writer.sealerOf(wd, 'new-document'));
      await folders.remove(wd);
      return { id: doc.id, slug: doc.id, held: true };
    }
    const placing = { context: 'new-document', createFolder };
    const { pkg } = await writer.sealUnderFreeName({ wd, slug: doc.id, doc }, abs, placing);
    library.index.record(doc.id, pkg);
    around.scheduleFingerprint?.(pkg);
    await around.onNewSop?.(pkg);
    await folders.remove(wd);
    return { id: doc.id, slug: stemOfPackage(pkg), folder: rel };
  };
}
