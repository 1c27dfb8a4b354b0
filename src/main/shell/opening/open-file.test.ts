import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { fakeRun } from '../../../../test/support/fake-run.ts';
import { folderWith, tempFolder } from '../../../../test/support/temp-folder.ts';
import { findOpenFileArg, placeInLibrary } from './file-association.ts';
import { createFileOpener } from './open-file.ts';

/** The library was chosen through the link "chosen", which leads to "real". */
function opener() {
  const names = [
    'real/a/pump.OSTREL',
    'real/broken.ostrel',
    'real/a/b/start.osproc',
    'real/top.osproc',
    'real/notes.txt',
    'really/loose.ostrel',
    'really/loose.osproc',
  ];
  const top = folderWith(...names);
  symlinkSync(path.join(top, 'real'), path.join(top, 'chosen'));
  symlinkSync(path.join(top, 'really/loose.ostrel'), path.join(top, 'real/link.ostrel'));
  const run = fakeRun();
  const files = createFileOpener({
    run,
    libraryRoot: () => path.join(top, 'chosen'),
    idOfPackage: async (file) => (file === path.join(top, 'chosen/a/pump.OSTREL') ? 'pump-id' : null),
  });
  return { top, run, files, open: (name: string) => files.linkFor(path.join(top, name)) };
}

test.each([
  ['real/a/pump.OSTREL', 'open-doc', { id: 'pump-id' }],
  ['chosen/a/pump.OSTREL', 'open-doc', { id: 'pump-id' }],
  ['real/broken.ostrel', 'open-doc', { id: 'broken' }],
  ['real/a/b/start.osproc', 'open-process', { slug: 'start', folderRel: 'a/b' }],
  ['chosen/top.osproc', 'open-process', { slug: 'top', folderRel: '' }],
  ['really/loose.osproc', 'open-process-outside', {}],
])('%s opens as %s', async (name, action, params) => {
  expect(await opener().open(name)).toEqual({ action, params });
});

test.each([
  ['real/link.ostrel', 'refused (symlink)', 'symlink'],
  ['real/notes.txt', 'refused (extension)', 'extension'],
  ['real/gone.osproc', 'process refused (missing)', 'missing'],
])('%s is %s, and the page hears of it', async (name, words, reason) => {
  const { open, run, top } = opener();
  expect(await open(name)).toEqual({ action: 'open-refused', params: { reason } });
  expect(run.lines).toEqual([`[open-file] ${words}: ${path.join(top, name)}`]);
});

test('an SOP from elsewhere gets a token, of which the newest 64 are kept', async () => {
  const { open, files, top } = opener();
  const links = await Promise.all(Array.from({ length: 65 }, () => open('really/loose.ostrel')));
  const paths = links.map((link) => files.looseOpenPath(link?.params.token ?? ''));
  expect(links[0]?.action).toBe('open-path');
  expect(paths).toEqual([null, ...Array(64).fill(path.join(top, 'really/loose.ostrel'))]);
});

test('the case of the root counts only where the system tells cases apart', () => {
  expect(placeInLibrary('/Users/Ada/SOPs/A/b.ostrel', '/users/ada/sops', 'darwin')).toEqual(['A', 'b.ostrel']);
  expect(placeInLibrary('/Users/Ada/SOPs/A/b.ostrel', '/users/ada/sops', 'linux')).toBeNull();
});

test('the first argument that names an existing file is taken, as seen from the folder of that start', () => {
  const folder = tempFolder({ 'my plan.osproc': '', 'notes.txt': '' });
  const file = path.join(folder, 'my plan.osproc');
  expect(findOpenFileArg(['--flag', 'notes.txt', 'gone.ostrel', 'my plan.osproc'], folder)).toBe(file);
  expect(findOpenFileArg(['file://server/x.ostrel', pathToFileURL(file).href], '/')).toBe(file);
  expect(findOpenFileArg(['my plan.osproc'], tempFolder())).toBeNull();
});
