// The folder in which an organisation expects one of its libraries on its members' computers.

import { hasInvisible } from './invisible.ts';
import { fieldsOf, textOr } from './plain.ts';

const PATH_MAX = 1024;
export const WIN_PREFIXES = Object.freeze(['USERPROFILE', 'OneDrive', 'OneDriveCommercial', 'OneDriveConsumer']);

const DRIVE = /^[a-z]:\\/i;
/**
 * A server alone is not enough: a share name must follow it.
 */
const SHARE = /^\\\\[^\\]+\\[^\\]+(\\|$)/;
/**
 * Built from the list, so a new prefix there is accepted here too, in any case.
 */
const VARIABLE = new RegExp(`^%(${WIN_PREFIXES.join('|')})%(\\\\|$)`, 'i');

export interface StorageSuggestion {
  readonly windows: string | null;
  readonly macos: string | null;
  /** Members cannot put the library anywhere else. */
  readonly locked: { readonly windows: boolean; readonly macos: boolean };
}

/**
 * Compares whole names between slashes, so "a..b" passes and ".." does not.
 */
const isPlainPath = (text: string) =>
  text.length <= PATH_MAX && !hasInvisible(text) && !text.split(/[\\/]/).some((name) => name === '.' || name === '..');

export function windowsPath(value: unknown): string | null {
  const text = textOr(value).trim().replaceAll('/', '\\');
  const isRooted = [DRIVE, SHARE, VARIABLE].some((start) => start.test(text));
  // The drive is cut off first so that its own colon is allowed: "C:\Team:alt" leaves "Team:alt"
  // and fails. "\\?\C:\Team" has the form of a share and fails only here, by its "?".
  return isRooted && isPlainPath(text) && !/[<>"|?*:]/.test(text.replace(DRIVE, '')) ? text : null;
}

export function macosPath(value: unknown): string | null {
  const text = textOr(value).trim();
  // Something must follow the slash, so "/" and "~/" alone are null.
  return /^~?\/./.test(text) && isPlainPath(text) ? text : null;
}

export function sanitizeStorage(raw: unknown): StorageSuggestion | null {
  const given = fieldsOf<StorageSuggestion>(raw);
  const [windows, macos] = [windowsPath(given.windows), macosPath(given.macos)];
  if (windows === null && macos === null) return null;
  const locks = fieldsOf(given.locked);
  // A lock counts only as a real `true` and beside a valid folder; otherwise members would be
  // bound to a folder that is null.
  const locked = { windows: windows !== null && locks.windows === true, macos: macos !== null && locks.macos === true };
  return Object.freeze({ windows, macos, locked });
}

export function platformKey(platform: string): 'windows' | 'macos' | null {
  if (platform === 'win32') return 'windows';
  return platform === 'darwin' ? 'macos' : null;
}

export function isPathLocked(storage: StorageSuggestion | null, platform: string): boolean {
  const key = platformKey(platform);
  // Without a storage, or on a system without a key, such as Linux, nothing is locked.
  return key !== null && storage?.locked[key] === true;
}
