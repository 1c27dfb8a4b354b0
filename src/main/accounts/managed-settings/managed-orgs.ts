// The settings of the user's organisations, as they come from the service or from the state file.
// A setting that fails its test is dropped alone.

import { replaceInvisible } from '../../../shared/invisible.ts';
import {
  isManagedKey,
  LIBRARY_KEYS,
  type ManagedKey,
  type ManagedSetting,
  readSetting,
} from '../../../shared/managed-keys.ts';
import { fieldsOf, isOneOf, listOf, textOr } from '../../../shared/plain.ts';
import { isLibraryId, isOrgId } from '../../../shared/service-ids.ts';
import { type StorageSuggestion, sanitizeStorage } from '../../../shared/storage-suggestion.ts';

/**
 * The counts are cut after unfit rows have been dropped, so those don't use up places. The name is
 * measured in string units, once it has been cleaned.
 */
const LIMITS = Object.freeze({ orgs: 100, libraries: 500, name: 200 });

export type Settings = Readonly<Partial<Record<ManagedKey, ManagedSetting>>>;

export interface ManagedLibrary {
  library_id: string;
  settings: Settings;
  storage: StorageSuggestion | null;
}

export interface ManagedOrg {
  org_id: string;
  org_name: string;
  settings: Settings;
  libraries: readonly ManagedLibrary[];
}

function sanitizeSettings(given: unknown, isAllowed: (key: ManagedKey) => boolean = () => true): Settings {
  const settings: Partial<Record<ManagedKey, ManagedSetting>> = {};
  for (const [key, entry] of Object.entries(fieldsOf(given))) {
    if (!isManagedKey(key) || !isAllowed(key)) continue;
    const setting = readSetting(key, entry);
    if (setting) settings[key] = setting;
  }
  return settings;
}

/**
 * The first row with an id wins, even if it says nothing: an empty row for a library followed by a
 * full one for the same library leaves no entry, because the later row is skipped and the empty
 * one is filtered out at the end.
 */
function sanitizeLibraries(list: unknown): ManagedLibrary[] {
  const byId = new Map<string, ManagedLibrary>();
  for (const { library_id, settings, storage } of listOf(list).map(fieldsOf<ManagedLibrary>)) {
    if (!isLibraryId(library_id) || byId.has(library_id)) continue;
    // A library may set only the keys in LIBRARY_KEYS. Any other key is ignored, and the
    // organisation's value stays in force.
    const own = sanitizeSettings(settings, (key) => isOneOf(LIBRARY_KEYS, key));
    byId.set(library_id, { library_id, settings: own, storage: sanitizeStorage(storage) });
  }
  const saysSomething = ({ settings, storage }: ManagedLibrary) => storage !== null || Object.keys(settings).length > 0;
  return [...byId.values()].filter(saysSomething).slice(0, LIMITS.libraries);
}

/**
 * Runs on the service's answer and again on the state file, so it must accept its own output
 * unchanged. Rows that repeat an org_id are all kept; lookups by id then take the first.
 */
export function sanitizeOrgs(list: unknown): readonly ManagedOrg[] {
  const rows = listOf(list).map(fieldsOf<ManagedOrg>);
  return rows
    .filter(({ org_id }) => isOrgId(org_id))
    .slice(0, LIMITS.orgs)
    .map(({ org_id, org_name, settings, libraries }) => ({
      org_id: textOr(org_id),
      org_name: replaceInvisible(textOr(org_name), '').replace(/\s+/g, ' ').trim().slice(0, LIMITS.name),
      settings: sanitizeSettings(settings),
      libraries: sanitizeLibraries(libraries),
    }));
}

/** The name of the first organisation that allows its members no personal library. */
export function personalLibrariesBarred(orgs: readonly ManagedOrg[], personalOrgId: string): string | null {
  // The value alone decides, whether locked or not. The user's personal organisation can't bar its
  // own libraries.
  const barring = orgs.find(
    ({ org_id, settings }) => org_id !== personalOrgId && settings['library.personal_disallowed']?.value === true,
  );
  return barring ? barring.org_name || 'An organization you belong to' : null;
}
