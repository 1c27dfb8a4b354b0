// Where the cloud clients of macOS and Windows keep their folders. Whether such a folder exists is the caller's question.

import type nodeFs from 'node:fs';
import path from 'node:path';
import { fieldsOf, parseJson, textOr } from '../../../shared/plain.ts';

/** In the order in which they are offered. */
export const PROVIDERS = ['icloud', 'onedrive', 'dropbox', 'googledrive', 'proton', 'box', 'other'] as const;

/**
 * Everything here reads through these four synchronous calls, so a caller can pass its own set in
 * place of the real disk.
 */
export type PlaceFiles = Pick<typeof nodeFs, 'accessSync' | 'lstatSync' | 'readdirSync' | 'readFileSync'>;

export interface Computer {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  homeDir: string;
  fs: PlaceFiles;
}

interface CloudClient {
  provider: (typeof PROVIDERS)[number];
  label: string;
  /** Tells two folders of one client apart. */
  account?: string;
}

export type CloudFolder = CloudClient & { path: string };

/**
 * Follows the platform that was passed in, not the one the code runs on, so Windows paths are
 * taken apart correctly anywhere.
 */
export const pathRules = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix);

/** For a folder in ~/Library/CloudStorage; `sub` is the folder inside it that holds the user's own files. */
export function cloudStorageEntry(name: string): (CloudClient & { sub?: string }) | null {
  // Splits at the first hyphen only: "OneDrive-Team-North" gives "OneDrive" and "Team-North",
  // while plain "Dropbox" leaves `rest` undefined.
  const [, client = '', rest] = /^([^-]*)(?:-(.*))?$/s.exec(name) ?? [];
  const kind = client.toLowerCase();
  // Has to come before the OneDrive case, which would take "SharedLibraries-…" for an account
  // name. An empty client means that the name is empty or starts with a hyphen.
  if (client === '' || /^onedrive-sharedlibraries-/i.test(name)) return null;
  if (kind === 'dropbox') return { provider: 'dropbox', label: rest ? `Dropbox (${rest})` : 'Dropbox' };
  // Needs a `rest`: a bare "OneDrive" falls through to the last line and becomes "other" under its
  // own name. Google Drive and Proton Drive do the same.
  if (kind === 'onedrive' && rest) {
    return { provider: 'onedrive', label: /^personal$/i.test(rest) ? 'OneDrive' : `OneDrive – ${rest}` };
  }
  if (kind === 'googledrive' && rest) {
    return { provider: 'googledrive', label: 'Google Drive', account: rest, sub: 'My Drive' };
  }
  // The suffix is cut from the account: "ProtonDrive-ada-folder" gives "ada".
  if (kind === 'protondrive' && rest) {
    return { provider: 'proton', label: 'Proton Drive', account: rest.replace(/-folder$/i, '') };
  }
  // Only the exact name "Box-Box", in any letter case, is Box; "Box-Team" ends as "other" with the
  // label "Box".
  return /^box-box$/i.test(name) ? { provider: 'box', label: 'Box' } : { provider: 'other', label: client };
}

/**
 * A parent that is missing or can't be read gives an empty list, so one absent client doesn't
 * spoil the rest.
 */
function visibleFolders(parent: string, { fs }: Computer): string[] {
  try {
    const entries = fs.readdirSync(parent, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.')).map(({ name }) => name);
  } catch {
    return [];
  }
}

function dropboxFolders(infoFile: string, { fs, platform }: Computer): CloudFolder[] {
  const { basename, isAbsolute } = pathRules(platform);
  try {
    const { personal, business } = fieldsOf(parseJson(fs.readFileSync(infoFile, 'utf8')));
    // Either account may be absent from the file. The filter drops empty and relative paths, which
    // would name no certain place.
    const folders = [personal, business].map((account) => textOr(fieldsOf(account).path)).filter(isAbsolute);
    // "Dropbox (Team)" keeps its name, which tells two accounts apart; a folder called "Files" is
    // labelled "Dropbox".
    const labelOf = (name: string) => (/^dropbox/i.test(name) ? name : 'Dropbox');
    return folders.map((folder) => ({ provider: 'dropbox', label: labelOf(basename(folder)), path: folder }));
  } catch {
    return [];
  }
}

function onMac(computer: Computer): CloudFolder[] {
  const inHome = (...names: string[]) => path.posix.join(computer.homeDir, ...names);
  const stored = visibleFolders(inHome('Library', 'CloudStorage'), computer).flatMap((name) => {
    const entry = cloudStorageEntry(name);
    // An empty `sub` adds nothing to the joined path; for Google Drive the path ends in "My
    // Drive".
    return entry ? [{ ...entry, path: inHome('Library', 'CloudStorage', name, entry.sub ?? '') }] : [];
  });
  // The lists are joined as they are: a Dropbox folder that is found in CloudStorage and also
  // named in info.json comes twice.
  return [
    { provider: 'icloud', label: 'iCloud Drive', path: inHome('Library', 'Mobile Documents', 'com~apple~CloudDocs') },
    ...stored,
    ...dropboxFolders(inHome('.dropbox', 'info.json'), computer),
  ];
}

function onWindows(computer: Computer): CloudFolder[] {
  const { basename, join } = path.win32;
  // Unset and blank variables vanish from the list, and the others are trimmed.
  const valuesOf = (...names: string[]) => names.flatMap((name) => computer.env[name]?.trim() || []);
  // The default applies when USERPROFILE is unset or blank, since the list is then empty.
  const [profile = computer.homeDir] = valuesOf('USERPROFILE');
  const proton = join(profile, 'Proton Drive');
  // The variables are read in the order given here, and two that name the same folder give two
  // entries.
  return [
    ...valuesOf('OneDriveCommercial', 'OneDriveConsumer', 'OneDrive').map(
      (folder): CloudFolder => ({ provider: 'onedrive', label: basename(folder), path: folder }),
    ),
    ...valuesOf('APPDATA', 'LOCALAPPDATA').flatMap((data) =>
      dropboxFolders(join(data, 'Dropbox', 'info.json'), computer),
    ),
    { provider: 'icloud', label: 'iCloud Drive', path: join(profile, 'iCloudDrive') },
    { provider: 'googledrive', label: 'Google Drive', path: join(profile, 'My Drive') },
    ...visibleFolders(proton, computer).map(
      (account): CloudFolder => ({
        provider: 'proton',
        label: 'Proton Drive',
        account,
        path: join(proton, account, 'My files'),
      }),
    ),
    { provider: 'box', label: 'Box', path: join(profile, 'Box') },
  ];
}

/**
 * Any platform other than macOS and Windows gets an empty list.
 */
export function cloudFolders(computer: Computer): CloudFolder[] {
  if (computer.platform === 'darwin') return onMac(computer);
  return computer.platform === 'win32' ? onWindows(computer) : [];
}
