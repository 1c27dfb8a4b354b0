/*
 * These tests run a preferences store over a real `prefs.json` in a temporary folder. They pin how
 * stored text is read and migrated, what a save merges and leaves behind, and how an overlay
 * changes values in effect without reaching the disk. A missing, a damaged and an unreadable file
 * are kept apart: the first gives defaults, the second is copied before it is replaced, and the
 * third makes a save fail.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { DEFAULT_PREFERENCES } from '../../../shared/preferences.ts';
import { createPreferencesStore } from './preferences-file.ts';

/**
 * Without `text` the folder stays empty, so the store meets a missing file. `onDisk` parses the
 * file itself, so it shows what was written and not what the store would make of it.
 */
function storeOver(text?: string) {
  const folder = tempFolder(text === undefined ? {} : { 'prefs.json': text });
  const file = path.join(folder, 'prefs.json');
  return { folder, file, store: createPreferencesStore(file), onDisk: () => JSON.parse(readFileSync(file, 'utf8')) };
}

test.each([
  [undefined, DEFAULT_PREFERENCES],
  ['{}', { stepHintsGenerate: false, exportHints: true }],
  ['{"stepHints":"off"}', { stepHints: 'off', stepHintsGenerate: false, exportHints: false }],
  ['{"stepHints":"on"}', { stepHints: 'on', stepHintsGenerate: true, exportHints: true }],
  ['{"stepHints":"editor"}', { stepHints: 'editor', stepHintsGenerate: true, exportHints: false }],
  ['{"stepHints":"on","exportHints":false}', { stepHints: 'on', stepHintsGenerate: true, exportHints: false }],
  ['\uFEFF{"intro_seen":true}', { intro_seen: true, stepHintsGenerate: false, exportHints: true }],
  [
    '{"default_author":7,"appearance":"pink","favorites":["/a",3],"shortcuts":{"primary":[]}}',
    { favorites: ['/a'], shortcuts: { primary: null }, stepHintsGenerate: false, exportHints: true },
  ],
])('the file %j reads as %j', (text, expected) => {
  // The strict comparison also tells an absent key from one set to undefined, so a value of the
  // wrong type must be deleted, not just blanked.
  expect(storeOver(text).store.getPreferences()).toStrictEqual(expected);
});

test('a save replaces the keys it names whole, and keeps all others, known or not', () => {
  const { store, onDisk, folder } = storeOver('{"fromTheFuture":[1],"shortcuts":{"primary":"F1","secondary":"F2"}}');
  store.savePreferences({ shortcuts: { primary: 'F3' } });
  // `secondary` is gone because merging stops at the top level. The two hint keys were not asked
  // for: they come from the migration on reading, which the save writes back.
  expect(onDisk()).toEqual({
    fromTheFuture: [1],
    shortcuts: { primary: 'F3' },
    stepHintsGenerate: false,
    exportHints: true,
  });
  // A sound file leaves no `.bad` copy, and the write leaves no temporary file.
  expect(readdirSync(folder)).toEqual(['prefs.json']);
});

// Text cut short, valid JSON that is no record, and an empty file all count as damaged. An empty
// buffer is still truthy, so even that one is copied.
test.each(['{"default_author":"Ad', 'null', ''])('the damaged file %j is put aside before it is replaced', (text) => {
  const { store, onDisk, file } = storeOver(text);
  store.savePreferences({ default_author: 'Ada' });
  expect(onDisk()).toEqual({ ...DEFAULT_PREFERENCES, default_author: 'Ada' });
  expect(readFileSync(`${file}.bad`, 'utf8')).toBe(text);
});

test('a file that cannot be read for a moment is not saved over', () => {
  const { store, file, folder } = storeOver();
  // Unreadable for root as well, yet a rename would replace it.
  mkdirSync(path.join(folder, 'held'));
  // Reading follows the link to a folder and fails with something other than ENOENT, so it is not
  // taken for a missing file.
  symlinkSync(path.join(folder, 'held'), file);

  expect(store.getPreferences()).toEqual(DEFAULT_PREFERENCES);
  expect(() => store.loadPreferences()).toThrow();
  expect(() => store.savePreferences({ intro_seen: true })).toThrow();
  rmSync(file);
  expect(store.savePreferences({ intro_seen: true }).data.intro_seen).toBe(true);
});

test('what an organisation locks is in effect, but never stored as the user’s choice', () => {
  const { store, onDisk } = storeOver('{"working_language":"fr"}');
  store.setPreferencesOverlay({
    apply: (own) => ({ ...own, working_language: 'de' }),
    filterUpdate: (own, updates) => ({
      updates: { ...updates, working_language: own.working_language },
      refused: ['language'],
    }),
  });

  // The overlay turns the refused `it` back into the stored `fr` before the merge, then `apply`
  // shows `de` in the reply only.
  const saved = store.savePreferences({ working_language: 'it', intro_seen: true });
  expect(saved).toMatchObject({ data: { working_language: 'de', intro_seen: true }, refused: ['language'] });
  expect([onDisk().working_language, store.readRawPreferences().working_language]).toEqual(['fr', 'fr']);
});
