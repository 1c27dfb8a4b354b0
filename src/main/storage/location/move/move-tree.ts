// Copies a whole library into another folder and proves that every byte arrived. It changes nothing in the old folder,
// overwrites nothing in the new one, and takes back what it has made when anything fails.

import path from 'node:path';
import { codedError } from '../../../../shared/errors.ts';
import { digestOf } from '../../../kit/file-digest.ts';
import { diskFiles, type Files, pathExists } from '../../../kit/files.ts';
import type { LogLine } from '../../../kit/log-file.ts';
import { confinedRealDirAsync, safeMkdirpUnderAsync } from '../../../kit/path-confine.ts';
import { sideBySide } from '../../../kit/side-by-side.ts';
import { blocksZeroMeansDataless } from '../../cloud/sync-state.ts';
import { identityPath, readIdentity } from '../../identity/identity-file.ts';
import { realFolder } from '../../library-bounds.ts';
import { overlap } from '../destination-scan.ts';
import { type Carrying, carryFile } from './carry-file.ts';
import { whyIncomplete } from './source-checks.ts';
import { type Disk, type SourceWalk, totalBytes, type WalkedFile, walkSource } from './source-walk.ts';

const FILES_AT_ONCE = 4;

export interface RelocationManifest extends Omit<SourceWalk, 'inCloud'> {
  sourceReal: string;
  bytes: number;
  /** Removes the copy again, for a switch that fails after all. Never fails. */
  rollBack(): Promise<void>;
}

interface Move extends Carrying {
  targetReal: string;
  platform: NodeJS.Platform;
}

/** What the move has made at the destination, and nothing that was there or has come since. */
function createTrail(targetReal: string, files: Files) {
  const made = { files: [] as string[], folders: [] as string[] };

  async function removeFile(file: string): Promise<void> {
    if (!(await confinedRealDirAsync(targetReal, path.dirname(file)))) return;
    if ((await files.lstat(file)).isFile()) await files.unlink(file);
  }

  async function removeFolder(folder: string): Promise<void> {
    if ((await files.realpath(folder)) === folder) await files.rmdir(folder);
  }

  /** Newest first: the identity file goes before anything that it vouches for. */
  async function rollBack(): Promise<void> {
    for (const file of made.files.toReversed()) await removeFile(file).catch(() => {});
    for (const folder of made.folders.toReversed()) await removeFolder(folder).catch(() => {});
  }

  return { made, rollBack };
}

async function makeFolders(dirs: string[][], { targetReal, files }: Move, made: string[]): Promise<void> {
  for (const segs of dirs) {
    const existed = await pathExists(path.join(targetReal, ...segs), files);
    const folder = await safeMkdirpUnderAsync(targetReal, segs);
    if (!folder) throw codedError('destination-unsafe', 'A folder at the new location could not be created safely.');
    if (!existed) made.push(folder);
  }
}

async function copyFile(file: WalkedFile, move: Move) {
  const folder = await confinedRealDirAsync(move.targetReal, path.join(move.targetReal, ...file.segs));
  if (!folder) throw codedError('destination-unsafe', 'A folder at the new location could not be written safely.');
  return { placed: path.join(folder, file.name), size: file.size, sha256: await carryFile(file, folder, move) };
}

async function copyAndVerify(walked: WalkedFile[], move: Move): Promise<void> {
  const copies = await sideBySide(walked, FILES_AT_ONCE, (file) => copyFile(file, move));
  await sideBySide(copies, FILES_AT_ONCE, async ({ placed, size, sha256 }) => {
    const found = await move.files.lstat(placed).catch(() => null);
    const isHere =
      found?.isFile() && found.size === size && !blocksZeroMeansDataless(move.platform, size, found.blocks);
    if (isHere && (await digestOf(placed)) === sha256) return;
    throw codedError('verification-failed', 'A copied file did not arrive intact at the new location.');
  });
}

async function verifyIdentity({ sourceReal, targetReal }: Move): Promise<void> {
  const [source, target] = await Promise.all([readIdentity(sourceReal), readIdentity(targetReal)]);
  if (source.state !== 'ready' || target.id === source.id) return;
  throw codedError('verification-failed', 'The library’s identity did not arrive at the new location.');
}

async function walkWhole(sourceReal: string, disk: Disk): Promise<SourceWalk> {
  const walk = await walkSource(sourceReal, disk);
  const [missing, incomplete] = [walk.inCloud.length, whyIncomplete(walk)];
  if (missing > 0) {
    const sentence = `${missing} file(s) in your library are still in the cloud and not on this computer.`;
    throw codedError('source-not-downloaded', sentence);
  }
  if (incomplete) throw codedError('source-unreadable', incomplete);
  return walk;
}

export async function moveLibraryTree(
  asked: { sourceRoot: string; target: string; log: LogLine } & Disk & Pick<Carrying, 'clock'>,
): Promise<RelocationManifest> {
  const { files = diskFiles, platform = process.platform, clock } = asked;
  const sourceReal = await realFolder(asked.sourceRoot);
  await files.mkdir(asked.target, { recursive: true });
  const targetReal = await files.realpath(asked.target);
  if (overlap(sourceReal, targetReal)) {
    throw codedError('overlaps-current', 'The new location overlaps the current library.');
  }
  const walk = await walkWhole(sourceReal, asked);

  const { made, rollBack } = createTrail(targetReal, files);
  const move: Move = { sourceReal, targetReal, files, platform, clock, made: (file) => made.files.push(file) };
  const isIdentity = ({ segs, name }: WalkedFile) => path.join(sourceReal, ...segs, name) === identityPath(sourceReal);
  try {
    await makeFolders(walk.dirs, move, made.folders);
    await copyAndVerify(
      walk.files.filter((file) => !isIdentity(file)),
      move,
    );
    // Last of all: half a library, left by a move that was killed, must not pass for this one.
    await copyAndVerify(walk.files.filter(isIdentity), move);
    await verifyIdentity(move);
  } catch (error) {
    await rollBack();
    throw error;
  }
  const bytes = totalBytes(walk.files);
  asked.log(`moved ${walk.files.length} file(s), ${bytes} byte(s), verified; ${walk.skipped.length} not copied`);
  return { ...walk, sourceReal, bytes, rollBack };
}
