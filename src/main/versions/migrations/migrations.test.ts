/*
 * Lays out old libraries as real files, runs the conversions over them and compares the counts
 * they return, the names left in the library and the names in the backup folders. Each test starts
 * from oldLibrary, which ties a fresh library to the conversions and gives both back as one
 * object. Markers persist between calls within a test, so calling a conversion twice shows whether
 * the first run counted as complete. Ids have to be assigned before lineages, as a lineage takes
 * its id from the package.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { pngPicture, readSop, writeSop, writeZip } from '../../../../test/support/sop-package.ts';
import { versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import { createMigrations } from './migrations.ts';

async function oldLibrary(files: (root: string) => Record<string, string | Buffer | object>) {
  const library = await versionedLibrary();
  const { root, versions } = library.room;
  for (const [name, content] of Object.entries(files(root))) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    // Text is written as it stands, so a test can lay out broken JSON; only plain objects are
    // serialised.
    writeFileSync(
      path.join(root, name),
      typeof content === 'string' || Buffer.isBuffer(content) ? content : JSON.stringify(content),
    );
  }
  const userDataDir = path.join(library.home, 'Ann');
  const migrations = createMigrations({
    store: versions.store,
    userDataDir,
    appRoot: library.home,
    frameRoots: () => [root],
    log() {},
  });
  // Names are relative to the folder listed, so a backup folder may itself begin with a dot. The
  // pattern drops bare folders such as 'frames' and whatever begins with a dot, but keeps
  // 'frames/one.png'.
  const namesIn = (folder: string) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => /^[^.].*\.\w+$/.test(name))
      .sort();
  return {
    ...library,
    ...migrations,
    root,
    names: () => namesIn(root),
    backedUp: (name: string) => namesIn(path.join(userDataDir, name)),
  };
}

/**
 * The picture is named by its absolute path, and only a test that also lays out frames/one.png
 * lets it be found.
 */
const illustrated = (root: string) => ({
  title: 'Vat',
  steps: [{ instruction: 'a', frame_path: path.join(root, 'frames', 'one.png') }],
});

test('loose documents become packages that can be versioned, and the user’s own files stay', async () => {
  const { toPackages, assignIds, assignLineage, names, backedUp, rows, commit, chain, room } = await oldLibrary(
    (root) => ({
      'vat.json': illustrated(root),
      'vat.html': '',
      'vat_20240101_120000_illustrated.html': '',
      'vat_notes.html': '',
      'settings.json': { theme: 'dark' },
      'settings.html': '',
      'frames/one.png': pngPicture(),
      'frames/holiday.png': pngPicture(),
    }),
  );
  expect(await toPackages()).toEqual({ migrated: 1, failed: 0 });
  expect(names()).toEqual([
    path.join('frames', 'holiday.png'),
    'settings.html',
    'settings.json',
    'vat.ostrel',
    'vat_notes.html',
  ]);
  expect(backedUp('library-backup-pre-ostrel')).toEqual([
    path.join('frames', 'one.png'),
    'vat.html',
    'vat.json',
    'vat_20240101_120000_illustrated.html',
  ]);
  // The elements are awaited one after the other, so the lineage finds the id just stamped, and
  // the last call finds the marker of the first.
  expect([await assignIds(), await assignLineage(), await toPackages()]).toMatchObject([
    { stamped: 1 },
    { stamped: 1 },
    { skipped: 'marker' },
  ]);

  await room.library.index.refresh();
  expect(await chain(await commit((await rows())[0]?.id ?? ''))).toEqual([' a', '1.1 a']);
});

test('a document whose name another SOP has taken gets a package of its own', async () => {
  const { toPackages, names, visible } = await oldLibrary(() => ({
    'vat.json': { title: 'Vat', created_at: '2020-01-01', steps: [{ instruction: 'old' }] },
  }));
  await writeSop(visible('vat'), { steps: ['new'] });
  expect(await toPackages()).toEqual({ migrated: 1, failed: 0 });
  // The package that was there first keeps its name, and the converted document moves on to the
  // next free one.
  expect(names()).toEqual(['vat.ostrel', 'vat_01.ostrel']);
  expect((await readSop(visible('vat_01'))).manifest.steps).toMatchObject([{ instruction: 'old' }]);
});

test('a document whose picture could not be sealed stays, also at the next start', async () => {
  const { toPackages, names, visible } = await oldLibrary((root) => ({
    'vat.json': illustrated(root),
    'cut.json': '{"steps": [',
  }));
  // Equal counts twice mean that a failure leaves no marker and the document is tried again, yet
  // no second package such as vat_01 appears.
  expect([await toPackages(), await toPackages()]).toEqual(Array(2).fill({ migrated: 0, failed: 2 }));
  expect(names()).toEqual(['cut.json', 'vat.json', 'vat.ostrel']);

  // Who deletes the package does not find another at the next start.
  rmSync(visible('vat'));
  await toPackages();
  expect(names()).toEqual(['cut.json', 'vat.json']);
});

test('only packages that change are backed up, none without its backup, and one in the cloud is waited for', async () => {
  const { assignIds, visible, backedUp, room, home } = await oldLibrary(() => ({}));
  await writeZip(visible('old'), {
    'manifest.json': JSON.stringify({ title: 'Old', steps: [], created_at: '2020-01-01' }),
  });
  await writeSop(visible('new'));
  await writeSop(visible('cloud'));
  truncateSync(visible('cloud'), 40);

  // Only opening a file in the backup folder fails, so 'old' is counted as failed before anything
  // is stamped into it.
  room.set.onFileCall = failWith('ENOSPC', ({ name, file }) => name === 'open' && file.includes('library-backup'));
  expect(await assignIds()).toEqual({ stamped: 0, alreadyHadId: 1, skippedSyncing: 1, failed: 1 });
  room.set.onFileCall = undefined;
  // Still one to stamp: the failed run left the package without an id and wrote no marker.
  expect(await assignIds()).toMatchObject({ stamped: 1, failed: 0 });
  expect((await readSop(visible('old'))).manifest).toMatchObject({ id: expect.any(String), updated_at: '2020-01-01' });
  // 'new' had its id and needs no backup; the cut-off 'cloud' is still skipped, which keeps the
  // marker from being written.
  expect([
    backedUp('.library-backup-pre-stable-ids'),
    existsSync(path.join(home, 'Ann', 'ostrel_stable_id_migration_done')),
  ]).toEqual([['old.ostrel'], false]);
});
