// What an organisation's suggested folder means on this computer, and what lies there.

import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { macosPath, type StorageSuggestion, windowsPath } from '../../../shared/storage-suggestion.ts';
import { checkNetworkPath } from '../../kit/network-guard.ts';
import { sameLibraryId } from '../identity/identity-file.ts';
import { scanDestination } from './destination-scan.ts';

export type SuggestedFolderState =
  'invalid' | 'network' | 'not-here' | 'unusable' | 'here' | 'active' | 'other-library' | 'syncing';

type Suggestion = StorageSuggestion | null | undefined;

/**
 * A leading variable is looked up without regard to case, since Windows treats environment names
 * that way. A path without one is only normalized.
 */
function expandVariable(suggested: string, env: NodeJS.ProcessEnv): string | null {
  const name = /^%(\w+)%/.exec(suggested)?.[1]?.toLowerCase();
  if (!name) return path.win32.normalize(suggested);
  const value =
    Object.entries(env)
      .find(([key]) => key.toLowerCase() === name)?.[1]
      ?.trim() ?? '';
  // Null when the variable is unset or its value does not start at a drive or a `\\` share. The 2
  // covers both percent signs: with DATA set to `D:\Files`, `%DATA%\Team` loses six characters and
  // becomes `D:\Files\Team`.
  return /^([a-z]:[\\/]|\\\\)/i.test(value) ? path.win32.join(value, suggested.slice(name.length + 2)) : null;
}

export function platformPathOf(
  storage: Suggestion,
  { platform = process.platform, env = process.env, homedir = os.homedir() } = {},
): string | null {
  const windows = platform === 'win32' && windowsPath(storage?.windows);
  if (windows) return expandVariable(windows, env);
  const macos = platform === 'darwin' && macosPath(storage?.macos);
  if (!macos) return null;
  // `~/Team` loses its first two characters and is joined to the home folder.
  return macos.startsWith('~/') ? path.posix.join(homedir, macos.slice(2)) : path.posix.normalize(macos);
}

export async function checkSuggestedFolder(asked: {
  target: string;
  libraryId: string;
  currentRoot: string;
  currentId?: string | null;
}): Promise<SuggestedFolderState> {
  const { target, libraryId, currentRoot, currentId } = asked;
  if (!path.isAbsolute(target)) return 'invalid';
  // Comes before the first disk access, so a refused network path is never touched.
  if (!(await checkNetworkPath(target)).ok) return 'network';
  // Does not follow links, so a link to a folder ends as 'unusable'.
  const found = await fs.lstat(target).catch(() => null);
  if (!found) return 'not-here';
  if (!found.isDirectory()) return 'unusable';

  // The suggestion's id goes in as the source id, not the open library's. A failed scan becomes
  // null and falls to the default case.
  const scan = await scanDestination({ target, sourceRoot: currentRoot, sourceId: libraryId }).catch(() => null);
  switch (scan?.verdict) {
    case 'same-library':
      return 'here';
    case 'unchanged':
      // The target is the open root here, so the ids decide; without a current id it counts as
      // another library.
      return currentId && sameLibraryId(currentId, libraryId) ? 'active' : 'other-library';
    case 'other-library':
    case 'clear':
      return 'other-library';
    case 'syncing':
      return 'syncing';
    default:
      return 'unusable';
  }
}
