// Creates, renames, moves and deletes the plain folders of a library, and moves files between them.
// Nothing here replaces or removes what somebody wrote. A failure of the disk is a reply that may be tried again.

import type { Dirent } from 'node:fs';
import path from 'node:path';
import { counted } from '../../../shared/counted.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { type Failure, failure, type Reply } from '../../../shared/reply.ts';
import type { FolderReply } from '../../../shared/requests/library.ts';
import { diskSentenceFor } from '../../kit/disk-sentences.ts';
import { diskFiles, type Files, pathExists } from '../../kit/files.ts';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { isSafeFileStem, isSafeToken } from '../../kit/safe-names.ts';
import { deriveStem, nextFreeStem } from '../../packages/ids.ts';
import { isLibraryFileName, isSkippedFolder, OS_CRUFT } from '../../storage/library-names.ts';
import { joinRel } from '../listing/library-walk.ts';
import { type FolderPlace, resolveUnderRoot, validateFolderName } from './folder-names.ts';
import { moveAcrossVolumes } from './move-across-volumes.ts';

const SAYS = Object.freeze({
  gone: 'That folder no longer exists.',
  destinationGone: 'The destination folder no longer exists.',
  taken: 'A folder with that name already exists here.',
  outside: 'That location is outside the library.',
  unexpected: 'The library folder couldn’t be changed. Try again in a moment.',
});

export type Folders = ReturnType<typeof createFolders>;

interface Deps {
  root: () => string;
  /** Hears of each file or folder that now lies elsewhere, before anybody else can ask for it. */
  onMoved: (from: string, to: string) => void;
  log: LogLine;
  files?: Files;
}

/** A name in another script stays as it is: made plain, nothing of it would be left. */
function stemAfterMove(name: string): string {
  const staysAsItIs = isSafeToken(name) || (isSafeFileStem(name) && /\P{ASCII}/u.test(name));
  return staysAsItIs ? name : deriveStem(name);
}

const isShown = (entry: Dirent) => (entry.isDirectory() ? !isSkippedFolder(entry.name) : isLibraryFileName(entry.name));

/** A folder that looks empty in the library may hold files of other programs. */
function notEmpty(contents: Dirent[]): string {
  const [first, ...others] = contents.map(({ name }) => name).sort();
  const unseen = `Ostrel doesn’t show “${first}”${others.length > 0 ? ` and ${counted(others.length, 'other')}` : ''}.`;
  return `This folder isn’t empty. Move or delete its contents first.${contents.some(isShown) ? '' : ` ${unseen}`}`;
}

export function createFolders({ root, onMoved, log, files = diskFiles }: Deps) {
  /** The system's own words go to the log. */
  function failed(error: unknown): Failure {
    log(`[folders] failed: ${errorMessage(error)}`);
    return failure(diskSentenceFor(error) ?? SAYS.unexpected);
  }

  async function onDisk<Good>(work: () => Promise<Reply<Good>>): Promise<FolderReply<Good>> {
    try {
      return await work();
    } catch (error) {
      return { ...failed(error), code: errorCode(error) ?? undefined, retryable: true };
    }
  }

  /** A folder that is there, and that no link leads out of the library or into its hidden part. */
  async function existing(
    rel: unknown,
    whenGone: string = SAYS.gone,
    whenForeign: string = SAYS.outside,
  ): Promise<Reply<FolderPlace>> {
    const place = resolveUnderRoot(root(), rel);
    if (!place.ok) return place;
    const [realRoot, real, found] = await Promise.all([
      files.realpath(root()),
      files.realpath(place.abs),
      files.stat(place.abs),
    ]).catch(() => []);
    if (!realRoot || !real || !found?.isDirectory()) return failure(whenGone, 'gone');
    const hidden = path.relative(realRoot, real).toLowerCase().split(path.sep).includes(INTERNAL_PARENT);
    return hidden || !isLexicallyUnder(real, realRoot) ? failure(whenForeign) : place;
  }

  async function belowRoot(rel: unknown, verb: string): Promise<Reply<FolderPlace>> {
    const place = await existing(rel, SAYS.gone, `That folder can’t be ${verb}.`);
    return place.ok && place.rel === '' ? failure(`The library root can’t be ${verb}.`) : place;
  }

  async function move<Good>(from: string, to: string, what: string, done: Good): Promise<FolderReply<Good>> {
    const renamed = await onDisk(() => files.rename(from, to).then(() => ({ ok: true })));
    if (!renamed.ok && renamed.code !== 'EXDEV') return renamed;
    if (!renamed.ok && !(await moveAcrossVolumes(from, to, files))) {
      return failure(`The ${what} could not be copied to the new location.`);
    }
    onMoved(from, to);
    return { ok: true, ...done };
  }

  /** A Mac can spell "ä" with two characters. Elsewhere that is a name of its own, which looks the same. */
  async function isTaken(place: string): Promise<boolean> {
    const wanted = path.basename(place).normalize();
    const names = await files.readdir(path.dirname(place)).catch(() => []);
    return names.some((name) => name.normalize() === wanted) || (await pathExists(place, files));
  }

  async function relocate(folder: FolderPlace, rel: string, whenTaken: string): Promise<FolderReply<{ rel: string }>> {
    if (rel === folder.rel) return { ok: true, rel };
    const target = path.resolve(root(), rel);
    return (await isTaken(target)) ? failure(whenTaken) : move(folder.abs, target, 'folder', { rel });
  }

  async function createFolder(parentRel: unknown, name: unknown): Promise<FolderReply<{ rel: string }>> {
    const valid = validateFolderName(name);
    if (!valid.ok) return valid;
    const parent = await existing(parentRel, 'The parent folder no longer exists.');
    if (!parent.ok) return parent;
    const rel = joinRel(parent.rel, valid.name);
    const place = path.join(parent.abs, valid.name);
    if (await isTaken(place)) return failure(SAYS.taken);
    const made = await onDisk(() => files.mkdir(place).then(() => ({ ok: true, rel })));
    return !made.ok && made.code === 'EEXIST' ? failure(SAYS.taken) : made;
  }

  async function renameFolder(rel: unknown, newName: unknown): Promise<FolderReply<{ rel: string }>> {
    const valid = validateFolderName(newName);
    if (!valid.ok) return valid;
    const folder = await belowRoot(rel, 'renamed');
    return folder.ok ? relocate(folder, path.posix.join(folder.rel, '..', valid.name), SAYS.taken) : folder;
  }

  async function moveFolder(rel: unknown, destParentRel: unknown): Promise<FolderReply<{ rel: string }>> {
    const folder = await belowRoot(rel, 'moved');
    if (!folder.ok) return folder;
    const parent = await existing(destParentRel, SAYS.destinationGone);
    if (!parent.ok) return parent;
    if (isLexicallyUnder(parent.abs, folder.abs)) return failure('A folder can’t be moved into itself.');
    const whenTaken = 'A folder with that name already exists in the destination folder.';
    return relocate(folder, joinRel(parent.rel, path.basename(folder.abs)), whenTaken);
  }

  /** Unlinks nothing but what the system itself leaves in every folder. */
  async function deleteFolder(rel: unknown): Promise<FolderReply> {
    const folder = await belowRoot(rel, 'deleted');
    if (!folder.ok) return folder;
    const entries = await files.readdir(folder.abs, { withFileTypes: true }).catch(() => null);
    if (!entries) return failure(SAYS.gone);
    const contents = entries.filter(({ name }) => !OS_CRUFT.includes(name));
    if (contents.length > 0) return { ...failure(notEmpty(contents)), code: 'not-empty' };
    for (const { name } of entries) await files.unlink(path.join(folder.abs, name)).catch(() => {});
    return onDisk(() => files.rmdir(folder.abs).then(() => ({ ok: true })));
  }

  /** For packages and process files. The path was read from the disk, so the file may have any name. */
  async function moveDocument(file: string, destRel: unknown): Promise<FolderReply<{ rel: string; slug: string }>> {
    if (!isLexicallyUnder(file, root())) return failure('That document is outside the library.');
    if (!(await files.stat(file).catch(() => null))?.isFile()) return failure('That document no longer exists.');
    const folder = await existing(destRel, SAYS.destinationGone);
    if (!folder.ok) return folder;
    const { dir, name, ext } = path.parse(path.resolve(file));
    if (dir === folder.abs) return { ok: true, rel: folder.rel, slug: name };

    const placeOf = (stem: string) => path.join(folder.abs, stem + ext);
    const slug = await nextFreeStem(stemAfterMove(name), (stem) => isTaken(placeOf(stem)));
    return move(path.resolve(file), placeOf(slug), 'document', { rel: folder.rel, slug });
  }

  return { existing, failed, createFolder, renameFolder, moveFolder, deleteFolder, moveDocument };
}
