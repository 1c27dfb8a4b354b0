// What the service knows of the teams, for the terminal.

import { counted } from '../../shared/counted.ts';
import { parseJson } from '../../shared/plain.ts';
import { shortId } from '../../shared/service-ids.ts';
import { sanitizeStorage } from '../../shared/storage-suggestion.ts';
import type { Database } from '../database.ts';
import type { StoredSetting } from '../teams/settings.ts';
import { type Named, orgNamed, teams } from './named.ts';
import type { Command } from './order.ts';

const indented = (lines: string[]) => lines.map((line) => `  ${line}`);
/**
 * The empty string prints as a blank line that sets the section off from the one before. An empty
 * list still gets its title, with “(none)” below.
 */
const section = (title: string, lines: string[]) => ['', title, ...indented(lines.length > 0 ? lines : ['(none)'])];
const lockMark = (locked: unknown) => (locked ? ' (locked)' : '');

function settingLine({ key, value, locked }: StoredSetting): string {
  // `value` is JSON text, so a setting that was blanked holds the four letters “null”. That is
  // tested last and wins: a blanked logo shows as “blank”, not as “a picture”.
  const picture = key === 'branding.logo' ? 'a picture' : value;
  return `${key} = ${value === 'null' ? 'blank' : picture}${lockMark(locked)}`;
}

function settingLines(db: Database, orgId: string, libraryId: string | null): string[] {
  // `IS` rather than `=`, because in SQL nothing equals NULL. With a null `libraryId` this finds
  // the settings of the organization itself, with an id those of one library.
  const stored = 'SELECT * FROM setting WHERE orgId = ? AND libraryId IS ? ORDER BY key';
  return db.all<StoredSetting>(stored, orgId, libraryId).map(settingLine);
}

function memberLines(db: Database, orgId: string): string[] {
  // `role != 'owner'` is 0 for the owner and 1 for the others, so the owner comes first. Then the
  // roles follow by alphabet, admin before member, and the addresses within each.
  const members = `
    SELECT id, email, role, displayName FROM member JOIN user ON id = userId WHERE orgId = ?
    ORDER BY role != 'owner', role, email`;
  const own = 'SELECT * FROM memberSetting WHERE orgId = ? AND userId = ? ORDER BY key';
  return db
    .all<{ id: string; email: string; role: string; displayName: string | null }>(members, orgId)
    .flatMap(({ id, email, role, displayName }) => [
      `${role.padEnd(7)} ${email}${displayName ? ` (${displayName})` : ''}`,
      ...indented(db.all<StoredSetting>(own, orgId, id).map(settingLine)),
    ]);
}

function inviteLines(db: Database, orgId: string, now: number): string[] {
  // Invitations that have run out are left out, even one that ends at this very moment.
  // `expiresAt` is in milliseconds, as `Date` takes it below.
  const open = 'SELECT * FROM invite WHERE orgId = ? AND expiresAt > ? ORDER BY email';
  return db
    .all<{ email: string; role: string; expiresAt: number }>(open, orgId, now)
    .map(({ email, role, expiresAt }) => `${role.padEnd(7)} ${email}, until ${new Date(expiresAt).toDateString()}`);
}

function folderLines(stored: string | null): string[] {
  const storage = sanitizeStorage(parseJson(stored ?? ''));
  // Windows comes before macOS whatever the stored order. A system without a folder adds no line,
  // and neither does a library for which no usable storage is found.
  return (['windows', 'macos'] as const).flatMap((system) =>
    storage?.[system] ? [`folder on ${system} = ${storage[system]}${lockMark(storage.locked[system])}`] : [],
  );
}

function libraryLines(db: Database, orgId: string): string[] {
  const roles = 'SELECT email, role FROM libraryRole JOIN user ON id = userId WHERE libraryId = ? ORDER BY role, email';
  // Below each library come the roles of its people, then its own settings, then its folders, all
  // indented once more than the library’s line.
  return db
    .all<Named & { mode: string; storage: string | null }>('SELECT * FROM library WHERE orgId = ? ORDER BY name', orgId)
    .flatMap(({ id, name, mode, storage }) => [
      `${shortId(id)}  ${name} (${mode})`,
      ...indented([
        ...db.all<{ email: string; role: string }>(roles, id).map(({ email, role }) => `${role.padEnd(12)} ${email}`),
        ...settingLines(db, orgId, id),
        ...folderLines(storage),
      ]),
    ]);
}

export const listOrgs: Command = ({ db }) => {
  const lines = teams(db).map(({ id, name }) => {
    const members = db.all('SELECT 1 FROM member WHERE orgId = ?', id).length;
    return `${shortId(id)}  ${name} (${counted(members, 'member')})`;
  });
  return lines.length > 0 ? lines : ['There is no organization yet. Found one with “org create”.'];
};

export const showOrg: Command = ({ db, now }, orgName) => {
  // The heading gives the full id, where the list of organizations gives the short one. `orgNamed`
  // accepts either.
  const { id, name } = orgNamed(db, orgName);
  return [
    `${name} (${id})`,
    ...section('Members', memberLines(db, id)),
    ...section('Invitations', inviteLines(db, id, now())),
    ...section('Libraries', libraryLines(db, id)),
    ...section('Settings', settingLines(db, id, null)),
  ];
};
