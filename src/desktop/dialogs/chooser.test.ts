/*
 * Runs the chooser and the drive search against real temporary folders, so that answers come from
 * the disk and not from fakes. One helper builds a small tree and a chooser over it; the tests
 * then confirm typed paths, list a folder, make folders and look for mounted drives. Expected
 * paths are built from the same temporary root, which differs for each call.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { createChooser } from './chooser.ts';
import { otherDrives } from './drives.ts';
import type { ChooserWish } from './shapes.ts';

function chooserFor(kind: ChooserWish['kind'], start = '') {
  // The names exercise one rule each: numeric order (b9 before b10), an extension in capitals, a
  // file of another kind, and a folder that must sort first.
  const home = tempFolder({ 'Plant/b10.PDF': '', 'Plant/b9.pdf': '', 'Plant/c.txt': '', 'Plant/z/a': '' });
  const kinds = [
    { name: 'PDF', extensions: ['pdf'] },
    { name: 'All Files', extensions: ['*'] },
  ];
  const wish = { kind, title: '', button: '', start, kinds, mayCreate: true };
  return { plant: path.join(home, 'Plant'), ...createChooser(wish, { home, documents: home }) };
}

test.each([
  ['save', 'new', 0, 'chosen', 'new.pdf'],
  ['save', 'new', 1, 'chosen', 'new'],
  ['save', 'b9', 0, 'replaces', 'b9.pdf'],
  ['save', 'z', 0, 'enter', 'z'],
  ['save', 'nowhere/new.pdf', 0, 'problem', 'nowhere'],
  ['open', '~/Plant/b9.pdf', 0, 'chosen', 'b9.pdf'],
  ['open', 'missing.pdf', 0, 'problem', 'missing.pdf'],
  ['folder', 'c.txt', 0, 'problem', 'c.txt'],
] as const)('%s "%s" with kind %i: %s', async (kind, typed, kindIndex, verdict, name) => {
  const { plant, judge } = chooserFor(kind);
  const file = path.join(plant, name);
  // A problem is a whole sentence, so only the path inside it is compared; the other verdicts must
  // match exactly.
  expect(await judge(plant, typed, kindIndex)).toEqual({
    [verdict]: verdict === 'problem' ? expect.stringContaining(file) : file,
  });
});

test('it starts in the nearest folder that exists and lists folders first, then the files of the kind', async () => {
  // "gone" does not exist, so the search climbs to Plant, while the suggested name Plan.pdf is
  // kept.
  const { plant, list } = chooserFor('save', 'Plant/gone/Plan.pdf');
  const { entries, suggestion } = await list(null, 0, '');
  expect(entries.map(({ name }) => name)).toEqual(['z', 'b9.pdf', 'b10.PDF']);
  expect(suggestion).toBe(path.join(plant, 'Plan.pdf'));
});

test('what is confirmed before a folder is shown means the one in which it starts', async () => {
  const { plant, judge } = chooserFor('save', 'Plant/Plan.pdf');
  expect([await judge('', '', 0), await judge('', 'new', 0)]).toEqual([
    { enter: plant },
    { chosen: path.join(plant, 'new.pdf') },
  ]);
});

// The first three are refused by their text alone; "z" reaches the disk and fails because it
// exists.
test.each(['', '..', '../out', 'z'])('no folder "%s" is made', async (name) => {
  const { plant, makeFolder } = chooserFor('folder');
  expect(await makeFolder(plant, name)).toHaveProperty('problem');
});

test('a mounted stick is a place of its own, and a link to the home disk is none', async () => {
  const mounts = tempFolder({ 'STICK/a': '', 'notes.txt': '' });
  symlinkSync('/', path.join(mounts, 'Macintosh HD'));
  expect(await otherDrives('/Users/ada', { platform: 'darwin', mounts: [mounts, '/nowhere'] })).toEqual([
    { name: 'STICK', path: path.join(mounts, 'STICK') },
  ]);
});
