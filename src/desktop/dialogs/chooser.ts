// The disk's side of the file and folder chooser: what a folder holds, and whether a path will do.

import { mkdir, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../shared/errors.ts';
import type { UserFolders } from '../folders.ts';
import { otherDrives } from './drives.ts';
import type { ChooserWish, DialogBridge, Place, Verdict } from './shapes.ts';

export type Chooser = Pick<DialogBridge, 'list' | 'judge' | 'makeFolder'>;

export function createChooser(wish: ChooserWish, folders: Pick<UserFolders, 'home' | 'documents'>): Chooser {
  const { home, documents } = folders;
  // Numeric comparison puts b9 before b10, where plain text order would reverse them.
  const byName = new Intl.Collator(undefined, { numeric: true });
  // Dropping "*" leaves an empty list, as does an index without a kind, and `fits` takes an empty
  // list to mean that every name will do.
  const extensionsOf = (kind: number) => wish.kinds[kind]?.extensions.filter((it) => it !== '*') ?? [];
  const fits = (name: string, kind: number) =>
    extensionsOf(kind).length === 0 ||
    extensionsOf(kind).some((it) => name.toLowerCase().endsWith(`.${it.toLowerCase()}`));

  // Asked once when the chooser is made; each listing awaits this same promise, so moving between
  // folders starts no new search.
  const drives = otherDrives(home);
  // An absolute start ignores the documents folder, and an empty one means that folder itself. For
  // "save" the start names a file, so the climb normally ends at its parent.
  const firstFolder = () => nearestFolder(path.resolve(documents, wish.start));

  async function places(): Promise<Place[]> {
    const all = [
      { name: 'Home', path: home },
      { name: 'Desktop', path: path.join(home, 'Desktop') },
      { name: 'Documents', path: documents },
      { name: 'Downloads', path: path.join(home, 'Downloads') },
      { name: 'Computer', path: path.parse(home).root },
    ];
    const kinds = await Promise.all(all.map((place) => whatIs(place.path)));
    return [...all.filter((_place, index) => kinds[index] === 'folder'), ...(await drives)];
  }

  async function judgeSave(named: string, kind: number): Promise<Verdict> {
    // With the PDF kind "b9" becomes "b9.pdf", and "a.txt" becomes "a.txt.pdf". A name can only
    // fail `fits` when there is an extension, so the first one exists here.
    const file = fits(named, kind) ? named : `${named}.${extensionsOf(kind)[0]}`;
    if ((await whatIs(path.dirname(file))) !== 'folder')
      return { problem: `There is no folder “${path.dirname(file)}”.` };
    // Looked up afresh, because `judge` looked at the name before an extension was added.
    const there = await whatIs(file);
    if (there === 'folder') return { enter: file };
    return there === 'file' ? { replaces: file } : { chosen: file };
  }

  return {
    async list(asked, kind, typed) {
      const folder = asked ?? (await firstFolder());
      const found = await readdir(folder, { withFileTypes: true }).catch((error) => {
        throw new Error(`This folder can’t be opened (${errorCode(error)}).`);
      });
      const entries = await Promise.all(
        found
          .filter(({ name }) => !name.startsWith('.'))
          .map(async (entry) => {
            const full = path.join(folder, entry.name);
            // A directory entry does not tell where a symbolic link leads, so links are followed
            // with `stat`. A broken link counts as a file.
            const isFolder = entry.isSymbolicLink() ? (await whatIs(full)) === 'folder' : entry.isDirectory();
            return { name: entry.name, path: full, isFolder };
          }),
      );
      // The typed name survives a change of folder; with nothing typed, the suggested one is used.
      // The other kinds get the bare folder as suggestion.
      const fileName = wish.kind === 'save' ? path.basename(typed || wish.start) : '';
      return {
        folder,
        parent: path.dirname(folder) === folder ? null : path.dirname(folder),
        entries: entries
          .filter(({ name, isFolder }) => isFolder || (wish.kind !== 'folder' && fits(name, kind)))
          .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName.compare(a.name, b.name)),
        places: await places(),
        suggestion: path.join(folder, fileName),
      };
    },

    async judge(folder, typed, kind) {
      // A typed absolute path replaces the folder, and a relative one is resolved within it. The
      // home folder is given through a function so that a "$" in it is not read as a replacement
      // pattern.
      const named = path.resolve(
        // Enter may come before the first folder is shown.
        folder || (await firstFolder()),
        typed.replace(/^~(?=$|[/\\])/, () => home),
      );
      const there = await whatIs(named);
      if (there === 'folder') return wish.kind === 'folder' ? { chosen: named } : { enter: named };
      if (wish.kind === 'save') return judgeSave(named, kind);
      if (wish.kind === 'open' && there === 'file') return { chosen: named };
      return { problem: `There is no ${wish.kind === 'open' ? 'file' : 'folder'} “${named}”.` };
    },

    async makeFolder(folder, typed) {
      const name = typed.trim();
      // Refuses an empty name, one of dots alone such as "..", and any with a slash, so the new
      // folder lies directly inside the shown one.
      if (!wish.mayCreate || /^\.*$|[/\\]/.test(name)) return { problem: 'Give the folder a name without slashes.' };
      try {
        await mkdir(path.join(folder, name));
        return { enter: path.join(folder, name) };
      } catch (error) {
        const code = errorCode(error);
        return {
          problem: code === 'EEXIST' ? `“${name}” is there already.` : `The folder can’t be made here (${code}).`,
        };
      }
    },
  };
}

/**
 * Any failure of `stat`, including a refused permission, gives null, and whatever is not a folder
 * counts as a file.
 */
async function whatIs(file: string): Promise<'folder' | 'file' | null> {
  const found = await stat(file).catch(() => null);
  return found && (found.isDirectory() ? 'folder' : 'file');
}

async function nearestFolder(start: string): Promise<string> {
  const parent = path.dirname(start);
  // The root is its own parent, which ends the climb even when nothing on the way exists.
  return parent === start || (await whatIs(start)) === 'folder' ? start : nearestFolder(parent);
}
