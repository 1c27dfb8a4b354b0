// Copies a whole library into another folder and proves that every byte arrived. It changes nothing in the old folder,
// overwrites nothing in the new one, and takes back what it has made when anything fails.

import { randomInt } from 'node:crypto';
import path from 'node:path';
import { codedError } from '../../../../shared/errors.ts';
import { fieldsOf } from '../../../../shared/plain.ts';
import type { LibraryMoveProgress } from '../../../../shared/requests/storage.ts';
import { isCancelled, stopIfCancelled } from '../../../kit/cancelled.ts';
import { diskSentenceFor } from '../../../kit/disk-sentences.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { diskFiles, type Files, pathExists } from '../../../kit/files.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { confinedRealDirAsync, safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { sideBySide } from '../../../kit/side-by-side.ts';
import { blocksZeroMeansDataless } from '../../cloud/sync-state.ts';
import { readIdentity } from '../../identity/identity-file.ts';
import { realFolder } from '../../library-bounds.ts';
import { FOLDER_GONE } from '../../storage-root.ts';
import { overlap } from '../destination-scan.ts';
import { type Carrying, carryFile, FILE_NOT_WRITTEN } from './carry-file.ts';
import type { HalfCopies } from './half-copies.ts';
import { whyIncomplete } from './source-checks.ts';
import {
  isIdentity,
  keyOf,
  type SourceFile,
  type SourceWalk,
  totalBytes,
  type WalkedDisk,
  walkSource,
} from './source-walk.ts';
import { takeBack } from './take-back.ts';

/**
 * Holds for copying and for checking, which run one after the other. Looking whether a name exists
 * reads no contents, so more of those may run at once.
 */
const FILES_AT_ONCE = 4;
const LOOKS_AT_ONCE = 16;
const TARGET_GONE =
  'The new location can’t be reached any more, so your library stays where it is. Check that its drive is connected, then try again.';

/**
 * inCloud is left out because walkWhole throws unless that list is empty.
 */
export interface RelocationManifest extends Omit<SourceWalk, 'inCloud'> {
  sourceReal: string;
  bytes: number;
  /** The checksum of each file, by its names with "/" between them. */
  copied: ReadonlyMap<string, string>;
  /** Removes the copy again, for a switch that fails after all. Never fails. */
  rollBack(): Promise<void>;
  /** The copy is the library now. */
  keep(): Promise<unknown>;
}

export interface MoveWish extends WalkedDisk, Pick<Carrying, 'clock' | 'signal'> {
  sourceRoot: string;
  target: string;
  log: LogLine;
  /**
   * begin comes before anything of the library is written, completing before the identity files,
   * and end once the copy is kept or wholly taken back. Without it, nothing records a move that is
   * killed.
   */
  halfCopies?: Pick<HalfCopies, 'begin' | 'completing' | 'end'>;
  /**
   * Called from within the copy, so an error thrown here ends the move and takes the copy back.
   */
  tell?: (progress: LibraryMoveProgress) => void;
}

interface Move extends Carrying {
  targetReal: string;
  platform: NodeJS.Platform;
}

type Counting = (phase: 'copying' | 'checking', file: SourceFile) => void;

/** Every byte is read twice: once for the copy, and once to check it. */
function createTally(walked: SourceFile[], tell: MoveWish['tell']): Counting {
  const [total, bytes] = [walked.length, totalBytes(walked)];
  // Each phase counts its own files from 1 up to the total, while the share runs on through both.
  const done = { copying: 0, checking: 0 };
  let read = 0;
  tell?.({ phase: 'copying', done: 0, total, share: 0 });
  return (phase, { size }) => {
    read += size;
    // With files of 300 and 100 bytes, the first copy gives 300 / 800 = 0.375, all copies 0.5 and
    // all checks 1. If every file is empty, the 1 avoids 0 / 0. A file that vanished is counted as
    // copied but not as checked, so the share then ends below 1.
    tell?.({ phase, done: ++done[phase], total, share: read / (2 * bytes || 1) });
  };
}

/**
 * Goes through all folders of the library, also those that the target has, so that an unsuitable
 * one is found before any file is written.
 */
async function makeFolders(dirs: string[][], { targetReal }: Move): Promise<void> {
  for (const segs of dirs) {
    const folder = await safeMkdirpUnderAsync(targetReal, segs);
    if (!folder) throw codedError('destination-unsafe', 'A folder at the new location could not be created safely.');
  }
}

async function copyFile(file: SourceFile, move: Move) {
  // Resolved anew for each file, because a folder made a moment ago may have been replaced by a
  // link that leads elsewhere.
  const folder = await confinedRealDirAsync(move.targetReal, path.join(move.targetReal, ...file.segs));
  if (!folder) throw codedError('destination-unsafe', 'A folder at the new location could not be written safely.');
  const carried = await carryFile(file, folder, move);
  // Null when the file has gone from the library since the walk. Size and checksum are those of
  // what was carried, which may be newer than what the walk saw.
  return carried && { ...carried, file, placed: path.join(folder, file.name) };
}

async function copyAndVerify(
  walked: SourceFile[],
  move: Move,
  count: Counting = () => {},
): Promise<[string, string][]> {
  // All copies are made before the first is checked. Cancelling is noticed before each file in
  // both rounds.
  const carried = await sideBySide(walked, FILES_AT_ONCE, async (file) => {
    stopIfCancelled(move.signal);
    const copy = await copyFile(file, move);
    count('copying', file);
    return copy;
  });
  const copies = carried.filter((copy) => copy !== null);
  await sideBySide(copies, FILES_AT_ONCE, async ({ placed, size, sha256, file }) => {
    stopIfCancelled(move.signal);
    // lstat does not follow links, so a link in the copy's place is no file and fails the check.
    // So does a copy that cannot be looked at.
    const found = await move.files.lstat(placed).catch(() => null);
    const isHere =
      found?.isFile() && found.size === size && !blocksZeroMeansDataless(move.platform, size, found.blocks);
    // Size and blocks come first: a copy of the wrong length, or without its data on this disk,
    // fails without being read.
    if (isHere && (await digestOf(placed)) === sha256) return count('checking', file);
    throw codedError('verification-failed', 'A copied file did not arrive intact at the new location.');
  });
  return copies.map(({ file, sha256 }) => [keyOf(file), sha256]);
}

async function verifyIdentity(id: string | null, { targetReal }: Move): Promise<void> {
  // A library without an id has nothing to compare. Otherwise the id is read back from the new
  // folder.
  if (id === null || (await readIdentity(targetReal)).id === id) return;
  throw codedError('verification-failed', 'The library’s identity did not arrive at the new location.');
}

export async function walkWhole(sourceReal: string, disk: WalkedDisk): Promise<SourceWalk> {
  const walk = await walkSource(sourceReal, disk);
  // Files in the cloud are reported before other gaps, as downloading them is something the user
  // can do at once.
  const [missing, incomplete] = [walk.inCloud.length, whyIncomplete(walk)];
  if (missing > 0) {
    const sentence = `${missing} file(s) in your library are still in the cloud and not on this computer.`;
    throw codedError('source-not-downloaded', sentence);
  }
  if (incomplete) throw codedError('source-unreadable', incomplete);
  return walk;
}

/** An hour of copying should not end on a full disk. A drive that does not know its size is only tried. */
async function checkSpace(needed: number, targetReal: string, files: Files): Promise<void> {
  const drive = await files.statfs(targetReal).catch(() => null);
  // bavail counts the blocks open to ordinary users, without those reserved for the system.
  // Infinity lets an unknown size pass the next line.
  const free = drive && drive.blocks > 0 ? drive.bavail * drive.bsize : Number.POSITIVE_INFINITY;
  if (free >= needed) return;
  const size = (bytes: number) => `${Math.ceil(bytes / 1e6).toLocaleString('en-US')} MB`;
  const sentence = `Your library needs ${size(needed)}, and the new location has only ${size(free)} free. Nothing was moved — free some space there, or choose another folder.`;
  throw codedError('destination-full', sentence);
}

/** The folders that the target lacks. Throws when a file stands where one of the library's has to go. */
async function newFolders({ dirs, files }: SourceWalk, targetReal: string): Promise<string[]> {
  const isThere = (segs: string[]) => pathExists(path.join(targetReal, ...segs));
  const present = await sideBySide(dirs, LOOKS_AT_ONCE, isThere);
  const missing = new Set(dirs.filter((_, at) => !present[at]).map((segs) => path.join(...segs)));
  // Nothing can stand in the way inside a folder that does not exist. If the target has Plant but
  // not .ostrel_library, only files in Plant and at the top level are looked up.
  const inPresent = files.filter(({ segs }) => segs.length === 0 || !missing.has(path.join(...segs)));
  await sideBySide(inPresent, LOOKS_AT_ONCE, async ({ segs, name }) => {
    if (!(await isThere([...segs, name]))) return;
    const shown = [...segs, name].join(' › ');
    const sentence = `“${shown}” is at the new location already. Nothing was moved — choose another folder, or move that file away first.`;
    throw codedError('destination-occupied', sentence);
  });
  // Only these folders may be removed when the copy is taken back; the others were there before.
  return [...missing];
}

/** A drive that was pulled out fails in a hundred ways, none of which says so. */
async function inWords(error: unknown, { sourceReal, targetReal, files }: Move): Promise<unknown> {
  // The order counts: cancelling is no failure and passes unchanged, and a missing folder explains
  // whatever error came of it.
  if (isCancelled(error)) return error;
  if (!(await pathExists(sourceReal, files))) return codedError('source-gone', FOLDER_GONE, error);
  if (!(await pathExists(targetReal, files))) return codedError('destination-gone', TARGET_GONE, error);
  // An error without a syscall was not raised by the system, so it has its own sentence already. A
  // system error stays only if there is a sentence for it, as for a full disk.
  const isOurs = fieldsOf(error).syscall === undefined || diskSentenceFor(error) !== null;
  return isOurs ? error : codedError('destination-unsafe', FILE_NOT_WRITTEN, error);
}

export async function moveLibraryTree(wish: MoveWish): Promise<RelocationManifest> {
  const { files = diskFiles, platform = process.platform, clock, signal, halfCopies } = wish;
  const sourceReal = await realFolder(wish.sourceRoot);
  // The folder has to exist before its real path can be asked for. Comparing real paths shows an
  // overlap even when a link hides it.
  await files.mkdir(wish.target, { recursive: true });
  const targetReal = await files.realpath(wish.target);
  if (overlap(sourceReal, targetReal)) {
    throw codedError('overlaps-current', 'The new location overlaps the current library.');
  }
  const [walk, { id }] = [await walkWhole(sourceReal, wish), await readIdentity(sourceReal)];
  const bytes = totalBytes(walk.files);
  await checkSpace(bytes, targetReal, files);
  // Must be asked before anything is made, since afterwards new folders could not be told from old
  // ones.
  const folders = await newFolders(walk, targetReal);

  // The folders are listed before they exist, so a failure halfway through making them is covered
  // too. Files join the list as they are made.
  const made = { files: [] as string[], folders: folders.map((folder) => path.join(targetReal, folder)) };
  const move: Move = {
    sourceReal,
    targetReal,
    files,
    platform,
    clock,
    signal,
    mark: randomInt(2 ** 47),
    made: (file) => void made.files.push(file),
  };
  async function rollBack(): Promise<void> {
    // Only a result of 0 ends the note. Otherwise it stays, and clearAway can try again later.
    if ((await takeBack(made, targetReal, files)) === 0) await halfCopies?.end(targetReal);
  }

  const documents = walk.files.filter((file) => !isIdentity(file));
  let copied: [string, string][] = [];
  const copies = walk.files.map(({ segs, name, size, mtimeMs }) => ({ file: path.join(...segs, name), size, mtimeMs }));
  // Written down before the first folder is made, so a move killed at any later point can be found
  // again.
  await halfCopies?.begin({ source: sourceReal, target: targetReal, folders, copies, mark: move.mark });
  try {
    await makeFolders(walk.dirs, move);
    copied = await copyAndVerify(documents, move, createTally(documents, wish.tell));
    // Last of all: half a library, left by a move that was killed, must not pass for this one.
    await halfCopies?.completing(targetReal);
    // Neither counted nor added to `copied`, which therefore lists documents only.
    await copyAndVerify(walk.files.filter(isIdentity), move);
    await verifyIdentity(id, move);
    // The last chance to cancel. After this the copy stands until the caller chooses keep or
    // rollBack.
    stopIfCancelled(signal);
  } catch (error) {
    // Awaited before the error is put into words, so the caller hears of the failure only when the
    // copy has been taken back as far as possible.
    await rollBack();
    throw await inWords(error, move);
  }
  wish.log(`moved ${walk.files.length} file(s), ${bytes} byte(s), verified; ${walk.skipped.length} not copied`);
  return {
    ...walk,
    sourceReal,
    bytes,
    copied: new Map(copied),
    rollBack,
    keep: async () => halfCopies?.end(targetReal),
  };
}
