/*
 * Checks which folders `windowsPath` and `macosPath` take, the result being the cleaned path or
 * null, and when `sanitizeStorage` and `isPathLocked` let a lock count.
 */
import { expect, test } from 'vitest';
import { isPathLocked, macosPath, sanitizeStorage, windowsPath } from './storage-suggestion.ts';

// Slashes are turned and outer blanks cut, but a variable keeps its spelling. It must end at a
// backslash or the end of the text, so "%OneDrive%x" fails.
test.each([
  [' C:/Libraries/Team ', 'C:\\Libraries\\Team'],
  ['%onedrive%\\Team SOPs', '%onedrive%\\Team SOPs'],
  ['\\\\server\\share', '\\\\server\\share'],
  ['\\\\server', null],
  ['\\\\?\\C:\\Team', null],
  ['C:\\Team:alt', null],
  ['C:\\Team\\..\\Windows', null],
  ['C:\\Te\u202eam', null],
  ['%APPDATA%\\Team', null],
  ['%OneDrive%x', null],
  ['Team', null],
])('the Windows folder %j is %j', (given, taken) => expect(windowsPath(given)).toBe(taken));

test.each([
  ['~/Team SOPs', '~/Team SOPs'],
  ['/Volumes/Team', '/Volumes/Team'],
  ['~/../Team', null],
  ['~/', null],
  ['/', null],
  [7, null],
])('the macOS folder %j is %j', (given, taken) => expect(macosPath(given)).toBe(taken));

test('only a valid folder can be locked, and only on its own system', () => {
  const storage = sanitizeStorage({ windows: 'Team', macos: '~/Team', locked: { windows: true, macos: true } });
  expect(['win32', 'darwin', 'linux'].map((platform) => isPathLocked(storage, platform))).toEqual([false, true, false]);
  // Without any valid folder nothing is left to lock.
  expect(sanitizeStorage({ windows: 'Team', locked: { windows: true } })).toBeNull();
});
