/*
 * Covers the strict rules for the name of a new folder and the looser ones for a path to a folder
 * that already exists.
 */
import { expect, test } from 'vitest';
import { resolveUnderRoot, validateFolderName } from './folder-names.ts';

// `con.txt` passes because reserved names are matched whole, and 7 counts as empty because it is
// not text.
test.each<[unknown, string]>([
  ['  Team A ', 'Team A'],
  ['con.txt', 'con.txt'],
  [7, 'A folder name is required.'],
  ['x'.repeat(81), 'Folder names must be 80 characters or fewer.'],
  ['a..b', 'That folder name isn’t allowed.'],
  ['library-backup-pre-root-change-x', 'That folder name isn’t allowed.'],
  ['x\\y', 'Folder names can’t contain slashes.'],
  ['q?', 'Folder names can’t contain < > : " | ? * or control characters.'],
  ['.hidden', 'Folder names can’t start with a dot.'],
  ['end.', 'Folder names can’t end with a dot or space.'],
  ['LPT9', 'That name is reserved by the operating system.'],
])('the folder name %j gives %j', (name, expected) => {
  const verdict = validateFolderName(name);
  expect(verdict.ok ? verdict.name : verdict.error).toBe(expected);
});

// `Acme Inc.` and `con` would be refused as new names but are accepted here as written, while `..
// ` is refused because it holds only dots and spaces.
test.each([
  ['Acme Inc./1: a?/con', 'Acme Inc./1: a?/con'],
  ['a/../b', null],
  ['a/.. /b', null],
  ['.git', null],
  ['a\0b', null],
])('the path %j of a folder that another program made names %j', (rel, expected) => {
  const place = resolveUnderRoot('/library', rel);
  expect(place.ok ? place.rel : null).toBe(expected);
});
