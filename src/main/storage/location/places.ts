// The places offered for a new library: the cloud clients' folders, Documents, and a folder that the user picked.
// Pages know a place by its id alone, so its path never leaves the main process.

import { createHash } from 'node:crypto';
import nodeFs from 'node:fs';
import os from 'node:os';
import { isNetworkPath } from '../../kit/network-guard.ts';
import { syncedFolder } from '../cloud/synced-folder.ts';
import {
  type CloudFolder,
  type Computer,
  cloudFolders,
  type PlaceFiles,
  PROVIDERS,
  pathRules,
} from './cloud-folders.ts';

export interface LibraryPlace {
  id: string;
  label: string;
  kind: 'cloud' | 'local';
  provider: CloudFolder['provider'] | 'documents' | 'picked';
  path: string;
}

/**
 * Sixteen hex digits of the hash are kept. The same kind and the same spelling of a path give the
 * same id at each listing; a path in other capitals gives another id, even where the disk sees one
 * folder.
 */
const placeId = (kind: 'cloud' | 'docs' | 'picked', folder: string) =>
  `${kind}:${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`;

const kindOf = (folder: string, computer: Partial<Computer>) =>
  syncedFolder(folder, computer).synced ? 'cloud' : 'local';

/** A real folder on this computer, into which the program may write. */
export function usableFolder(folder: string, fs: PlaceFiles = nodeFs, platform = process.platform): boolean {
  // Turned down before the disk is touched at all.
  if (folder === '' || isNetworkPath(folder, platform)) return false;
  try {
    // `lstatSync` does not follow links, so a link to a folder fails here as a file would.
    if (!fs.lstatSync(folder).isDirectory()) return false;
    fs.accessSync(folder, nodeFs.constants.W_OK);
    return true;
  } catch {
    // A folder that is missing or may not be written to ends here, since both calls above report
    // by throwing.
    return false;
  }
}

/**
 * `/home/ada/Dropbox/Plant` becomes “Dropbox › Plant”. The root `/` leaves no parts after the
 * split, so the path itself is the label.
 */
export function folderLabel(folder: string, { platform = process.platform }: Partial<Computer> = {}): string {
  const { resolve, sep } = pathRules(platform);
  return resolve(folder).split(sep).filter(Boolean).slice(-2).join(' › ') || folder;
}

/** The caller has resolved the path and tested that it can hold a library. */
export function pickedPlace(folder: string, computer: Partial<Computer> = {}): LibraryPlace {
  const label = folderLabel(folder, computer);
  return { id: placeId('picked', folder), label, kind: kindOf(folder, computer), provider: 'picked', path: folder };
}

function cloudPlace({ provider, label, account, path }: CloudFolder, all: CloudFolder[]): LibraryPlace {
  // `all` includes this folder, so a label that occurs once is counted once and stays plain.
  const isAmbiguous = account && all.filter((other) => other.label === label).length > 1;
  return {
    id: placeId('cloud', path),
    label: isAmbiguous ? `${label} (${account})` : label,
    kind: 'cloud',
    provider,
    path,
  };
}

export function listPlaces(given: Partial<Computer> & { documentsDir?: string } = {}): LibraryPlace[] {
  const { platform = process.platform, env = process.env, homeDir = os.homedir(), fs = nodeFs } = given;
  const computer = { platform, env, homeDir, fs };
  const { join, resolve } = pathRules(platform);
  const taken = new Set<string>();

  // Has a side effect: a folder that passes is remembered, and a second call for it answers false.
  // Windows and Mac paths are compared in lower case; on other systems `Docs` and `docs` remain
  // two folders.
  function take(folder: string): boolean {
    const key = platform === 'win32' || platform === 'darwin' ? folder.toLowerCase() : folder;
    if (taken.has(key) || !usableFolder(folder, fs, platform)) return false;
    taken.add(key);
    return true;
  }

  // Paths are resolved before `take` compares them, so a trailing separator can't hide a
  // duplicate. Of two equal folders the first found stays. Labels come last, because they may
  // count only the folders that are left.
  const places = cloudFolders(computer)
    .map((found) => ({ ...found, path: resolve(found.path) }))
    .filter(({ path }) => take(path))
    .sort((a, b) => PROVIDERS.indexOf(a.provider) - PROVIDERS.indexOf(b.provider))
    .map((found, _, all) => cloudPlace(found, all));

  // Documents goes through `take` after the cloud folders, so it is left out if one of them is
  // that very folder. Merely lying inside one keeps it in the list, with the kind `cloud`.
  const path = resolve(given.documentsDir ?? join(homeDir, 'Documents'));
  if (!take(path)) return places;
  return [
    ...places,
    { id: placeId('docs', path), label: 'Documents', kind: kindOf(path, computer), provider: 'documents', path },
  ];
}
