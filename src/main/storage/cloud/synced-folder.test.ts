/*
 * Checks which rule, if any, `syncedFolder` names as its reason for a folder on each platform.
 */
import { expect, test } from 'vitest';
import { syncedFolder } from './synced-folder.ts';

// `d:\sync` matches the `OneDrive` variable despite its case, while `D:\Synced` merely begins
// alike and matches nothing.
test.each<[NodeJS.Platform, string, string | null]>([
  ['darwin', '/Users/a/Library/CloudStorage/Box/SOPs', 'cloud-storage'],
  ['win32', 'd:\\sync\\SOPs', 'onedrive-root'],
  ['win32', 'C:\\Users\\a\\OneDrive - Example Org\\Lib', 'provider-folder'],
  ['win32', 'C:\\pinned', 'cloud-attributes'],
  ['win32', 'D:\\Synced', null],
  ['linux', '/home/a/Dropbox (Personal)/SOPs', 'provider-folder'],
  ['linux', '/home/a/dropbox-notes', null],
])('on %s, %s is synced by %s', (platform, folder, reason) => {
  const attrsSync = (asked: string) => (asked.endsWith('pinned') ? 0x80000 : 0x10);
  expect(syncedFolder(folder, { platform, homeDir: '/Users/a', env: { OneDrive: 'D:\\Sync' }, attrsSync }).reason).toBe(
    reason,
  );
});
