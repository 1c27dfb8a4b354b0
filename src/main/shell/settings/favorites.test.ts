/*
 * Checks favourites against real folders in a temporary library. The stored list holds absolute
 * paths and may name other libraries, while replies show only folders of the open one, so the
 * tests look at the reply, the settings file or both.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { openLibrary } from '../../../../test/support/open-library.ts';
import { shellRig } from '../../../../test/support/shell-rig.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { moveFavorites } from './favorites.ts';
import { createPreferencesStore } from './preferences-file.ts';

const jsonIn = (file: string) => JSON.parse(readFileSync(file, 'utf8'));

function withFolders() {
  const rig = shellRig();
  putFiles(rig.root, { 'Plant/Pumps/a': '', 'Lab/Pumps/a': '', 'Lab/Acids/a': '', '.hidden/a': '', file: '' });
  return { ...rig, ...rig.launched() };
}

test('favourites are listed by name, as far as they are folders of the open library', async () => {
  const { ask, root, prefsFile } = withFolders();
  putFiles(`${root}-2`, { 'Other/a': '' });
  // Left out are the missing folder, the hidden one, the plain file and the root, and the two
  // spellings of Lab/Pumps count once. Of the equal names, the one stored first stays first.
  const inRoot = ['Plant/Pumps', 'Lab/Pumps', 'Lab/Pumps/', 'Lab/Acids', 'Gone', '.hidden', 'file', '.'];
  writeFileSync(
    prefsFile,
    JSON.stringify({ favorites: [`${root}-2/Other`, ...inRoot.map((rel) => path.join(root, rel))] }),
  );

  expect(await ask('favorites-list')).toEqual({
    ok: true,
    favorites: [
      { rel: 'Lab/Acids', name: 'Acids' },
      { rel: 'Plant/Pumps', name: 'Pumps' },
      { rel: 'Lab/Pumps', name: 'Pumps' },
    ],
  });
});

test('they go with their folder when the library renames it', async () => {
  const { ask, root, prefsFile } = withFolders();
  putFiles(root, { 'Lab 2/a': '' });
  for (const rel of ['Lab', 'Lab/Acids', 'Lab 2']) await ask('favorites-add', { rel });
  // Connects the library's rename to the favourites through the settings file, which is all that
  // the two rigs share here.
  const onMoved = (from: string, to: string) => moveFavorites(createPreferencesStore(prefsFile), from, to);
  await openLibrary({ root: () => root, onMoved }).ask('folder-rename', { rel: 'Lab', newName: 'Works' });
  // Sorted by name, not by path: Acids, Lab 2, Works. Lab 2 stays as it was, being a neighbour of
  // Lab and not a folder in it.
  const favorites = ['Works/Acids', 'Lab 2', 'Works'].map((rel) => ({ rel }));
  expect(await ask('favorites-list')).toMatchObject({ favorites });
});

test('they are added once, survive a page that saves its old settings, and can be removed when their folder is gone', async () => {
  const { ask, root, prefsFile } = withFolders();
  // An entry of another library never shows in the replies here, yet it must outlast adding,
  // saving and removing.
  writeFileSync(prefsFile, '{"favorites":["/another/library/Docs"]}');
  await ask('favorites-add', { rel: 'Lab' });
  expect(await ask('favorites-add', { rel: 'Lab' })).toEqual({ ok: true, favorites: [{ rel: 'Lab', name: 'Lab' }] });
  // Were this empty list saved, both favourites would be lost.
  await ask('prefs-save', { appearance: 'dark', favorites: [] });
  expect(jsonIn(prefsFile)).toMatchObject({
    appearance: 'dark',
    favorites: ['/another/library/Docs', path.join(root, 'Lab')],
  });

  rmSync(path.join(root, 'Lab'), { recursive: true });
  await ask('favorites-remove', { rel: 'Lab' });
  expect(jsonIn(prefsFile).favorites).toEqual(['/another/library/Docs']);
});

// The cases fail at different points: the root is recognised after its path resolves, the plain
// file fails the folder check, and the last two are refused by the library's path rule.
test.each([
  [undefined, 'The library root is always available.'],
  [{ rel: 'file' }, 'That folder no longer exists.'],
  [{ rel: '.hidden' }, 'Folder names can’t start with a dot.'],
  [{ rel: '../userData' }, 'isn’t allowed'],
])('adding %j is refused', async (payload, words) => {
  expect(await withFolders().ask('favorites-add', payload)).toEqual({
    ok: false,
    error: expect.stringContaining(words),
  });
});
