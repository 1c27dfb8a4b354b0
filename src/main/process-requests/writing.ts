// Saves, updates, moves and deletes a process file. None of them ever replaces what somebody else wrote.

import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codedError } from '../../shared/errors.ts';
import { allProcesses } from '../../shared/listing.ts';
import { isOneOf, textOr, type Untested } from '../../shared/plain.ts';
import type { Process } from '../../shared/process.ts';
import { failure, type Reply } from '../../shared/reply.ts';
import type {
  NewProcessPayload,
  NewProcessReply,
  ProcessPlace,
  ProcessSaveReply,
  ProcessUpdatePayload,
  ProcessUpdateReply,
} from '../../shared/requests/processes.ts';
import type { BlurredSop } from '../documents/in-review.ts';
import { retryBusy, retryBusyResult } from '../kit/busy-retry.ts';
import { pathExists } from '../kit/files.ts';
import { deriveStem, nextFreeStem } from '../packages/ids.ts';
import { placeFields } from '../packages/place.ts';
import { readProcessFile, writeProcessFile } from '../processes/process-file.ts';
import { editedProcess, type Moment, mintNewProcess } from '../processes/process-records.ts';
import { retitled } from '../processes/retitle.ts';
import { PROCESS_EXT } from '../storage/library-names.ts';
import { createAdmitter } from './admitting.ts';
import { type Finder, SAYS } from './finding.ts';
import type { ProcessSurroundings } from './surroundings.ts';

/** Of a process that somebody else has changed, or taken away, since it was read. */
export const OVERTAKEN = 'overtaken';
/**
 * Used both by the early check in updateInTurn and by the late one before the rename, so the
 * person reads the same words whichever of the two stops the save.
 */
const CHANGED_ELSEWHERE =
  'This process changed somewhere else while it was open, so it wasn’t saved over. Your edits are still on screen — close it and open it again to keep working.';
export const processChangedElsewhere = () => codedError(OVERTAKEN, CHANGED_ELSEWHERE);

const savedAs = ({ id }: Process, slug: string, folder: string): ProcessSaveReply => ({
  ok: true,
  id,
  slug,
  folder,
  filename: slug + PROCESS_EXT,
});

export function createWriter(
  { library, documents, review, root, trash, files, clock }: ProcessSurroundings,
  finder: Finder,
) {
  // Runs of update, move and remove for one process share this key, so one of them ends before the
  // next reads the file. The prefix keeps the id of a process apart from other keys in the same
  // set of locks.
  const locked = <T>(id: unknown, work: () => Promise<T>) => documents.lineageLocks.run(`process:${textOr(id)}`, work);

  // The tree is fetched first and the clock read after it, so the time given to an edit or a new
  // process is not older than the listing it was worked out from.
  async function moment(): Promise<Moment> {
    const { tree } = await library.getLibrary();
    return { tree, now: new Date(clock.now()).toISOString() };
  }

  // Finding a free name and writing under it are two steps, and a file can land in between. So the
  // write is told to create only, and if it fails while the name is now taken, the loop looks for
  // the next free one. A failure with the name still free has some other cause and is returned,
  // since trying again would only repeat it.
  async function writeUnderFreeName(process: Process, folder: { abs: string; rel: string }): Promise<ProcessSaveReply> {
    const fileOf = (stem: string) => path.join(folder.abs, stem + PROCESS_EXT);
    const isTaken = (stem: string) => pathExists(fileOf(stem), files);
    for (;;) {
      const slug = await nextFreeStem(deriveStem(process.title), isTaken);
      // Worked out anew for each name tried, because the place comes from the full path of the
      // file and the path changes with the name.
      const placed = { ...process, ...placeFields(root(), fileOf(slug)) };
      const written = await writeProcessFile(fileOf(slug), placed, { createOnly: true, files, clock });
      if (written.ok) return savedAs(process, slug, folder.rel);
      // Another computer may have taken the name meanwhile.
      if (!(await isTaken(slug))) return written;
    }
  }

  // Only null and undefined lead to the active folder. Any other value goes to existingFolder as
  // it was sent, and the reply has to be checked for ok before the folder is used.
  const folderOr = async (rel: unknown) =>
    library.existingFolder(rel ?? (await library.activeFolder()).rel, undefined, SAYS.foreignFolder);

  // The folder is checked before anything is minted, so a wrong one costs nothing. When Review
  // holds new SOPs, the process goes there with its folder and no file is written here. Otherwise
  // the search for a name and the write together take one turn of the library.
  async function save(sent: Untested<NewProcessPayload>): Promise<NewProcessReply> {
    const folder = await folderOr(sent.folderRel);
    if (!folder.ok) return folder;
    const process = mintNewProcess(sent, await moment());
    if (review.holdsNewSops()) return review.holdNewProcess(process, folder.rel);
    return library.inTurn(() => writeUnderFreeName(process, folder));
  }

  /** What the process and each of its copies say of their place: where the original lies. Else a copy could pass for it. */
  function placeOfOriginal(process: Process, { tree }: Moment): string | undefined {
    const original = allProcesses(tree).find(({ id, copy }) => id === process.id && !copy);
    // If the tree lists no original, the process keeps the place it already states.
    const { place } = original ? placeFields(root(), path.join(root(), original.folder, original.filename)) : process;
    return place;
  }

  // The place is set last, so it overrides whatever editedProcess returns for it. Nothing is
  // written here; update does that with the result.
  async function edit(prior: Process, sent: Untested<ProcessUpdatePayload>): Promise<Process> {
    const now = await moment();
    return { ...editedProcess(prior, sent, now), place: placeOfOriginal(prior, now) };
  }

  /**
   * A colleague's file can land, or ours can go, while the library is listed and the new text is written.
   * The time alone does not tell: a blurred title replaces the old one without a new time.
   */
  async function requireUnchanged(file: string, prior: Process): Promise<void> {
    // Strict deep equality also compares symbol keys, so a change in the unknown fields kept under
    // EXTRAS counts as much as one in the title.
    const read = await readProcessFile(file);
    if (read.ok && isDeepStrictEqual(read.process, prior)) return;
    // A file that is still there but can't be read counts as changed. Only one that has left its
    // path counts as gone.
    throw (await pathExists(file, files)) ? processChangedElsewhere() : codedError('gone', SAYS.gone);
  }

  // Both codes get the same flag, because in both cases the text that was edited is no longer what
  // lies on disk. Other failures pass through as they are.
  async function update(sent: Untested<ProcessUpdatePayload>): Promise<ProcessUpdateReply> {
    const reply = await updateInTurn(sent);
    return !reply.ok && isOneOf([OVERTAKEN, 'gone'], reply.code) ? { ...reply, overtaken: true } : reply;
  }

  const updateInTurn = (sent: Untested<ProcessUpdatePayload>) =>
    locked(sent.id, async (): Promise<ProcessSaveReply> => {
      const found = await finder.find(sent);
      if (!found.ok) return found;
      const { abs, process: prior } = found;
      // The first of two checks. It stops an edit made on an older text before anything is built
      // from it. The second, requireUnchanged, is handed to the write and compares the whole
      // record.
      if (prior.updated_at !== textOr(sent.expectUpdatedAt)) return failure(CHANGED_ELSEWHERE, OVERTAKEN);
      const process = await edit(prior, sent);
      const beforeRename = () => requireUnchanged(abs, prior);
      const written = await writeProcessFile(abs, process, { beforeRename, files, clock });
      return written.ok ? savedAs(process, found.slug, found.folderRel) : written;
    });

  /**
   * After a blur in an SOP's title. The library gets an edit that waits in Review only later, so there it writes nothing.
   * It takes no lock: whoever holds that of a process may wait for its SOPs, and this runs within the save of one.
   */
  async function keepsOldTitle({ lineageId, isHeldEdit, ...titles }: Omit<BlurredSop, 'token'>): Promise<boolean> {
    if (lineageId === null) return false;
    const lineageIds = library.index.lineagesMeaning(lineageId);
    const withNewTitle = (process: Process) => retitled(process, { lineageIds, ...titles });
    let isStale = false;
    for (const place of await finder.allThat((process) => withNewTitle(process) !== null)) {
      // Read again, since earlier rounds of the loop take time. A process that is no longer found,
      // or no longer needs the new title, is passed over and does not count as stale.
      const found = await finder.find(place);
      const process = found.ok && withNewTitle(found.process);
      if (!process) continue;
      const beforeRename = () => requireUnchanged(found.abs, found.process);
      const isWritten = !isHeldEdit && (await writeProcessFile(found.abs, process, { beforeRename, files, clock })).ok;
      // The write above has already been tried when this runs, so one failure does not keep the
      // remaining processes from getting their new title.
      isStale ||= !isWritten;
    }
    return isStale;
  }

  const move = (place: Untested<ProcessPlace>, destRel: unknown) =>
    locked(place.id, async () => {
      const found = await finder.find(place);
      if (!found.ok) return found;
      const { abs, process } = found;
      // Asked before the file moves, because it is compared below with the place of the old path.
      const before = placeOfOriginal(process, await moment());
      const moveIt = () => library.inTurn(() => library.moveDocument(abs, destRel));
      const moved = await retryBusyResult(moveIt, { what: 'moving the process', target: root(), clock });
      if (!moved.ok) return moved;
      const now = path.join(root(), moved.rel, moved.slug + PROCESS_EXT);
      // If the file lay at the original's place, it is the original and its place moves along.
      // From folder A to B, the place becomes that in B. A copy lying elsewhere keeps pointing to
      // the original in A.
      const after = before === placeFields(root(), abs).place ? placeFields(root(), now).place : before;
      const beforeRename = () => requireUnchanged(now, process);
      // Skipped when the file already states the right place, so most plain moves of a copy leave
      // its text untouched.
      if (after !== process.place)
        await writeProcessFile(now, { ...process, place: after }, { beforeRename, files, clock });
      return moved;
    });

  const remove = (place: Untested<ProcessPlace>) =>
    locked(place.id, async (): Promise<Reply> => {
      const found = await finder.find(place);
      if (!found.ok) return found;
      // The reply is made only once this has resolved. If the last try rejects, so does remove,
      // and no ok is sent.
      await retryBusy(() => trash(found.abs), {
        what: 'moving the process to the Recycle Bin',
        target: found.abs,
        clock,
      });
      return { ok: true };
    });

  // The admitter gets the same helpers that save uses, so it can pick folders and free names by
  // the same rules.
  const admitting = createAdmitter({ library, root, moment, folderOr, writeUnderFreeName });
  return { save, edit, update, keepsOldTitle, move, remove, ...admitting };
}
