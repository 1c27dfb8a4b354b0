// Fixing settings and folders for an organisation's members. What the program would drop is refused here.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import {
  isManagedKey,
  LIBRARY_KEYS,
  MANAGED_KEYS,
  type ManagedKey,
  type ManagedSetting,
  PROFILE_KEYS,
  readSetting,
} from '../../shared/managed-keys.ts';
import { looksLikePng } from '../../shared/org-logo.ts';
import { isOneOf } from '../../shared/plain.ts';
import { sanitizeStorage, WIN_PREFIXES } from '../../shared/storage-suggestion.ts';
import { createSettings, type SettingScope } from '../teams/settings.ts';
import { libraryNamed, memberNamed, orgNamed, refused } from './named.ts';
import type { Command, Order } from './order.ts';

function keyNamed(given: string): ManagedKey {
  if (isManagedKey(given)) return given;
  throw refused(`There is no setting “${given}”. There are:\n  ${Object.keys(MANAGED_KEYS).join('\n  ')}`);
}

/**
 * Gives one of three scopes: the organization alone, one person in it or one library in it. Person
 * and library are looked up with the organization's id, so a name from elsewhere doesn't count.
 */
function scopeOf({ db, options: { library, member } }: Order, orgName: string, key: ManagedKey): SettingScope {
  const orgId = orgNamed(db, orgName).id;
  if (library !== undefined && !isOneOf(LIBRARY_KEYS, key)) {
    throw refused(`--library is only for ${LIBRARY_KEYS.join(', ')}.`);
  }
  // Two mistakes in one comparison: a personal key without --member, and any other key with it.
  if (isOneOf(PROFILE_KEYS, key) !== (member !== undefined)) {
    throw refused(`${PROFILE_KEYS.join(' and ')} are set for one person, with --member <email>; no other setting is.`);
  }
  if (member !== undefined) return { orgId, userId: memberNamed(db, orgId, member).id };
  return library === undefined ? { orgId } : { orgId, libraryId: libraryNamed(db, library, orgId).id };
}

/**
 * Whatever isn't a PNG is labelled WebP without a look at it. The label is no proof: settingOf
 * hands the result to readSetting, which decides whether it is taken.
 */
function logoIn(file: string): string {
  try {
    const bytes = readFileSync(file);
    return `data:image/${looksLikePng(bytes) ? 'png' : 'webp'};base64,${bytes.toString('base64')}`;
  } catch {
    throw refused(`${file} can’t be read.`);
  }
}

function settingOf({ options, cwd }: Order, key: ManagedKey, text: string | undefined): ManagedSetting {
  const { blank = false, locked = false } = options;
  const { takes, blankable } = MANAGED_KEYS[key];
  // Equal means both or neither: a value together with --blank gives true and true, and a bare key
  // gives false and false.
  if (blank === (text !== undefined)) throw refused('Give either a value or --blank.');
  if (blank && !blankable) throw refused(`${key} can’t be blank.`);
  if (blank && !locked) throw refused('A blank that members may fill in sets nothing. Add --locked.');

  // A blank is stored as null. For the logo the text is a path, taken from the folder the command
  // was typed in, unless it is absolute.
  const given = key === 'branding.logo' && text ? logoIn(path.resolve(cwd, text)) : (text ?? null);
  const asFlag = text === 'true' || text === 'false' ? text === 'true' : undefined;
  // The text is tried as it stands before it is read as a flag, so a key that takes text keeps
  // "true" as a text, as the banner text does. Only a key that refuses the text gets the boolean.
  const setting = readSetting(key, { value: given, locked }) ?? readSetting(key, { value: asFlag, locked });
  if (!setting) throw refused(`${key} takes ${takes}.`);
  // readSetting may accept the value and yet not the lock. Storing that would report success for
  // something weaker than was asked.
  if (setting.locked !== locked) throw refused(`${key} can’t be locked to ${text}.`);
  return setting;
}

export const setSetting: Command = (order, orgName, keyName, text?: string) => {
  const key = keyNamed(keyName);
  const setting = settingOf(order, key, text);
  // Both the value and the scope are settled before set is called, so a refusal from either leaves
  // the stored settings as they were.
  createSettings(order.db).set(scopeOf(order, orgName, key), key, setting);
  return [`${key} is ${setting.locked ? 'set and locked' : 'set'}.`];
};

export const unsetSetting: Command = (order, orgName, keyName) => {
  const key = keyNamed(keyName);
  if (!createSettings(order.db).unset(scopeOf(order, orgName, key), key)) throw refused(`${key} isn’t set there.`);
  return [`${key} is no longer set.`];
};

/**
 * A prompt replaces "%OneDrive%" and "~" by the folders of whoever types, before this program sees them. On everybody
 * else's computer those would be wrong.
 */
function unexpanded(given: string | undefined, variables: Record<string, string | undefined>): string | undefined {
  // The folder has to end where a separator or the end of the path follows: with `C:\Users\ada`,
  // the path `C:\Users\ada\Plant` is within it and `C:\Users\adam` is not.
  const isWithin = (folder: string) =>
    given?.toLowerCase().startsWith(folder.toLowerCase()) && /^([\\/]|$)/.test(given.slice(folder.length));
  // Longest folder first, since one may lie inside another, as OneDrive does in the profile. A
  // variable that isn't set counts as empty in the sorting and is then passed over.
  const [name, folder = ''] =
    Object.entries(variables)
      .sort(([, one = ''], [, other = '']) => other.length - one.length)
      .find(([, folder]) => folder && isWithin(folder)) ?? [];
  return name && given ? name + given.slice(folder.length) : given;
}

/** Without a path, the library has no suggested folder any more. */
export const suggestFolder: Command = ({ db, options }, libraryName) => {
  const { id, name } = libraryNamed(db, libraryName);
  const { locked = false } = options;
  const windows = unexpanded(
    options.windows,
    Object.fromEntries(WIN_PREFIXES.map((name) => [`%${name}%`, process.env[name]])),
  );
  const macos = unexpanded(options.macos, { '~': process.env.HOME });
  const storage = sanitizeStorage({ windows, macos, locked: { windows: locked, macos: locked } });
  // A path was given but didn't survive the check. Without this refusal a good macOS path would be
  // stored and the bad Windows one silently lost.
  if (windows !== undefined && !storage?.windows) {
    const variables = WIN_PREFIXES.map((prefix) => `%${prefix}%`).join(', ');
    throw refused(`A Windows folder is a plain path that begins with a drive, a share or one of ${variables}.`);
  }
  if (macos !== undefined && !storage?.macos) throw refused('A macOS folder is a plain path that begins with / or ~/.');
  // Otherwise --locked on its own would clear the folder, as a command without any path does.
  if (locked && !storage) throw refused('Say which folder to lock, with --windows or --macos.');
  // The suggestion is replaced as a whole: giving only --macos also takes away a Windows folder
  // set earlier.
  db.run('UPDATE library SET storage = ? WHERE id = ?', storage && JSON.stringify(storage), id);
  if (!storage) return [`${name} has no suggested folder.`];
  const folders = [storage.windows, storage.macos].filter((folder) => folder !== null);
  return [`The folder of ${name} is ${locked ? 'locked' : 'suggested'}: ${folders.join(', ')}`];
};
