// A move that is killed, or whose drive is pulled out, leaves part of a copy behind. Before it makes anything, each move
// notes every file that it will make, so that the part can be taken back later.

import type { Stats } from 'node:fs';
import path from 'node:path';
import { fieldsOf, finiteOrNull, integerOrNull, listOf, textOr } from '../../../../shared/plain.ts';
import { diskFiles, type Files } from '../../../kit/files.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { createStateFile } from '../../../kit/state-file.ts';
import { identityPath, readIdentity } from '../../identity/identity-file.ts';
import { movedTo } from '../../identity/moved-mark.ts';
import { realFolder } from '../../library-bounds.ts';
import { overlap } from '../destination-scan.ts';
import { temporaryFor } from './carry-file.ts';
import { takeBack } from './take-back.ts';

type FileState = Pick<Stats, 'size' | 'mtimeMs'>;

/** One file of the library as the move found it. The copy has its size and its time, too. */
export interface PlannedCopy extends FileState {
  /** Below the library's root. */
  file: string;
}

export interface HalfCopy {
  /** Both with their links resolved. */
  source: string;
  target: string;
  /** The folders that the move makes, below the target. */
  folders: string[];
  copies: PlannedCopy[];
  /** In the names of the move's temporary files. */
  mark: number;
  /** The identity was about to arrive, by which a whole copy passes for the library. */
  isWhole?: boolean;
}

export type HalfCopies = ReturnType<typeof createHalfCopies>;

const NOTES_KEPT = 20;
/** Some sticks keep no finer times. */
const COARSEST_CLOCK_MS = 2000;

function readCopy(stored: unknown): PlannedCopy {
  const { file, size, mtimeMs } = fieldsOf<PlannedCopy>(stored);
  return { file: textOr(file), size: finiteOrNull(size) ?? -1, mtimeMs: finiteOrNull(mtimeMs) ?? 0 };
}

function readNote(stored: unknown): HalfCopy[] {
  const note = fieldsOf<HalfCopy>(stored);
  const [source, target, mark] = [textOr(note.source), textOr(note.target), integerOrNull(note.mark)];
  if (!source || !target || mark === null) return [];
  const folders = listOf(note.folders).map((folder) => textOr(folder));
  return [{ source, target, mark, folders, copies: listOf(note.copies).map(readCopy), isWhole: note.isWhole === true }];
}

const isAsPlanned = (now: FileState, { size, mtimeMs }: FileState): boolean =>
  now.size === size && Math.abs(now.mtimeMs - mtimeMs) <= COARSEST_CLOCK_MS;

/** An empty one has only kept the name. */
const isOurs = (found: Stats, planned: PlannedCopy): boolean =>
  found.isFile() && (found.size === 0 || isAsPlanned(found, planned));

export function createHalfCopies({
  file: notesFile,
  log,
  trash,
  files = diskFiles,
}: {
  file: string;
  log: LogLine;
  trash(file: string): Promise<void>;
  files?: Files;
}) {
  const notes = createStateFile<HalfCopy[]>(notesFile, { read: (stored) => listOf(stored).flatMap(readNote) });
  const without = (target: string) => notes.get().filter((note) => note.target !== target);

  const isThere = async (folder: string) => (await files.realpath(folder).catch(() => null)) === folder;

  /**
   * What somebody has put there since stays, and so does a copy whose original has gone. False for that one. An original
   * that was saved since the plan was made has been copied as it was then.
   */
  async function removeCopy(copy: string, planned: PlannedCopy, source: string): Promise<boolean> {
    const found = await files.lstat(copy);
    const original = await files.lstat(path.join(source, planned.file)).catch(() => null);
    const isSame = original !== null && found.isFile() && isAsPlanned(found, original);
    if (!isSame && !isOurs(found, planned)) return true;
    if (original) await (isSame || found.size === 0 ? files.unlink(copy) : trash(copy));
    return original !== null;
  }

  /** The copy was whole, and only the switch to it was cut short. */
  async function hasMovedThere(source: string, target: string): Promise<boolean> {
    const place = await movedTo(source);
    return place !== null && (await realFolder(place)) === target;
  }

  /** Whether the note has served. */
  async function clear(note: HalfCopy, libraries: string[]): Promise<boolean> {
    const { source, target, mark, isWhole } = note;
    if (libraries.includes(target) || (await hasMovedThere(source, target))) return true;
    if (!(await isThere(source)) || !(await isThere(target))) return false;
    const copies = new Map(note.copies.map((planned) => [path.join(target, planned.file), planned]));
    const remove = async (copy: string) => {
      const planned = copies.get(copy);
      return planned === undefined || removeCopy(copy, planned, source);
    };
    if ((await readIdentity(target)).state !== 'absent') {
      const identity = identityPath(target);
      const [found, planned] = [await files.lstat(identity).catch(() => null), copies.get(identity)];
      // Another one belongs to a library that somebody has since made there.
      if (!isWhole || !found || !planned || !isOurs(found, planned)) return true;
      // First of all, or what is left would still pass for the library.
      if ((await takeBack({ files: [identity], folders: [] }, target, files, remove)) > 0) return false;
    }
    const temporaries = [...copies.keys()].map((copy) => temporaryFor(copy, mark));
    const folders = note.folders.map((folder) => path.join(target, folder));
    const stayed =
      (await takeBack({ files: temporaries, folders: [] }, target, files)) +
      (await takeBack({ files: [...copies.keys()], folders }, target, files, remove));
    log(`half a copy taken back; ${stayed} file(s) stayed`);
    return stayed === 0;
  }

  return {
    begin: (note: HalfCopy) => notes.set([...without(note.target), note].slice(-NOTES_KEPT)),
    /** Call it right before the identity is placed: a kill would leave a second copy that passes for the library. */
    completing: (target: string) =>
      notes.set(notes.get().map((note) => (note.target === target ? { ...note, isWhole: true } : note))),
    /** The copy is whole and in use, or gone. */
    end: (target: string) => notes.set(without(target)),
    /**
     * Never while a move is under way. Whatever is a library of this computer's now is left alone, and with `at` all that
     * lies elsewhere.
     */
    async clearAway(libraries: string[], at?: string): Promise<void> {
      if (notes.get().length === 0) return;
      const place = at === undefined ? null : await realFolder(at);
      const inUse = await Promise.all(libraries.map(realFolder));
      for (const note of notes.get().filter(({ target }) => place === null || overlap(target, place))) {
        if (await clear(note, inUse)) await notes.set(without(note.target));
      }
    },
  };
}
