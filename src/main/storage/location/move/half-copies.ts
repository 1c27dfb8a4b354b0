// A move that is killed, or whose drive is pulled out, leaves part of a copy behind. Each move is noted before it makes
// anything, so that the part can be taken back later: only files whose every byte still stands in the old library.

import path from 'node:path';
import { fieldsOf, integerOrNull, listOf, textOrNull } from '../../../../shared/plain.ts';
import { isCancelled, stopIfCancelled } from '../../../kit/cancelled.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { diskFiles, type Files } from '../../../kit/files.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { confinedRealDirAsync } from '../../../kit/path-confine.ts';
import { createStateFile } from '../../../kit/state-file.ts';
import { isCrashTempName } from '../../crash-temp-sweep.ts';
import { identityPath, readIdentity } from '../../identity/identity-file.ts';
import { realFolder } from '../../library-bounds.ts';
import { overlap } from '../destination-scan.ts';
import { stampOf, walkSource } from './source-walk.ts';
import { takeBack } from './take-back.ts';

export interface HalfCopy {
  /** Both with their links resolved. */
  source: string;
  target: string;
  /** The folders that the move makes, below the target. */
  folders: string[];
  /** Marks the move's temporary files. */
  pid: number;
  /** The identity was about to arrive, by which a whole copy passes for the library. */
  isWhole?: boolean;
}

export type HalfCopies = ReturnType<typeof createHalfCopies>;

type Test = () => Promise<boolean>;

const NOTES_KEPT = 20;

function readNote(stored: unknown): HalfCopy[] {
  const note = fieldsOf<HalfCopy>(stored);
  const [source, target, pid] = [textOrNull(note.source), textOrNull(note.target), integerOrNull(note.pid)];
  if (!source || !target || pid === null) return [];
  const folders = listOf(note.folders).filter((folder) => typeof folder === 'string');
  return [{ source, target, pid, folders, isWhole: note.isWhole === true }];
}

export function createHalfCopies({ file, log, files = diskFiles }: { file: string; log: LogLine; files?: Files }) {
  const notes = createStateFile<HalfCopy[]>(file, { read: (stored) => listOf(stored).flatMap(readNote) });
  const without = (target: string) => notes.get().filter((note) => note.target !== target);

  const isThere = async (folder: string) => (await files.realpath(folder).catch(() => null)) === folder;

  /**
   * The temporary files of the move, and the files that hold the beginning of their originals, or all of it; each of
   * these with the test whether its original is still what it was.
   */
  async function leftFiles({ source, target, pid }: HalfCopy, signal?: AbortSignal): Promise<Map<string, Test>> {
    const { dirs, files: originals } = await walkSource(source, { files });
    const left = new Map<string, Test>();
    const reached = new Set<string>();
    for (const segs of [[], ...dirs]) {
      const folder = path.join(target, ...segs);
      if (!(await confinedRealDirAsync(target, folder))) continue;
      reached.add(folder);
      const isOurs = (name: string) => isCrashTempName(name) && name.includes(`.move-tmp.${pid}.`);
      const names = await files.readdir(folder).catch(() => []);
      for (const name of names.filter(isOurs)) left.set(path.join(folder, name), async () => true);
    }
    for (const { segs, name, size, stamp } of originals) {
      stopIfCancelled(signal);
      const [folder, original] = [path.join(target, ...segs), path.join(source, ...segs, name)];
      const copy = path.join(folder, name);
      const found = reached.has(folder) ? await files.lstat(copy).catch(() => null) : null;
      if (!found?.isFile() || found.size > size) continue;
      const digests = await Promise.all([digestOf(copy), digestOf(original, found.size)]).catch(() => []);
      if (digests.length === 0 || digests[0] !== digests[1]) continue;
      left.set(copy, async () => {
        const now = await files.lstat(original, { bigint: true }).catch(() => null);
        return now !== null && stampOf(now) === stamp;
      });
    }
    return left;
  }

  /** Whether the identity that stands there is the one which the move has just placed. */
  async function isOurIdentity({ source, isWhole }: HalfCopy, id: string | null): Promise<boolean> {
    return isWhole === true && id !== null && (await readIdentity(source)).id === id;
  }

  /** Whether the note has served. */
  async function clear(note: HalfCopy, libraries: string[], signal?: AbortSignal): Promise<boolean> {
    const { source, target } = note;
    if (libraries.includes(target)) return true;
    if (!(await isThere(source)) || !(await isThere(target))) return false;
    const identity = await readIdentity(target);
    if (identity.state !== 'absent') {
      // Another one belongs to a library that somebody has since made there.
      if (!(await isOurIdentity(note, identity.id))) return true;
      // First of all, or what is left would still pass for the library.
      if ((await takeBack({ files: [identityPath(target)], folders: [] }, target, files)) > 0) return false;
    }
    const left = await leftFiles(note, signal);
    const folders = note.folders.map((folder) => path.join(target, folder));
    const isStillCopied = async (copy: string) => (await left.get(copy)?.()) ?? false;
    const stayed = await takeBack({ files: [...left.keys()], folders }, target, files, isStillCopied);
    log(`half a copy taken back: ${left.size - stayed} file(s) removed, ${stayed} stayed`);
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
     * lies elsewhere. Every byte is read, which can take minutes; what is called off waits for the next time.
     */
    async clearAway(libraries: string[], { at, signal }: { at?: string; signal?: AbortSignal } = {}): Promise<void> {
      if (notes.get().length === 0) return;
      const place = at === undefined ? null : await realFolder(at);
      const inUse = await Promise.all(libraries.map(realFolder));
      for (const note of notes.get().filter(({ target }) => place === null || overlap(target, place))) {
        const hasServed = await clear(note, inUse, signal).catch((error: unknown) => {
          if (isCancelled(error)) return false;
          throw error;
        });
        if (hasServed) await notes.set(without(note.target));
      }
    },
  };
}
