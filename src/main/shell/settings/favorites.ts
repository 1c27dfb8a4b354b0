// Favourite folders. One stored list of absolute paths serves every library the user has opened;
// a request sees only those that are folders of the open one.

import { statSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { Favorite } from '../../../shared/requests/shell.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { orFailure } from '../or-failure.ts';
import type { PreferencesStore } from './preferences-file.ts';

export interface FavoritesDeps {
  preferences: PreferencesStore;
  libraryRoot(): string;
  /** The library's own rule for what a folder path may be. */
  resolveUnderRoot(root: string, rel: string): Reply<{ abs: string }>;
}

function isFolder(folder: string): boolean {
  try {
    return statSync(folder).isDirectory();
  } catch {
    return false;
  }
}

/** Favourites at or below a folder go with it when the program renames or moves it. */
export function moveFavorites(preferences: PreferencesStore, from: string, to: string): void {
  try {
    const stored = preferences.loadPreferences().favorites ?? [];
    if (!stored.some((folder) => isLexicallyUnder(folder, from))) return;
    const follow = (folder: string) =>
      isLexicallyUnder(folder, from) ? path.join(to, path.relative(from, folder)) : folder;
    preferences.savePreferences({ favorites: stored.map(follow) });
  } catch {
    // The folder has moved all the same; it only drops out of the favourites.
  }
}

export function registerFavoriteRequests(
  guardedHandle: GuardedHandle,
  { preferences, libraryRoot, resolveUnderRoot }: FavoritesDeps,
) {
  const root = () => path.resolve(libraryRoot());
  const folderOf = (payload: unknown) => resolveUnderRoot(root(), textOr(fieldsOf<Favorite>(payload).rel));
  // A change builds on the stored list, so here an unreadable file must fail instead of reading as empty.
  const stored = () => preferences.loadPreferences().favorites ?? [];

  function listed() {
    const prefix = path.join(root(), path.sep);
    const folders = new Set(preferences.getPreferences().favorites?.map((folder) => path.resolve(folder)));
    const favorites = [...folders]
      .filter((folder) => folder.startsWith(prefix) && folder !== prefix)
      .map((folder) => ({ folder, rel: folder.slice(prefix.length).replaceAll(path.sep, '/') }))
      .filter(({ folder, rel }) => resolveUnderRoot(root(), rel).ok && isFolder(folder))
      .map(({ folder, rel }) => ({ rel, name: path.basename(folder) }))
      .sort((a, b) => a.name.localeCompare(b.name));
    return { ok: true as const, favorites };
  }

  guardedHandle('favorites-list', () => orFailure(listed, { favorites: [] }));

  guardedHandle('favorites-add', (_, payload) =>
    orFailure(() => {
      const found = folderOf(payload);
      if (!found.ok) return found;
      if (found.abs === root()) return failure('The library root is always available.');
      if (!isFolder(found.abs)) return failure('That folder no longer exists.');
      const favorites = stored();
      if (!favorites.some((folder) => path.resolve(folder) === found.abs)) {
        preferences.savePreferences({ favorites: [...favorites, found.abs] });
      }
      return listed();
    }),
  );

  guardedHandle('favorites-remove', (_, payload) =>
    orFailure(() => {
      const found = folderOf(payload);
      if (!found.ok) return found;
      preferences.savePreferences({ favorites: stored().filter((folder) => path.resolve(folder) !== found.abs) });
      return listed();
    }),
  );
}
