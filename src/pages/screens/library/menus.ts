// What each context menu of the library offers, and the right that each entry needs.

import { FileText, Folder, FolderInput, FolderPlus, Pencil, Split, Star, Trash2 } from 'lucide-react';
import type { ListingRow, ProcessRow } from '../../../shared/listing.ts';
import type { Favorite } from '../../../shared/requests/shell.ts';
import { folderSubject, LIBRARY_ROOT_REL, type MoveSubject, processSubject, sopSubject } from '../../rules/folders.ts';
import type { Right } from '../../rules/rights.ts';
import { ProcessIcon } from '../../ui/Icon.tsx';
import type { MenuItem } from '../../ui/Menu.tsx';
import type { LibraryActions } from './actions.ts';
import type { Naming } from './use-folder-tree.ts';

/**
 * Turns a thing in the library into the entries of its menu, as plain data. libraryMenus closes
 * over the actions, the favorites and two callbacks, and returns a builder for each place a menu
 * can open; small helpers give the entries their label, icon and right. Building has no effect: an
 * action or callback runs only when an entry is clicked. `need` is not enforced here but by
 * useContextMenu, which passes the entries through filterMenuByRights before it shows them.
 */
export type MenuEntry = MenuItem & { need?: Right };

interface MenuContext {
  actions: LibraryActions;
  favorites: readonly Favorite[];
  beginNaming(naming: Naming): void;
  askWhereTo(subject: MoveSubject): void;
}

const SEPARATOR = { separator: true } as const;

export function libraryMenus({ actions, favorites, beginNaming, askWhereTo }: MenuContext) {
  const entry = (label: string, icon: typeof Folder, onClick: () => void, need?: Right): MenuEntry => ({
    label,
    icon,
    onClick,
    need,
  });
  const newFolder = (naming: Naming) => entry('New Folder', FolderPlus, () => beginNaming(naming), 'create');
  const rename = (label: string, rel: string) =>
    entry(label, Pencil, () => beginNaming({ kind: 'rename', rel }), 'move');
  const move = (subject: MoveSubject) => entry('Move to…', FolderInput, () => askWhereTo(subject), 'move');
  // Gives two items, the separator and the entry, so callers must spread the result into their
  // list.
  const remove = (onClick: () => void) => [SEPARATOR, { ...entry('Delete', Trash2, onClick, 'remove'), danger: true }];
  // `isFavorite` is fixed when the menu is built. The label and the argument of toggleFavorite
  // share it, so a click does what the label said. No right is asked for.
  function favorite(rel: string, ending = '') {
    const isFavorite = favorites.some((folder) => folder.rel === rel);
    return entry(`${isFavorite ? 'Unfavorite' : 'Favorite'}${ending}`, Star, () =>
      actions.toggleFavorite(rel, isFavorite),
    );
  }

  return {
    sop: (row: ListingRow): MenuEntry[] => [
      entry('Open', FileText, () => actions.openSop(row.id)),
      move(sopSubject(row)),
      ...(row.merged ? [entry('Unmerge…', Split, () => actions.unmergeSop(row.id, row.title), 'restructure')] : []),
      ...remove(() => actions.deleteSop(row.id, row.title)),
    ],
    process: (row: ProcessRow): MenuEntry[] => [
      entry('Open', ProcessIcon, () => actions.openProcess(row)),
      SEPARATOR,
      move(processSubject(row)),
      ...remove(() => actions.deleteProcess(row)),
    ],
    // The root stops before folderSubject and offers only New Folder: it can't be renamed, moved,
    // marked as a favorite or deleted from here.
    folder(rel: string): MenuEntry[] {
      const create = newFolder({ kind: 'new-in-tree', rel });
      if (rel === LIBRARY_ROOT_REL) return [create];
      const subject = folderSubject(rel);
      const deletion = remove(() => actions.deleteFolder(rel, subject.label));
      return [create, rename('Rename', rel), move(subject), favorite(rel), ...deletion];
    },
    /** Beside the items of the folder on screen. */
    list: (rel: string): MenuEntry[] => [
      newFolder({ kind: 'new-above-items', rel }),
      ...(rel === LIBRARY_ROOT_REL ? [] : [favorite(rel, ' this folder'), rename('Rename this folder', rel)]),
    ],
    favorite: (rel: string): MenuEntry[] => [
      entry('Go to folder', Folder, () => actions.showFolder(rel)),
      favorite(rel),
    ],
  };
}
