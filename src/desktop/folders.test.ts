/*
 * Checks where the folders land for a given environment and platform, and that the user data
 * folder ends up closed to others. Temporary folders stand in for the home, so no real settings
 * are read.
 */
import { chmodSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../test/support/temp-folder.ts';
import { keepPrivate, userFolders } from './folders.ts';

test('Documents goes by the name that the desktop gave it', () => {
  const HOME = tempFolder({ '.config/user-dirs.dirs': '# names\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n' });
  expect(userFolders('Ostrel', { HOME }, 'linux').documents).toBe(path.join(HOME, 'Dokumente'));
});

test('a moved home takes everything along, whatever the system’s variables say', () => {
  const home = tempFolder();
  const env = { OSTREL_HOME: home, XDG_CONFIG_HOME: '/real', XDG_DATA_HOME: '/real', APPDATA: '/real' };
  // The "/real" values are absolute and would be accepted without OSTREL_HOME. Filtering for
  // strays makes a failure show the offending paths.
  for (const platform of ['linux', 'darwin', 'win32'] as const) {
    expect(Object.values(userFolders('Ostrel', env, platform)).filter((it) => !it.startsWith(home))).toEqual([]);
  }
});

test.skipIf(process.platform === 'win32')('nobody else may look into the user data, also where they once could', () => {
  const open = tempFolder();
  chmodSync(open, 0o755);
  // The first folder exists with mode 755, which mkdir leaves alone; the second has yet to be
  // made, parents included.
  for (const folder of [open, path.join(open, 'config', 'Ostrel')]) {
    keepPrivate(folder);
    expect(statSync(folder).mode & 0o777).toBe(0o700);
  }
});
