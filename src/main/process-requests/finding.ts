// Finds process files: the one that a request names, and those that use an SOP.

import path from 'node:path';
import { textOr, type Untested } from '../../shared/plain.ts';
import { isSopStep, type Process } from '../../shared/process.ts';
import { failure, type Reply } from '../../shared/reply.ts';
import type { ContainingProcess, ProcessPlace } from '../../shared/requests/processes.ts';
import { isSymlinkAsync } from '../kit/path-confine.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { FILES_AT_ONCE, filesIn, walkFolders } from '../library/listing/library-walk.ts';
import { locateProcessForOp, locateProcessPath, type ProcessLocation } from '../library/locate-process.ts';
import { isValidDocId } from '../packages/ids.ts';
import { detectProcessFileState, readProcessFile } from '../processes/process-file.ts';
import { ordinaryNameFor } from '../storage/cloud/ordinary-names.ts';
import { PROCESS_EXT } from '../storage/library-names.ts';
import type { ProcessSurroundings } from './surroundings.ts';

export type Finder = ReturnType<typeof createFinder>;
export type FoundProcess = Reply<{ abs: string; slug: string; folderRel: string; process: Process }>;

export const SAYS = Object.freeze({
  gone: 'That process no longer exists.',
  unreadable: 'That process could not be read.',
  foreignFolder: 'That folder is not in the library.',
});

const uses = ({ steps }: Process, lineageIds: string[]) =>
  steps.some((step) => isSopStep(step) && lineageIds.includes(step.ref_lineage_id ?? ''));

export function createFinder({ library, root, platform }: ProcessSurroundings) {
  /** A folder on the way may be a link that leads out of the library. */
  async function confined(location: ProcessLocation): Promise<ProcessLocation> {
    if (!location.ok) return location;
    const folder = await library.existingFolder(location.folderRel, SAYS.gone, SAYS.foreignFolder);
    return folder.ok ? location : folder;
  }

  /** A colleague may have moved the file, or renamed its folder, since the page was opened. */
  async function followed(
    place: Untested<ProcessPlace>,
    locateAt: (place: Untested<ProcessPlace>) => Promise<ProcessLocation>,
  ): Promise<ProcessLocation> {
    const location = await confined(await locateAt(place));
    if (location.ok || location.code !== 'gone' || !isValidDocId(place.id)) return location;
    const named = path.join(root(), textOr(place.folderRel), textOr(place.slug) + PROCESS_EXT);
    if (await isSymlinkAsync(named)) return location;
    const ordinary = ordinaryNameFor(named);
    const renamed =
      ordinary === null ? null : await confined(await locateAt({ ...place, slug: path.parse(ordinary).name }));
    if (renamed?.ok) return renamed;
    const [now, ...others] = await allThat((process) => process.id === place.id);
    return now && others.length === 0 ? confined(await locateAt(now)) : location;
  }

  /** The file may still be in the cloud, so it is not read. */
  const locate = (place: Untested<ProcessPlace>) =>
    followed(place, ({ slug, folderRel }) => locateProcessPath({ root: root(), slug, folderRel }));

  /** The file must hold the id that the request names. */
  async function find(place: Untested<ProcessPlace>): Promise<FoundProcess> {
    const location = await followed(place, ({ id, slug, folderRel }) =>
      locateProcessForOp({ root: root(), id, slug, folderRel }),
    );
    if (!location.ok) return location;
    const read = await readProcessFile(location.abs);
    return read.ok ? { ...location, process: read.process } : failure(SAYS.unreadable);
  }

  /** In the order of the listing. No package is looked at. */
  async function allThat(fits: (process: Process) => boolean): Promise<ContainingProcess[]> {
    const files = (await walkFolders(root())).flatMap((folder) => filesIn(folder, PROCESS_EXT));
    const found = await sideBySide(files, FILES_AT_ONCE, async ({ abs, stem, folder, cloud, hasStub }) => {
      const { process } = await detectProcessFileState(abs, { cloud, hasStub, platform });
      return process && fits(process) ? [{ process, slug: stem, folderRel: folder }] : [];
    });
    return found
      .flat()
      .sort(
        (a, b) => a.folderRel.localeCompare(b.folderRel) || b.process.updated_at.localeCompare(a.process.updated_at),
      )
      .map(({ process: { id, title, steps }, slug, folderRel }) => ({
        id,
        title: title || slug,
        slug,
        folderRel,
        step_count: steps.length,
      }));
  }

  /** The reader asks for every SOP that it shows. */
  function containing(lineageId: string): Promise<ContainingProcess[]> {
    const lineageIds = library.index.lineagesMeaning(lineageId);
    return allThat((process) => uses(process, lineageIds));
  }

  return { locate, find, allThat, containing };
}
