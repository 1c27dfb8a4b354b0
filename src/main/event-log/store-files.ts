// The files of the log and of the content store. Each is named by its content, so it is written once and never changed.
// Anybody who shares the library can put a link there, and none is followed.

import { closeSync, lstatSync, openSync, readSync } from 'node:fs';
import fs, { constants } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { INTERNAL_PARENT } from '../kit/internal-folder.ts';
import { confinedRealDirAsync, safeMkdirpUnderAsync } from '../kit/path-confine.ts';
import { writeFileSafely } from '../kit/write-file.ts';
import { entriesOrNone, type FolderEntry } from '../storage/cloud/cloud-entries.ts';
import { blocksZeroMeansDataless, MAX_JSON_FILE_BYTES, placeholderReason } from '../storage/cloud/sync-state.ts';

export interface RefusedStore {
  ok: false;
  reason: string;
}

/** `written` is false when the file was there already. */
export type Stored = { ok: true; written: boolean } | RefusedStore;

const BUSY_PATIENCE_MS = 2000;
const NEVER_THROUGH_A_LINK = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);

export const refused = (reason: string): RefusedStore => ({ ok: false, reason });

const realRootOf = (root: string) => fs.realpath(path.resolve(root)).catch(() => null);

/** `folders` lie below the library's hidden folder. */
export async function storeOnce(
  root: string,
  folders: string[],
  name: string,
  content: string | Uint8Array,
): Promise<Stored> {
  const realRoot = root === '' ? null : await realRootOf(root);
  if (realRoot === null) return refused('root-unresolvable');
  const made = await safeMkdirpUnderAsync(realRoot, [INTERNAL_PARENT, ...folders]);
  if (made === null) return refused('confinement-mkdir');
  if ((await confinedRealDirAsync(realRoot, made)) === null) return refused('confinement-reconfirm');

  const target = path.join(made, name);
  const found = await fs.lstat(target).catch(() => null);
  if (found?.isSymbolicLink()) return refused('destination-is-symlink');
  if (found?.isFile()) return { ok: true, written: false };
  try {
    await writeFileSafely(target, content, { totalMs: BUSY_PATIENCE_MS });
    return { ok: true, written: true };
  } catch (error) {
    return refused(`write-failed:${errorMessage(error)}`);
  }
}

/** The real folders in a folder, by their full paths. */
export async function storeFoldersIn(folder: string, isWanted: (name: string) => boolean): Promise<string[]> {
  const wanted = (await entriesOrNone(folder)).filter((entry) => entry.isDirectory() && isWanted(entry.name));
  return wanted.map(({ name }) => path.join(folder, name));
}

/** The real folders in one store. None when the way to it leads through a link. */
export async function foldersOfStore(root: string, store: string, isWanted: (name: string) => boolean) {
  const realRoot = root === '' ? null : await realRootOf(root);
  if (realRoot === null) return [];
  const folder = path.join(realRoot, INTERNAL_PARENT, store);
  return (await realRootOf(folder)) === folder ? storeFoldersIn(folder, isWanted) : [];
}

type StoredText = { ok: true; text: string } | RefusedStore;

/** For a thread, where thousands of files are read in one go. The entry was no placeholder of Windows. */
export function readStoredTextNow(file: string): StoredText {
  let handle: number | undefined;
  try {
    const found = lstatSync(file);
    const { size, blocks } = found;
    if (!found.isFile()) return refused('confinement');
    if (size > MAX_JSON_FILE_BYTES) return refused('too-large');
    if (blocksZeroMeansDataless(process.platform, size, blocks)) return refused('not-on-this-disk');
    handle = openSync(file, NEVER_THROUGH_A_LINK);
    const buffer = Buffer.allocUnsafe(size);
    return { ok: true, text: buffer.toString('utf8', 0, readSync(handle, buffer)) };
  } catch {
    return refused('unreadable');
  } finally {
    if (handle !== undefined) closeSync(handle);
  }
}

/** Of a file in one of those folders. One that is still in the cloud is not waited for. */
export async function readStoredText(file: string, { cloud }: Pick<FolderEntry, 'cloud'>): Promise<StoredText> {
  try {
    const found = await fs.lstat(file);
    if (!found.isFile()) return refused('confinement');
    if (found.size > MAX_JSON_FILE_BYTES) return refused('too-large');
    if (await placeholderReason(file, found, { cloud, hasStub: false })) return refused('not-on-this-disk');
    await using handle = await fs.open(file, NEVER_THROUGH_A_LINK);
    const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(found.size));
    return { ok: true, text: buffer.toString('utf8', 0, bytesRead) };
  } catch {
    return refused('unreadable');
  }
}
