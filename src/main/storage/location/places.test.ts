/*
 * Checks which places are offered for a new library, how a picked folder is labelled, which names
 * a library folder may have and what state a folder is in. The folders are real temporary ones, in
 * which `.keep` files bring the needed directories into being. Platform, home folder and variables
 * are passed in, so the Mac, Linux and Windows cases don't depend on the system that runs them.
 * For Windows, three file calls are also redirected from `C:\` paths into a temporary folder.
 */
import fs from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith, putFiles } from '../../../../test/support/temp-folder.ts';
import { folderState } from './folder-state.ts';
import { libraryFolderName } from './library-folder-name.ts';
import { listPlaces, pickedPlace } from './places.ts';

const shown = (places: ReturnType<typeof listPlaces>) => places.map(({ label, kind }) => `${label}: ${kind}`);

test('a Mac offers its cloud folders by rank, each once, and Documents last; Linux only that', () => {
  const stored = [
    'Dropbox',
    'GoogleDrive-a@x.org/My Drive',
    'GoogleDrive-b@x.org/My Drive',
    'Nimbus-ada',
    'OneDrive-Acme',
    'OneDrive-SharedLibraries-Acme',
  ];
  const homeDir = folderWith(
    'Documents/.keep',
    'Library/Mobile Documents/com~apple~CloudDocs/.keep',
    ...stored.map((name) => `Library/CloudStorage/${name}/.keep`),
  );
  // A link is not a real folder, so the expected list has no entry for it.
  fs.symlinkSync(homeDir, path.join(homeDir, 'Library/CloudStorage/Box-Box'));
  // Names the same Dropbox folder that already lies in `CloudStorage`; it must still be listed
  // once.
  putFiles(homeDir, {
    '.dropbox/info.json': JSON.stringify({ personal: { path: `${homeDir}/Library/CloudStorage/Dropbox` } }),
  });

  // The two Google accounts share a label and so show their account, while the single OneDrive
  // needs none. `OneDrive-SharedLibraries-Acme` must not appear.
  expect(shown(listPlaces({ platform: 'darwin', homeDir }))).toEqual([
    'iCloud Drive: cloud',
    'OneDrive – Acme: cloud',
    'Dropbox: cloud',
    'Google Drive (a@x.org): cloud',
    'Google Drive (b@x.org): cloud',
    'Nimbus: cloud',
    'Documents: local',
  ]);
  expect(shown(listPlaces({ platform: 'linux', homeDir }))).toEqual(['Documents: local']);
});

test('Windows offers what its variables name, and knows a Documents folder inside OneDrive for a cloud one', () => {
  const drive = folderWith('ada/OneDrive - Acme/Documents/.keep', 'ada/Proton Drive/ada/My files/.keep');
  // Cuts off the three characters of `C:\` and turns the slashes, so `C:\ada\Proton Drive` is
  // looked up as `ada/Proton Drive` in the temporary folder.
  const onDrive =
    (call: (...args: never[]) => unknown) =>
    (file: string, ...rest: unknown[]) =>
      Reflect.apply(call, fs, [path.join(drive, file.slice(3).replaceAll('\\', '/')), ...rest]);
  const calls = Object.entries({ lstatSync: fs.lstatSync, accessSync: fs.accessSync, readdirSync: fs.readdirSync });
  // `OneDrive` and `OneDriveCommercial` differ in the drive letter's case and a trailing backslash
  // but mean one folder, so one entry is expected.
  const places = listPlaces({
    platform: 'win32',
    env: {
      USERPROFILE: 'C:\\ada',
      OneDriveCommercial: 'C:\\ada\\OneDrive - Acme',
      OneDrive: 'c:\\ada\\OneDrive - Acme\\',
    },
    documentsDir: 'C:\\ada\\OneDrive - Acme\\Documents',
    fs: { ...fs, ...Object.fromEntries(calls.map(([name, call]) => [name, onDrive(call)])) },
  });
  expect(shown(places)).toEqual(['OneDrive - Acme: cloud', 'Proton Drive: cloud', 'Documents: cloud']);
});

test('a picked folder is named by its last two folders, and its id gives no path away', () => {
  expect(pickedPlace('/home/ada/Dropbox/Plant')).toMatchObject({
    label: 'Dropbox › Plant',
    kind: 'cloud',
    id: expect.stringMatching(/^picked:[0-9a-f]{16}$/),
  });
});

// A hundred emoji are 200 UTF-16 units and still pass, so the limit can't be on `length`. The last
// name consists of invisible characters and must count as empty.
test.each([
  [' Team: SOPs. ', { name: 'Team- SOPs' }],
  ['../up', { problem: 'A library’s name can’t start with a dot.' }],
  ['con.txt', { problem: '“con.txt” can’t be a folder name. Choose another name.' }],
  ['😀'.repeat(100), { ok: true }],
  ['x'.repeat(101), { problem: 'Use 100 characters or fewer.' }],
  ['\u200b\u202e', { problem: 'empty' }],
])('the name %j', (typed, answer) => expect(libraryFolderName(typed)).toMatchObject(answer));

// A cloud stub of a library file is enough for `holds`, even in capitals and two hidden folders
// deep. A stub of some other document leaves the answer `unknown`, whereas that document itself,
// once present, gives `empty`.
test.each([
  ['empty', ['notes.docx', 'sub/.keep']],
  ['holds', ['.away.docx.icloud', '.hidden/deep/.A.OSTREL.icloud']],
  ['unknown', ['.away.docx.icloud']],
])('a folder is %s with %j', async (state, names) => expect(await folderState(folderWith(...names))).toBe(state));
