// Where a run keeps its files. OSTREL_HOME moves all of it; OSTREL_USER_DATA and OSTREL_DOCUMENTS move one each.

import { chmodSync, mkdirSync, readFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export interface UserFolders {
  home: string;
  userData: string;
  documents: string;
  /** Linux: where programs keep their settings, and where they put desktop entries. */
  config: string;
  share: string;
}

export function userFolders(name: string, env = process.env, platform = process.platform): UserFolders {
  const home = path.resolve(env.OSTREL_HOME || env.HOME || os.homedir());
  const fromSystem = (variable: string, ...fallback: string[]) => {
    const folder = env.OSTREL_HOME ? undefined : env[variable];
    return folder && path.isAbsolute(folder) ? folder : path.join(home, ...fallback);
  };
  const config = fromSystem('XDG_CONFIG_HOME', '.config');
  const applicationData: Partial<Record<NodeJS.Platform, string>> = {
    darwin: path.join(home, 'Library', 'Application Support'),
    win32: fromSystem('APPDATA', 'AppData', 'Roaming'),
  };
  return {
    home,
    config,
    share: fromSystem('XDG_DATA_HOME', '.local', 'share'),
    userData: path.resolve(env.OSTREL_USER_DATA || path.join(applicationData[platform] ?? config, name)),
    documents: path.resolve(env.OSTREL_DOCUMENTS || namedDocuments(config, home) || path.join(home, 'Documents')),
  };
}

/** Makes it the user's alone, also where it was made open to others: it holds copies of what was blurred since. */
export function keepPrivate(userData: string): void {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  chmodSync(userData, 0o700);
}

/** For the scripts that run before the program does. */
export const userDataFolder = (): string => userFolders('Ostrel').userData;

/** A Linux desktop names the folder in its user's language. */
function namedDocuments(config: string, home: string): string | undefined {
  try {
    const names = readFileSync(path.join(config, 'user-dirs.dirs'), 'utf8');
    return /^XDG_DOCUMENTS_DIR="((?:\$HOME)?\/.+)"$/m.exec(names)?.[1]?.replace(/^\$HOME/, () => home);
  } catch {
    return undefined;
  }
}
