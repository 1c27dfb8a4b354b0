// What organisations fix for their members: for all of them, for one library, or for one member.

import type { ManagedKey, ManagedSetting } from '../../shared/managed-keys.ts';
import { parseJson } from '../../shared/plain.ts';
import type { Database } from '../database.ts';

/** At most one of the two. */
export interface SettingScope {
  orgId: string;
  libraryId?: string;
  userId?: string;
}

export interface StoredSetting {
  libraryId: string | null;
  key: string;
  /** JSON. */
  value: string;
  locked: 0 | 1;
}

export type Settings = ReturnType<typeof createSettings>;

/**
 * The default covers a library without rows, which gets an empty record. When a key occurs twice,
 * the later row wins.
 */
const asRecord = (rows: StoredSetting[] = []) =>
  Object.fromEntries(rows.map(({ key, value, locked }) => [key, { value: parseJson(value), locked: locked === 1 }]));

export function createSettings(db: Database) {
  /** The organisation's settings and its libraries', in the form that the program reads. */
  function forMember(orgId: string, userId: string) {
    // The member's own rows get a null `libraryId`, so they share a group with the
    // organisation-wide ones. For a key in both, `asRecord` keeps the later row, so the member's
    // SELECT has to stay second.
    const theirs = `
      SELECT libraryId, key, value, locked FROM setting WHERE orgId = ?
      UNION ALL SELECT NULL, key, value, locked FROM memberSetting WHERE orgId = ? AND userId = ?`;
    const byLibrary = Map.groupBy(db.all<StoredSetting>(theirs, orgId, orgId, userId), ({ libraryId }) => libraryId);
    // A library with neither storage nor settings of its own is left out.
    const libraries = db
      .all<{ id: string; storage: string | null }>('SELECT id, storage FROM library WHERE orgId = ?', orgId)
      .filter(({ id, storage }) => storage !== null || byLibrary.has(id))
      .map(({ id, storage }) => ({
        library_id: id,
        settings: asRecord(byLibrary.get(id)),
        storage: storage && parseJson(storage),
      }));
    return { settings: asRecord(byLibrary.get(null)), libraries };
  }

  function set({ orgId, libraryId, userId }: SettingScope, key: ManagedKey, { value, locked }: ManagedSetting): void {
    // The fragment leaves its bracket open for the shared columns to close. Only these two fixed
    // texts reach the SQL; the scope's ids are bound. If both ids are given, `userId` wins.
    const table = userId ? 'memberSetting (orgId, userId' : 'setting (orgId, libraryId';
    const replace = `REPLACE INTO ${table}, key, value, locked) VALUES (?, ?, ?, ?, ?)`;
    db.run(replace, orgId, userId ?? libraryId ?? null, key, JSON.stringify(value), Number(locked));
  }

  /** False when it was not set. */
  function unset({ orgId, libraryId, userId }: SettingScope, key: ManagedKey): boolean {
    // The fragment ends in the column that `IS ?` compares. `IS` also matches null, which `=`
    // never does, so organisation-wide rows can be deleted too.
    const rows = userId ? 'memberSetting WHERE userId' : 'setting WHERE libraryId';
    return db.run(`DELETE FROM ${rows} IS ? AND orgId = ? AND key = ?`, userId ?? libraryId ?? null, orgId, key) > 0;
  }

  function barPersonalLibrariesOf(userId: string): boolean {
    // One organisation that bars them is enough. The personal one has the user's own id and is
    // skipped, so it can't bar its owner. `'true'` is the JSON text that `set` stores for the
    // boolean.
    const barring = `
      SELECT 1 FROM setting JOIN member USING (orgId)
      WHERE userId = ? AND orgId != userId AND key = 'library.personal_disallowed' AND value = 'true'`;
    return db.one(barring, userId) !== null;
  }

  return { forMember, set, unset, barPersonalLibrariesOf };
}
