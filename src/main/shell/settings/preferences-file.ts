// The user's settings in `prefs.json`. The file is read at every call and keeps keys that this release does not know.
// A save never builds on a file that it could not read: that would replace the user's settings with the defaults.

import { readFileSync } from 'node:fs';
import { errorCode } from '../../../shared/errors.ts';
import { fieldsOf, isOneOf, isRecord, listOf, type PlainRecord, parseJson } from '../../../shared/plain.ts';
import { DEFAULT_PREFERENCES, type Preferences } from '../../../shared/preferences.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';

/** What the active organisation lays over the user's own settings. */
export interface PreferencesOverlay {
  apply(own: Preferences): Preferences;
  /** Sets updates of locked keys back to the user's own value, and names them. */
  filterUpdate(own: Preferences, updates: PlainRecord): { updates: PlainRecord; refused: string[] };
}

export interface PreferencesStore {
  /** The settings in effect. Never fails: an unreadable file reads as the defaults. */
  getPreferences(): Preferences;
  /** The user's own values, without the organisation's. Never fails. */
  readRawPreferences(): Preferences;
  /** As `getPreferences`, but throws when the file is there and cannot be read; for callers that will save it back. */
  loadPreferences(): Preferences;
  /** Merges key by key at the top level. Throws when the file cannot be read or written. */
  savePreferences(updates: Preferences | PlainRecord): { data: Preferences; refused: string[] };
  setPreferencesOverlay(overlay: PreferencesOverlay | null): void;
}

type Reader<T> = (value: unknown) => T | undefined;

const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);
const texts: Reader<string[]> = (value) =>
  value === undefined ? undefined : listOf(value).filter((entry) => typeof entry === 'string');

/** Keeps the record's other fields, and turns a named one of the wrong type into null. */
const recordOf =
  (types: Record<string, 'string' | 'number'>): Reader<PlainRecord> =>
  (value) => {
    if (!isRecord(value)) return undefined;
    const wrong = Object.keys(types).filter((key) => key in value && typeof value[key] !== types[key]);
    return { ...value, ...Object.fromEntries(wrong.map((key) => [key, null])) };
  };

const READERS: { [Key in keyof Preferences]-?: Reader<Preferences[Key]> } = {
  default_author: text,
  default_department: text,
  shortcuts: recordOf({ primary: 'string', secondary: 'string' }),
  keepVisibleDuringCaptures: flag,
  autoCheckUpdates: flag,
  defaultCaptureMode: text,
  fullscreenAutoCrop: flag,
  captureDebug: flag,
  stepHintsGenerate: flag,
  exportHints: flag,
  exportTemplate: text,
  exportFormat: text,
  exportLang: text,
  exportChangelog: flag,
  exportOpenFolder: flag,
  processExportFormat: text,
  processExportMode: text,
  processExportLang: text,
  processExportOpenFolder: flag,
  appearance: (value) => (isOneOf(['system', 'light', 'dark'], value) ? value : undefined),
  dark_mode: flag,
  launchOnStartup: flag,
  releaseChannel: text,
  working_language: text,
  documentBranding: recordOf({
    highlightColor: 'string',
    sopBannerText: 'string',
    processBannerText: 'string',
    logoPath: 'string',
    logoVersion: 'number',
  }),
  favorites: texts,
  intro_seen: flag,
  engineShadow: flag,
  engineDecides: flag,
  engineDecidesOff: texts,
};

/** A known key whose value has the wrong type reads as absent. */
function typed(stored: PlainRecord): Preferences {
  const preferences = structuredClone(stored);
  for (const [key, read] of Object.entries(READERS)) {
    preferences[key] = read(preferences[key]);
    if (preferences[key] === undefined) delete preferences[key];
  }
  return preferences;
}

/** Older releases kept both hint settings in one word. */
function migratePrefs(stored: PlainRecord): PlainRecord {
  const {
    stepHints,
    stepHintsGenerate = Boolean(stepHints) && stepHints !== 'off',
    exportHints = !stepHints || stepHints === 'on',
  } = stored;
  return { ...stored, stepHintsGenerate, exportHints };
}

/** Null when there is no file. */
function readBytes(file: string): Buffer | null {
  try {
    return readFileSync(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

export function createPreferencesStore(file: string): PreferencesStore {
  let overlay: PreferencesOverlay | null = null;

  function readStored(): { stored: PlainRecord; damaged: Buffer | null } {
    const bytes = readBytes(file);
    const parsed = bytes && parseJson(new TextDecoder().decode(bytes));
    return isRecord(parsed)
      ? { stored: migratePrefs(parsed), damaged: null }
      : { stored: DEFAULT_PREFERENCES, damaged: bytes };
  }

  function readRawPreferences(): Preferences {
    try {
      return typed(readStored().stored);
    } catch {
      return typed(DEFAULT_PREFERENCES);
    }
  }

  function effective(own: Preferences): Preferences {
    try {
      return overlay?.apply(own) ?? own;
    } catch {
      return own;
    }
  }

  return {
    readRawPreferences,
    getPreferences: () => effective(readRawPreferences()),
    loadPreferences: () => effective(typed(readStored().stored)),
    savePreferences(asked) {
      const { stored, damaged } = readStored();
      const wanted = fieldsOf(asked);
      const { updates, refused } = overlay?.filterUpdate(typed(stored), wanted) ?? { updates: wanted, refused: [] };
      const merged = { ...stored, ...updates };
      if (damaged) writeFileSafelySync(`${file}.bad`, damaged);
      writeFileSafelySync(file, JSON.stringify(merged, null, 2));
      return { data: effective(typed(merged)), refused };
    },
    setPreferencesOverlay(next) {
      overlay = next;
    },
  };
}
