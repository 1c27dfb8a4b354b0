/*
 * Builds small libraries on disk, damages or rearranges their files, and checks what the history
 * tells of them. Most setups write packages straight into the archive slots, because the app's own
 * commands would not produce such files. The history is then asked for through the same requests a
 * window would send, and some tests go on to commit, delete or save, to show that the odd files
 * don't stand in the way of later work. Each test has a library of its own, so none depends on
 * another.
 */
import { copyFileSync, mkdirSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { readSop, writeSop, writeZip } from '../../../../test/support/sop-package.ts';
import { versionedLibrary } from '../../../../test/support/versioned-library.ts';

test('versions in the cloud, and those not here at all, are told from the cache and never opened', async () => {
  const { add, grow, history, slot, room } = await versionedLibrary();
  const first = await add('guide', 'a');
  const [inCloud = '', away = '', tip = ''] = await grow(first, 'b', 'c', 'd');
  // The archived file itself stays beside the placeholder, so opening it would work. Only the list
  // of opened files shows that the placeholder was heeded.
  writeFileSync(path.join(path.dirname(slot(first, inCloud)), `.${inCloud}.ostrel.icloud`), '');
  rmSync(slot(first, away));
  const opened: string[] = [];
  // Set after the library is built, so that only what the history and the sweep open is recorded.
  room.set.onFileCall = ({ name, file }) => name === 'open' && opened.push(file);

  const { versions, skippedSyncing } = await history(tip);
  // historyCached tells the sources apart: 1.0 and 1.3 were read from their files, 1.1 and 1.2
  // came from the tip's cached history.
  expect(versions.map((row) => [row.version, row.change, row.historyCached])).toEqual([
    ['1.0', undefined, undefined],
    ['1.1', 'Edited step 1.', true],
    ['1.2', 'Edited step 1.', true],
    ['1.3', 'Edited step 1.', undefined],
  ]);
  await room.versions.drift.sweep('test');
  expect([skippedSyncing, opened.includes(slot(first, inCloud))]).toEqual([1, false]);
});

test('files that do not belong are counted, and a cycle or a log that is no list breaks nothing', async () => {
  const { history, slot, home, room, visible, ask } = await versionedLibrary();
  const lineage_id = 'line';
  // The tip names `old` as its parent and `old` names the tip, which closes the cycle. Neither the
  // number nor the entry with a path for an id may become a row.
  const manifest = {
    id: 'tip',
    lineage_id,
    parent_version_id: 'old',
    version_seq: 2,
    changelog: 'none',
    version_history: [7, { version_id: '../up' }],
  };
  await writeZip(visible('guide'), { 'manifest.json': JSON.stringify(manifest) });
  await writeSop(slot(lineage_id, 'old'), { id: 'old', lineage_id, parent_version_id: 'tip' });
  await writeSop(slot(lineage_id, 'foreign'), { id: 'foreign' });
  await writeSop(slot(lineage_id, 'dots'), { id: '../../dots', lineage_id });
  await writeSop(slot(lineage_id, 'cut'), { id: 'cut', lineage_id });
  // A zip keeps its directory at the end, so a package cut to 40 bytes can't be read. It is listed
  // as syncing and not counted as dropped.
  truncateSync(slot(lineage_id, 'cut'), 40);
  copyFileSync(slot(lineage_id, 'old'), slot(lineage_id, 'old (1)'));
  await writeSop(path.join(home, 'outside.ostrel'), { id: 'link', lineage_id });
  symlinkSync(path.join(home, 'outside.ostrel'), slot(lineage_id, 'link'));
  await room.library.index.refresh();

  // The foreign file, the one with dots in its id, the second `old` and the link get no row.
  expect(await history('tip')).toMatchObject({
    tipId: 'tip',
    dropped: 3,
    skippedSyncing: 1,
    versions: [{ id: 'cut', syncing: true }, { id: 'old' }, { id: 'tip' }],
  });
  // The link lies in the right folder under a fitting name, yet naming it directly must not open
  // or delete what it points to.
  expect(await ask('document-load-version', { token: 'tip', versionId: 'link' })).toMatchObject({
    ok: false,
    error: 'That version can’t be opened.',
  });
  expect(await ask('version-delete', { token: 'tip', versionId: 'link' })).toMatchObject({ why: 'gone' });
  expect(
    await ask('document-commit-version', { token: 'tip', version_kind: 'incremental', origin: 'existing' }),
  ).toMatchObject({ ok: true });
});

test('an archive folder that leads out of the library is neither read nor written', async () => {
  const { add, history, ask, slot, home } = await versionedLibrary();
  const token = await add('guide', 'a');
  await writeSop(path.join(home, 'outside', 'old.ostrel'), { id: 'old', lineage_id: token });
  const folder = path.dirname(slot(token, token));
  // Only the parent is made, because the lineage's folder itself has to be the link.
  mkdirSync(path.dirname(folder), { recursive: true });
  symlinkSync(path.join(home, 'outside'), folder);
  expect(await history(token)).toMatchObject({ dropped: 1, versions: [{ id: token }] });
  // The commit has to fail: archiving the current version would write it through the link, outside
  // the library.
  expect(
    await ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' }),
  ).toMatchObject({ why: 'mkdir' });
});

test('an old library’s repeated labels heal alike in history and listing, and its next save caches the history', async () => {
  const { add, chain, rows, slot, room, edit, visible } = await versionedLibrary();
  const lineage_id = 'one';
  await writeSop(slot(lineage_id, 'one'), { id: 'one', version: '1.2', steps: ['a'] });
  await writeSop(slot(lineage_id, 'two'), {
    id: 'two',
    lineage_id,
    parent_version_id: 'one',
    version_seq: 2,
    version: '1.2',
    steps: ['b'],
  });
  mkdirSync(path.join(room.root, '.versions', lineage_id), { recursive: true });
  // Now the versions lie in two folders, and the chain has to gather both.
  renameSync(slot(lineage_id, 'two'), path.join(room.root, '.versions', lineage_id, 'two.ostrel'));
  const tip = await add('guide', 'c', {
    lineage_id,
    parent_version_id: 'two',
    version_seq: 3,
    version: '1.2',
    version_kind: 'replacement',
  });

  // Three labels of 1.2 heal in order: the first stays, the second moves on to 1.3, and the
  // replacement begins 2.0.
  expect(await chain(tip)).toEqual(['1.2 a', '1.3 b', '2.0 c']);
  expect(await rows()).toMatchObject([{ version: '2.0', versionCount: 3 }]);
  // An edit that changes no field is enough to have the cache written. It lists the two earlier
  // versions and not the current one.
  await edit(tip, {});
  expect((await readSop(visible('guide'))).manifest.version_history).toMatchObject([
    { version_id: 'one' },
    { version_id: 'two' },
  ]);
});

test('an SOP and its copy each say what the other says of itself', async () => {
  const { add, history } = await versionedLibrary();
  const noted = (id: string, change: string) => ({
    id,
    changelog: [{ version_id: id, version: '1.0', date: '', change }],
  });
  const kept_copy = { of: 'vat', from: 'Bo', at: '2026-03-02T00:00:00.000Z' };
  await add('vat', 'a', noted('vat', 'Restored from v1.0'));
  await add('copy', 'b', { lineage_id: 'vat', kept_copy, ...noted('copy', 'Kept beside it.') });
  // Each file logs only itself, so both changes appear only if the history reads the other file
  // too, whichever of the two is asked.
  for (const token of ['vat', 'copy'])
    expect((await history(token)).versions.map(({ id, change }) => [id, change]).sort()).toEqual([
      ['copy', 'Kept beside it.'],
      ['vat', 'Restored from v1.0'],
    ]);
});
