// The administration of organisations. Whoever may read the data folder administers. It runs beside the service,
// on its database; each command is one transaction, which the service sees at once.

import { existsSync } from 'node:fs';
import { errorMessage } from '../../shared/errors.ts';
import { replaceInvisible } from '../../shared/invisible.ts';
import { isOneOf } from '../../shared/plain.ts';
import { databaseFileOf } from '../data-folder.ts';
import { openDatabase } from '../database.ts';
import { listAccounts, removeAccount } from './accounts.ts';
import { setSetting, suggestFolder, unsetSetting } from './fixing.ts';
import { refused } from './named.ts';
import { ADMIN_OPTIONS, type Command, type Order } from './order.ts';
import { changeLibrary, changeMember, foundOrg, giveRole, invite, removeOrg, renameOrg, uninvite } from './people.ts';
import { reviewRequests } from './requests.ts';
import { listOrgs, showOrg } from './showing.ts';

/**
 * One entry serves three purposes: administer finds the command by its key in COMMANDS, fits
 * counts the words, and usageOf prints them.
 */
interface Entry {
  /** The words that follow its name; one in square brackets may be left out. */
  words: string;
  /**
   * Not only for reading: fits looks for `--name` in this text, so an option that isn't written
   * here is refused for the command.
   */
  options?: string;
  does: string;
  /**
   * It has to return its lines at once, not as a promise, since administer maps over them before
   * it closes the database. Each array item becomes one printed line.
   */
  run: Command;
}

const SCOPE = '[--library <library> | --member <email>]';

/**
 * A place in `words` ends at a space, so alternatives are joined by a bar without spaces. The
 * first name that matches wins, so no name may be the beginning of another: a plain `org` placed
 * above would catch `org list`.
 */
export const COMMANDS: Readonly<Record<string, Entry>> = Object.freeze({
  'org list': { words: '', does: 'Lists the organizations.', run: listOrgs },
  'org show': { words: '<org>', does: 'Shows members, invitations, libraries, roles and settings.', run: showOrg },
  'org create': { words: '<name>', options: '--owner <email>', does: 'Founds an organization.', run: foundOrg },
  'org rename': { words: '<org> <name>', does: 'Gives an organization another name.', run: renameOrg },
  'org remove': { words: '<org>', does: 'Removes an organization that has no library left.', run: removeOrg },
  invite: { words: '<org> <email>', options: '[--admin]', does: 'Invites somebody, for 14 days.', run: invite },
  uninvite: { words: '<org> <email>', does: 'Takes an invitation back.', run: uninvite },
  member: {
    words: '<org> <email> owner|admin|member|remove',
    does: 'Changes or removes a member, or hands the organization over to one.',
    run: changeMember,
  },
  library: {
    words: '<library> open|managed|remove',
    does: 'Opens a library to all members, puts it under roles, or forgets it.',
    run: changeLibrary,
  },
  role: {
    words: '<library> <email> reader|contributor|editor|none',
    does: 'Gives a member a role in a library.',
    run: giveRole,
  },
  set: {
    words: '<org> <key> [<value>]',
    options: `[--blank] [--locked] ${SCOPE}`,
    does: 'Fixes a setting for the members.',
    run: setSetting,
  },
  unset: { words: '<org> <key>', options: SCOPE, does: 'Leaves a setting to the members again.', run: unsetSetting },
  folder: {
    words: '<library>',
    options: '[--windows <path>] [--macos <path>] [--locked]',
    does: 'Says where a library lies on the members’ computers.',
    run: suggestFolder,
  },
  'account list': { words: '', does: 'Lists who has signed up.', run: listAccounts },
  'account remove': { words: '<email>', does: 'Removes an account and ends its sign-ins.', run: removeAccount },
  requests: {
    words: '[<id>] [open|planned|in_progress|shipped|remove]',
    does: 'Lists the feature requests that wait, publishes one, or removes it.',
    run: reviewRequests,
  },
});

/**
 * Empty words and absent options are filtered out, so `org list` gives `npm run service -- org
 * list` without trailing spaces.
 */
export const usageOf = (name: string): string =>
  ['npm run service --', name, COMMANDS[name]?.words, COMMANDS[name]?.options].filter(Boolean).join(' ');

export const ADMIN_USAGE = Object.keys(COMMANDS).map(usageOf).join('\n');

/** Users chose these names, and a terminal obeys control characters. */
const printable = (line: string) => replaceInvisible(line, '');

/**
 * `set` has the places `<org> <key> [<value>]`, three in all and two of them needed, so it takes
 * two or three words. Options are checked only for being out of place; one that is needed but
 * missing isn't noticed here.
 */
function fits({ words, options = '' }: Entry, given: string[], givenOptions: object): boolean {
  // Splitting an empty text gives one empty word, which would count as a place; the filter leaves
  // none.
  const places = words.split(' ').filter(Boolean);
  const needed = places.filter((place) => !place.startsWith('['));
  const isStray = (name: string) => isOneOf(Object.keys(ADMIN_OPTIONS), name) && !options.includes(`--${name}`);
  return given.length >= needed.length && given.length <= places.length && !Object.keys(givenOptions).some(isStray);
}

/** What the command has to say; null when the words are none of these commands. */
export function administer(words: string[], dataDir: string, order: Omit<Order, 'db' | 'dataDir'>): string | null {
  // `org show Acme` matches `org show` word by word and leaves `Acme` as the one given word. With
  // too few words the comparison meets undefined and fails, and the empty array then leaves both
  // names undefined.
  const [name, entry] =
    Object.entries(COMMANDS).find(([name]) => name.split(' ').every((w, at) => w === words[at])) ?? [];
  if (!name || !entry) return null;
  const given = words.slice(name.split(' ').length);
  // The form is checked before the folder, so a mistyped command gets its usage even where there
  // is no database.
  if (!fits(entry, given, order.options)) throw refused(`That command reads:\n\n${usageOf(name)}`);
  const file = databaseFileOf(dataDir);
  if (!existsSync(file)) throw refused(`No service keeps its data in ${dataDir}. Name its folder with --data.`);

  const db = openDatabase(file);
  try {
    // The words are spread as arguments, so one that was left out reaches the command as
    // undefined.
    const lines = db.atomically(() => entry.run({ ...order, db, dataDir }, ...given));
    // A line break within a line is removed as well, so a name that contains one can't pretend to
    // be a further line.
    return lines.map(printable).join('\n');
  } catch (error) {
    // Messages can quote users' names too. They are split first, because printable would remove
    // the line breaks that a usage or a list of keys needs. Whatever was thrown leaves here as a
    // refusal.
    throw refused(errorMessage(error).split('\n').map(printable).join('\n'));
  } finally {
    db.close();
  }
}
