/*
 * Tests how the active root is resolved, which folders are refused and when two paths mean one
 * root. Each case works on temporary folders, so missing folders and links are real; only the
 * writability check is replaced.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { checkRootUsable, isSameRoot, resolveActiveRoot, writeStorageConfig } from './storage-root.ts';

test('a library on an unplugged drive is not forgotten', () => {
  const home = tempFolder();
  const paths = { configPath: path.join(home, 'config.json'), defaultRoot: path.join(home, 'Ostrel') };
  const drive = path.join(home, 'drive');
  writeStorageConfig(paths.configPath, drive);
  expect(resolveActiveRoot(paths)).toEqual({
    root: paths.defaultRoot,
    isDefault: true,
    configuredRoot: drive,
    available: false,
    reason: 'missing',
  });
  // The configuration is not written again: the folder's return is enough, because falling back
  // left the stored choice alone.
  mkdirSync(drive);
  expect(resolveActiveRoot(paths)).toEqual({ root: drive, isDefault: false, configuredRoot: drive, available: true });
});

test.each(['', '{"root', '{"root": "  "}', '{"root": 5}'])('the configuration %j counts as none', (config) => {
  const configPath = path.join(tempFolder({ config }), 'config');
  expect(resolveActiveRoot({ configPath, defaultRoot: '/d' })).toMatchObject({ configuredRoot: null, available: true });
});

test('a folder is refused for the first thing wrong with it', () => {
  const folder = tempFolder({ file: '' });
  // In the order of the checks. Writability is denied to all, yet only the last candidate gets far
  // enough to be refused for it.
  const candidates = [' ', 'relative', '//203.0.113.7/share', path.join(folder, 'file'), folder];
  expect(candidates.map((candidate) => checkRootUsable(candidate, () => false))).toMatchObject(
    ['empty', 'not-absolute', 'network-public', 'not-a-directory', 'not-writable'].map((code) => ({ code })),
  );
});

test.each([
  ['now', true],
  ['now/../now/', true],
  ['link', true],
  ['other', false],
  ['gone', false],
])('the folder "%s" is the library already: %s', (name, isSame) => {
  const top = tempFolder({ 'now/a.ostrel': '', 'other/a.ostrel': '' });
  symlinkSync(path.join(top, 'now'), path.join(top, 'link'));
  // Joined by hand, because `path.join` would already remove the `..`. For 'gone' the real path is
  // null, which never counts as a match.
  expect(isSameRoot(`${top}/${name}`, path.join(top, 'now'))).toBe(isSame);
});
