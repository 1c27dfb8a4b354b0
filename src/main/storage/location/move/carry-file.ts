// Carries one file of a move: read without following a link, flushed, and placed where nothing may be overwritten.

import { createHash } from 'node:crypto';
import { constants, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { codedError, errorCode } from '../../../../shared/errors.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import { type BusyOptions, isBusy, retryBusy } from '../../../kit/busy-retry.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { diskSentenceFor } from '../../../kit/disk-sentences.ts';
import type { Files } from '../../../kit/files.ts';
import { confinedRealDirAsync } from '../../../kit/path-confine.ts';
import { isGone, type SourceFile, stampOf } from './source-walk.ts';

export const FILE_NOT_WRITTEN = 'A file could not be written safely at the new location. Nothing was removed.';
const CHUNK_BYTES = 2 ** 20;
const NAME_REFUSED = ['EINVAL', 'EILSEQ', 'ENAMETOOLONG'];
const NO_EXCLUSIVE_CREATE = ['ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EINVAL'];

export interface Carrying {
  sourceReal: string;
  files: Files;
  clock?: BusyOptions['clock'];
  /** In the names of the move's temporary files. */
  mark: number;
  /** Hears of every file that the move has made, as soon as it exists. */
  made(file: string): void;
  signal?: AbortSignal;
}

/** Of the bytes that were read. */
export interface CarriedFile {
  size: number;
  sha256: string;
}

const sourceChanged = (cause?: unknown) =>
  codedError(
    'source-changed',
    'Your library changed while it was being moved. Nothing was removed — try again.',
    cause,
  );

function notPlaced(error: unknown): Error {
  if (errorCode(error) === 'EEXIST') {
    return codedError(
      'destination-occupied',
      'Something appeared at the new location while the library was being moved.',
    );
  }
  if (isOneOf(NO_EXCLUSIVE_CREATE, errorCode(error))) {
    return codedError(
      'destination-unsupported',
      'The new location cannot guarantee a file is never overwritten while the library is moved there. Nothing was removed — choose a folder on this computer, or one your cloud app syncs locally.',
    );
  }
  return codedError('destination-unsafe', diskSentenceFor(error) ?? FILE_NOT_WRITTEN, error);
}

const patiently = <T>(target: string, { clock }: Carrying, work: () => Promise<T>) =>
  retryBusy(work, { what: 'moving the library', target, clock });

/** Only the start of a long name is used, or the temporary's would be more than the system allows. */
export function temporaryFor(copy: string, mark: number): string {
  const { dir, base } = path.parse(copy);
  const own = createHash('sha256').update(base).digest('hex').slice(0, 12);
  return path.join(dir, `.${[...base].slice(0, 48).join('')}.move-tmp.${mark}.${own}`);
}

/** Sticks and shares often take fewer names than the disk that the library comes from. */
function nameRefused({ segs, name }: SourceFile, error: unknown): unknown {
  if (!isOneOf(NAME_REFUSED, errorCode(error))) return error;
  const shown = [...segs, name].join(' › ');
  const sentence = `The new location can’t store a file under the name “${shown}”. Nothing was removed — give it a shorter name without special characters, then try again.`;
  return codedError('destination-unsafe', sentence, error);
}

async function openOriginal({ segs, name }: SourceFile, { sourceReal, files }: Carrying): Promise<FileHandle> {
  const folder = await confinedRealDirAsync(sourceReal, path.join(sourceReal, ...segs));
  if (!folder) throw sourceChanged();
  // Without O_NONBLOCK, a pipe that was put in the file's place would hold the move for ever.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
  return files.open(path.join(folder, name), flags).catch((error: unknown) => {
    if (!isBusy(error)) throw sourceChanged(error);
    const shown = [...segs, name].join(' › ');
    throw codedError(
      'source-unreadable',
      `“${shown}” can’t be read right now. Nothing was removed — try again.`,
      error,
    );
  });
}

async function copyHashing(
  original: FileHandle,
  copy: FileHandle,
  size: number,
  signal?: AbortSignal,
): Promise<string> {
  const hash = createHash('sha256');
  const buffer = Buffer.allocUnsafe(Math.min(size, CHUNK_BYTES));
  for (let left = size; left > 0; ) {
    stopIfCancelled(signal);
    const { bytesRead } = await original.read(buffer, 0, Math.min(left, buffer.length));
    if (bytesRead === 0) throw sourceChanged();
    const chunk = buffer.subarray(0, bytesRead);
    hash.update(chunk);
    await copy.writeFile(chunk);
    left -= bytesRead;
  }
  return hash.digest('hex');
}

/** The file is looked at before and after, for one that is rewritten in place would arrive torn and still verify. */
async function copyNoFollow(file: SourceFile, temporary: string, carrying: Carrying): Promise<CarriedFile> {
  await using original = await openOriginal(file, carrying);
  const before = await original.stat({ bigint: true });
  if (!before.isFile()) throw sourceChanged();

  // A private file stays private.
  const mode = (Number(before.mode) & 0o777) | 0o600;
  const opening = patiently(temporary, carrying, () => carrying.files.open(temporary, 'wx', mode));
  await using copy = await opening.catch((error: unknown) => {
    throw nameRefused(file, error);
  });
  carrying.made(temporary);
  const size = Number(before.size);
  const sha256 = await copyHashing(original, copy, size, carrying.signal);
  // Some network drives keep only their own times. A part of a copy then stays, should the move be killed.
  await copy.utimes(before.mtime, before.mtime).catch(() => {});
  await copy.sync();
  if (stampOf(await original.stat({ bigint: true })) !== stampOf(before)) throw sourceChanged();
  return { size, sha256 };
}

/** Others go on working in the library. What they have changed since the walk is taken as it is now. */
async function copyAsItIs(file: SourceFile, temporary: string, carrying: Carrying): Promise<CarriedFile | null> {
  const { sourceReal, files } = carrying;
  try {
    return await copyNoFollow(file, temporary, carrying);
  } catch (error) {
    if (errorCode(error) !== 'source-changed') throw error;
    await files.rm(temporary, { force: true });
    return (await isGone(sourceReal, file)) ? null : copyNoFollow(file, temporary, carrying);
  }
}

async function placeExclusive(temporary: string, destination: string, carrying: Carrying): Promise<void> {
  const { files, made } = carrying;
  try {
    await files.link(temporary, destination);
    made(destination);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw error;
    // No hard links here (FAT, many shares and cloud drives), so an empty file takes the name first.
    await (await patiently(destination, carrying, () => files.open(destination, 'wx'))).close();
    made(destination);
    return patiently(destination, carrying, () => files.rename(temporary, destination));
  }
  await patiently(temporary, carrying, () => files.unlink(temporary));
}

/** Null for a file that somebody has deleted or renamed since the walk. */
export async function carryFile(file: SourceFile, folder: string, carrying: Carrying): Promise<CarriedFile | null> {
  const destination = path.join(folder, file.name);
  const temporary = temporaryFor(destination, carrying.mark);
  const carried = await copyAsItIs(file, temporary, carrying);
  if (!carried) return null;
  await placeExclusive(temporary, destination, carrying).catch((error: unknown) => {
    // Only now does the whole name count.
    throw errorCode(error) === 'ENAMETOOLONG' ? nameRefused(file, error) : notPlaced(error);
  });
  return carried;
}
