// A process that waits in an owner folder: one that somebody made by hand, or a group of held SOPs.

import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codedError, errorCode, errorMessage } from '../../../shared/errors.ts';
import { shownTitle } from '../../../shared/manifest.ts';
import { isSopStep, isUnsupportedStep, type Process } from '../../../shared/process.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { shownText } from '../../kit/shown-text.ts';
import type { WriteOptions } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { OVERTAKEN, processChangedElsewhere } from '../../process-requests/writing.ts';
import { readProcessFile, writeProcessFile } from '../../processes/process-file.ts';
import { type Retitling, retitled } from '../../processes/retitle.ts';
import { PROCESS_EXT } from '../../storage/library-names.ts';
import { nowIso } from '../../versions/store.ts';
import { heldFolder } from '../arrivals/held-folder.ts';
import { isPlainFile } from '../arrivals/held-sops.ts';
import { newestFirst } from '../arrivals/listing.ts';
import { type ItemPlace, MARKER_ENDINGS } from '../arrivals/marker-file.ts';
import { clearMarkers, readDone, readHand, readOwnerName, readWaiting } from '../arrivals/markers.ts';
import { EVERY_OWNER, heldDirs, type OwnerFolder, type OwnerKeys } from '../arrivals/owner-folders.ts';
import type { Area } from '../surroundings.ts';
import { settleProcessCopies } from './process-copies.ts';

/**
 * A snapshot of one file and where it lies. replaceHeldProcess and removeApprovedProcess compare
 * `process` with the file again before they act, so it has to stay exactly as it was read: put
 * changes into a new object, never into this one.
 */
export interface HeldProcess extends ItemPlace, OwnerFolder {
  process: Process;
  hand: boolean;
}

/** Recycles or deletes the file. */
type Removal = (file: string) => Promise<void>;

export const NOT_IN_REVIEW = 'This process is no longer waiting in Review.';
export const GONE_MEANWHILE = 'This process is no longer waiting for review.';
/**
 * Caps the titles of a row, not its members: a process with 60 SOP steps that all have a lineage
 * id gives 60 members and 50 titles.
 */
const MAX_TITLES = 50;
const DROP_TRIES = 3;

const fileOf = ({ dir, id }: ItemPlace) => path.join(dir, id + PROCESS_EXT);

/**
 * A step without a lineage id adds nothing, so the list can be shorter than the number of SOP
 * steps. An SOP that is used twice is in it twice.
 */
export const sopMembers = ({ steps }: Process): string[] =>
  steps.filter(isSopStep).flatMap(({ ref_lineage_id }) => ref_lineage_id ?? []);

/**
 * Null stands for three cases alike: no plain file there, a file that cannot be read as a process,
 * and one whose inner id is not its file name. The last matters because writeHeldProcess takes the
 * path from the inner id, and would otherwise write into another process's file.
 */
async function readIn(area: Area, folder: OwnerFolder, id: string): Promise<HeldProcess | null> {
  const place = { ...folder, id };
  const read = (await isPlainFile(area, fileOf(place))) ? await readProcessFile(fileOf(place)) : null;
  if (!read?.ok || read.process.id !== id) return null;
  return { ...place, process: read.process, hand: await readHand(area, place) };
}

export async function readHeldProcess(area: Area, keys: OwnerKeys, id: string): Promise<HeldProcess | null> {
  // An id that is not valid gets an empty list of folders, so it never becomes part of a path.
  // With the same id in two folders, the first one in the order of heldDirs wins.
  for (const folder of isValidDocId(id) ? await heldDirs(area, keys) : []) {
    const held = await readIn(area, folder, id);
    if (held) return held;
  }
  return null;
}

/**
 * `waiting` and `folder` are left out of the row when there is nothing to say, while an empty time
 * becomes null.
 */
async function rowOf(area: Area, held: HeldProcess) {
  const { id, owner, hand, process } = held;
  const [waiting, folder] = [await readWaiting(area, held), await heldFolder(area, held)];
  const named = process.steps.filter(isSopStep).slice(0, MAX_TITLES);
  return {
    id,
    title: shownText(process.title),
    owner,
    hand,
    createdAt: shownText(process.created_at) || null,
    updatedAt: shownText(process.updated_at) || null,
    madeBy: await readOwnerName(area, held.dir),
    members: sopMembers(process),
    titles: named.map(({ title_snapshot }) => shownTitle(shownText(title_snapshot))),
    ...(waiting && { waiting }),
    ...(folder && { folder }),
  };
}

/**
 * A folder that cannot be read counts as empty. Names that are no valid id are skipped, since no
 * request could ask for them; those that start with a dot go without a line in the log.
 */
async function idsIn({ files, log }: Area, { owner, dir }: OwnerFolder): Promise<string[]> {
  const names = (await files.readdir(dir).catch(() => [])).filter((name) => name.endsWith(PROCESS_EXT));
  return names.flatMap((name) => {
    const id = name.slice(0, -PROCESS_EXT.length);
    if (isValidDocId(id)) return id;
    const why = 'its name is not "<id>.osproc" (renamed by a sync client?)';
    if (!name.startsWith('.')) log(`held process file skipped, ${why}: ${owner}/${JSON.stringify(name)}`);
    return [];
  });
}

/**
 * An edit of a waiting process beats its removal by an approval elsewhere, and the sync client brings it back. When
 * nothing was written in it since, it goes again.
 */
export async function removeAdmittedAgain(
  area: Area,
  keys: OwnerKeys,
  isAdmitted: (process: Process) => Promise<boolean>,
): Promise<void> {
  for (const folder of await heldDirs(area, keys)) {
    // Listed once for each folder, so that only processes with a done marker beside them are
    // opened at all.
    const names = new Set(await area.files.readdir(folder.dir).catch(() => []));
    for (const id of await idsIn(area, folder)) {
      const held = names.has(id + MARKER_ENDINGS.done) ? await readIn(area, folder, id) : null;
      // A done marker can record another decision than an approval. Such a process stays.
      if (!held || (await readDone(area, held))?.op !== 'approved') continue;
      // The file is compared once more right before it goes to the trash, so an edit that arrives
      // while isAdmitted is still answering keeps the process here.
      if (await isAdmitted(held.process)) await removeApprovedProcess(area, held, area.trash);
    }
  }
}

export async function listHeldProcesses(area: Area, keys: OwnerKeys) {
  const rows: Awaited<ReturnType<typeof rowOf>>[] = [];
  for (const folder of await heldDirs(area, keys)) {
    // Has to come before idsIn. A sync client's copy has no valid id as its name and would be
    // skipped; once settled it has a file of its own and shows up in this same listing.
    await settleProcessCopies(area, folder.dir);
    for (const id of await idsIn(area, folder)) {
      const held = await readIn(area, folder, id);
      if (held) rows.push(await rowOf(area, held));
    }
  }
  return rows.sort(newestFirst);
}

/**
 * The path follows from `process.id`, so a changed id writes another file. The area's `files` and
 * `clock` come last and win over those in `options`.
 */
export const writeHeldProcess = ({ files, clock }: Area, dir: string, process: Process, options: WriteOptions = {}) =>
  writeProcessFile(fileOf({ dir, id: process.id }), process, { ...options, files, clock });

/** A colleague may have edited or approved it since it was read. A title that was blurred leaves its time as it was. */
async function requireUnchanged(area: Area, held: HeldProcess): Promise<void> {
  const now = await readIn(area, held, held.id);
  // The whole content is compared, not just `updated_at`. A file that has vanished gives
  // undefined, which equals no process, so it ends here as well, and `now` then tells "gone" from
  // "changed".
  if (!isDeepStrictEqual(now?.process, held.process))
    throw now ? processChangedElsewhere() : codedError('gone', NOT_IN_REVIEW);
}

/** Never over a state that was not read. */
export const replaceHeldProcess = (area: Area, held: HeldProcess, process: Process) =>
  writeHeldProcess(area, held.dir, process, { beforeRename: () => requireUnchanged(area, held) });

/** Once it is in the library. What its maker has written since stays. */
export const removeApprovedProcess = (area: Area, held: HeldProcess, how: Removal = area.files.unlink) =>
  removeHeldProcess(area, held, (file) => requireUnchanged(area, held).then(() => how(file)));

/** In everybody's folders. Never fails. */
export async function retitleInHeldProcesses(area: Area, retitling: Retitling): Promise<void> {
  for (const folder of await heldDirs(area, EVERY_OWNER)) {
    for (const id of await idsIn(area, folder)) {
      const held = await readIn(area, folder, id);
      // Without a retitled process nothing is written, so processes that this title does not
      // concern keep their file untouched.
      const process = held && retitled(held.process, retitling);
      const written = process && (await replaceHeldProcess(area, held, process));
      if (written?.ok === false) area.log(`held process ${id} keeps an old title: ${written.error}`);
    }
  }
}

export async function removeHeldProcess(area: Area, held: ItemPlace, how: Removal): Promise<Reply<{ id: string }>> {
  try {
    // `how` may refuse by throwing, as it does in removeApprovedProcess when the process was
    // changed. The file then stays, and so do its markers.
    await how(fileOf(held));
  } catch (error) {
    // Whatever went wrong, a file that is no longer there means somebody else was faster, and that
    // is the more useful answer.
    if (!(await isPlainFile(area, fileOf(held)))) return failure(GONE_MEANWHILE);
    return failure(`The process could not be removed (${errorCode(error) ?? errorMessage(error)}).`);
  }
  // Only after the file is gone: a process that could not be removed still needs its markers, such
  // as the one that says it was made by hand.
  await clearMarkers(area, held);
  return { ok: true, id: held.id };
}

/**
 * One attempt on one snapshot. Null means that there is nothing to count; "overtaken" asks
 * dropPatiently for another try with a fresh read.
 */
async function dropFrom(area: Area, held: HeldProcess, lineageIds: string[]) {
  const { process } = held;
  if (process._readOnly) return 'failed';
  const steps = process.steps.filter((step) => !isSopStep(step) || !lineageIds.includes(step.ref_lineage_id ?? ''));
  if (steps.length === process.steps.length) return null;
  // Of three SOP steps with two taken out, one is left and the process is dissolved; of four, two
  // are left and it is written. A step of an unsupported kind keeps it alive at any number.
  if (steps.filter(isSopStep).length < 2 && !steps.some(isUnsupportedStep)) {
    // It may hold somebody's notes.
    return (await removeHeldProcess(area, held, area.trash)).ok ? 'dissolved' : null;
  }
  // The new time makes an editor page that was opened earlier fail its `expectUpdatedAt` check, so
  // that it cannot bring the removed SOP back.
  const written = await replaceHeldProcess(area, held, { ...process, steps, updated_at: nowIso(area) });
  if (written.ok) return 'changed';
  return written.code === OVERTAKEN ? 'overtaken' : 'failed';
}

async function dropPatiently(area: Area, keys: OwnerKeys, id: string, lineageIds: string[]) {
  for (let tries = 0; tries < DROP_TRIES; tries++) {
    // Read anew for each try, as replaceHeldProcess would refuse the old snapshot again. After
    // three overtaken tries the answer is "failed".
    const held = await readHeldProcess(area, keys, id);
    const outcome = held && (await dropFrom(area, held, lineageIds));
    if (outcome !== 'overtaken') return outcome;
  }
  return 'failed';
}

/** Takes the SOPs out of every held process but the given one. With fewer than two left one is no process any more. */
export async function dropFromHeldProcesses(
  area: Area,
  keys: OwnerKeys,
  lineageIds: string[],
  exceptId?: string,
): Promise<ReplyOf<'arrivals-process-remove-member'>> {
  const rows = await listHeldProcesses(area, keys);
  const affected = rows.filter(
    ({ id, members }) => id !== exceptId && members.some((member) => lineageIds.includes(member)),
  );
  // The rows only choose the ids. Each process is read again before it is changed, since the
  // listing may be out of date by then.
  return dropFromEach(
    area,
    keys,
    lineageIds,
    affected.map(({ id }) => id),
  );
}

export async function dropFromEach(
  area: Area,
  keys: OwnerKeys,
  lineageIds: string[],
  ids: string[],
): Promise<ReplyOf<'arrivals-process-remove-member'>> {
  // The keys are the outcomes that dropPatiently can return, which is why an outcome can serve as
  // the index below.
  const counts = { changed: 0, dissolved: 0, failed: 0 };
  for (const id of ids) {
    const outcome = await dropPatiently(area, keys, id, lineageIds);
    if (outcome) counts[outcome]++;
  }
  const { failed, ...done } = counts;
  // The reply is ok even when some processes failed; the caller has to look at `failed`, which is
  // there only above zero. One changed process gives `changed: 1, dissolved: 0` and no `failed`.
  return { ok: true, ...done, ...(failed > 0 && { failed }) };
}
