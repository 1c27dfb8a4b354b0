/*
 * Runs the version requests against a real library folder and checks what is left: the chain of
 * versions, the texts on disk and the contents of the bin. Most cases start from the same four
 * versions a to d, and send requests by name as the app would. Failures are staged through
 * room.set.onFileCall, which sees each file call and can make it fail or hang. Clearing that hook
 * in mid-test lets the library work normally again, so a case can show that nothing was lost.
 * Texts are single letters, so a list such as ['a', 'c'] tells which versions still have a file.
 */
import { copyFileSync, cpSync, readdirSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { placesPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture, readSop } from '../../../../test/support/sop-package.ts';
import { done, textsBelow, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

/**
 * Grows a into b, c and d, numbered 1.0 to 1.3. `token` is the id of d, the current version; a, b
 * and c are archived. The empty defaults are there only for the type checker.
 */
async function fourVersions() {
  const library = await versionedLibrary();
  const a = await library.add('guide', 'a');
  const [b = '', c = '', token = ''] = await library.grow(a, 'b', 'c', 'd');
  return { ...library, a, b, c, token };
}

test('a version that an earlier release had stored elsewhere is gone once it is deleted', async () => {
  const { room, ask, chain, b, token } = await fourVersions();
  // The present store, copied below to the older place so that each archived version exists twice.
  const now = path.join(room.root, '.ostrel_library', 'versions');
  // As between the two starts at which such a store is copied and then removed.
  cpSync(now, path.join(room.root, '.versions'), { recursive: true });
  done(await ask('version-delete', { token, versionId: b }));
  // The numbers of the versions that stay are not moved up: 1.1 is simply missing.
  expect(await chain(token)).toEqual(['1.0 a', '1.2 c', '1.3 d']);
  // a and c are still in both stores and d is the visible file. A single 'b' here would mean that
  // only one of the two stores had been cleaned.
  expect(await textsBelow(room.root)).toEqual(['a', 'a', 'c', 'c', 'd']);
});

const ALL_FOUR = ['1.0 a', '1.1 b', '1.2 c', '1.3 d'];

test('a restored version moves to the top under the present title; the first version stays as well', async () => {
  const { ask, edit, chain, room, token, a, b } = await fourVersions();
  await edit(token, { title: 'Renamed' });
  // The request asks for the kind 'merge', but the reply below says 'revert': the kind sent along
  // has no effect on a restore.
  const restored = done(await ask('document-revert-to-version', { token, versionId: b, version_kind: 'merge' }));
  // `consumed` goes with b having left its old place, as the last chain shows: 1.1 is gone and its
  // text stands at 1.4.
  expect(restored).toMatchObject({
    version_kind: 'revert',
    change: 'Restored from v1.1',
    consumed: true,
    parentId: token,
  });
  const { title, changelog } = await room.open(restored.id);
  expect([title, changelog.map((entry) => entry.version)]).toEqual(['Renamed', ['1.1', '1.2', '1.3', '1.4']]);

  // The first version is the exception: its text appears both as 1.0 and as 3.0. The spaces around
  // the requested number are dropped.
  const again = done(await ask('document-revert-to-version', { token: restored.id, versionId: a, version: ' 3.0 ' }));
  expect(await chain(again.id)).toEqual(['1.0 a', '1.2 c', '1.3 d', '1.4 b', '3.0 a']);
});

test('a restore fills a version that holds nothing of its own, and keeps the notes and deletions since', async () => {
  const { ask, commit, note, chain, history, token, a, b } = await fourVersions();
  // Committed without an edit, so this version 1.4 has the same content as d.
  const empty = await commit(token);
  await note(empty, empty, '1.4', 'Back to the start');
  done(await ask('version-delete', { token: empty, versionId: b }));
  // The reply carries the id of the empty version itself: the restore filled it and made no fifth
  // one. In the chain below, a stands at 1.4 with no second d before it.
  expect(await ask('document-revert-to-version', { token: empty, versionId: a })).toMatchObject({ id: empty });
  expect(await chain(empty)).toEqual(['1.0 a', '1.2 c', '1.3 d', '1.4 a']);
  // The note was written on the empty version before the restore, and outlives it.
  expect((await history(empty)).versions.at(-1)?.change).toBe('Back to the start');
});

// Each row changes one thing other than the step text. If the comparison overlooked it, the
// version would count as empty and the restore would overwrite that change.
test.each([
  [
    'a picture',
    {
      steps: [
        { id: 'step-1', instruction: 'a', image_data: `data:image/png;base64,${pngPicture().toString('base64')}` },
      ],
    },
  ],
  ['a warning', { warnings: ['Hot'] }],
  ['its author', { meta: { author: 'Bob' } }],
])('a version that differs only in %s is archived before a restore', async (_what, change) => {
  const { add, commit, edit, ask, chain } = await versionedLibrary();
  const first = await add('guide', 'a');
  const token = await commit(first);
  await edit(token, change);
  // Three versions: the first, the edited one and the restored one. A version taken for empty
  // would have been filled, leaving two.
  expect(await chain(done(await ask('document-revert-to-version', { token, versionId: first })).id)).toHaveLength(3);
});

test('a restore whose content cannot be written changes nothing', async () => {
  const { ask, chain, room, visible, token, b } = await fourVersions();
  // Fails only the placing of a package at the visible path, so the steps before that one succeed
  // and have to be taken back.
  room.set.onFileCall = failWith('EIO', (call) => placesPackage(call) && call.to === visible('guide'));
  expect(await ask('document-revert-to-version', { token, versionId: b })).toMatchObject({ why: 'apply' });
  expect(await chain(token)).toEqual(ALL_FOUR);
});

test('deleting the current version gives the parent back, which knows of it, with a named copy in the Trash', async () => {
  const { ask, room, slot, visible, token, a, c } = await fourVersions();
  // Read before the deletion, since afterwards this version is the visible file and no longer in
  // the archive.
  const { manifest: parent } = await readSop(slot(a, c));
  expect(await ask('version-delete-current', { token })).toMatchObject({ newTipId: c, newVersion: '1.2' });
  // These two fields are set apart because they may differ from the archived parent: the revision
  // counter, and the record that d was deleted. All other fields must be equal.
  const { manifest_rev, deleted_versions, ...manifest } = (await readSop(visible('guide'))).manifest;
  expect({ ...manifest, manifest_rev: parent.manifest_rev }).toEqual(parent);
  expect(deleted_versions).toMatchObject([{ version_id: token }]);
  // The bin holds d under its telling name, and the library holds the other three texts once each.
  // The '0-' in front comes from the test's own bin.
  expect([readdirSync(room.bin), await textsBelow(room.bin), await textsBelow(room.root)]).toEqual([
    ['0-guide (version 1.3).ostrel'],
    ['d'],
    ['a', 'b', 'c'],
  ]);
});

test('a deleted version does not come back with the parent’s old lists, and notes written since stay', async () => {
  const { ask, note, chain, history, token, a, b, c } = await fourVersions();
  // Both notes are written while d is current, so the archived files of a and c were made before
  // them.
  await note(token, a, '1.0', 'First note');
  await note(token, c, '1.2', 'Third note');
  expect(await ask('version-delete', { token, versionId: b })).toMatchObject({ relinked: [c], newParent: a });
  done(await ask('version-delete-current', { token }));
  // When c was archived, its history still named b. Had those lists been used as they were, b
  // would be back between 1.0 and 1.2.
  expect(await chain(c)).toEqual(['1.0 a', '1.2 c']);
  expect((await history(c)).versions.map((row) => row.change)).toEqual(['First note', 'Third note']);
  done(await ask('version-delete-current', { token: c }));
  expect((await history(a)).versions).toMatchObject([{ change: 'First note' }]);
  // With a as the only version left there is no parent to fall back to, so the request is refused.
  expect(await ask('version-delete-current', { token: a })).toMatchObject({
    error: expect.stringContaining('only version'),
  });
});

test('without a Trash nothing is deleted, and an open editor still saves into the same file', async () => {
  const { ask, chain, room, visible, token, b, c } = await fourVersions();
  // Opened before anything fails, and used further down to show that the editor still belongs to
  // the file.
  const view = await room.open(token);
  const { changelog, version_history } = (await readSop(visible('guide'))).manifest;
  // Only the call to the Trash fails; reading and writing go on working.
  room.set.onFileCall = failWith('ENOTSUP', ({ name }) => name === 'trash');
  // Earlier versions fail inside the plan and say 'remove'. The current one fails while its copy
  // is being recycled, before there is a plan, and says 'bin'.
  for (const versionId of [b, c])
    expect(await ask('version-delete', { token, versionId })).toMatchObject({ why: 'remove' });
  expect(await ask('version-delete-current', { token })).toMatchObject({ why: 'bin' });

  expect(await chain(token)).toEqual(ALL_FOUR);
  // The save must reach guide.ostrel itself and not create a second file, which the exact match on
  // the folder's texts would show.
  await room.save(view, { steps: stepsSaying('typed on') });
  expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['typed on'] });
  // Compared with the lists read at the start: the entries for b and c are back in the tip after
  // their failed deletions.
  expect((await readSop(visible('guide'))).manifest).toMatchObject({ changelog, version_history });
});

test('a restored version outlives what is typed over it, in the Trash', async () => {
  const { ask, edit, room, token, b } = await fourVersions();
  const { id } = done(await ask('document-revert-to-version', { token, versionId: b }));
  await edit(id, { steps: stepsSaying('typed') });
  // The restore had moved b out of the archive, so the visible file held the only copy of it.
  // Typing over it sends that copy to the bin.
  expect([await textsBelow(room.root), await textsBelow(room.bin)]).toEqual([['a', 'c', 'd', 'typed'], ['b']]);
});

test('deleting a version that could not get a successor leaves nothing of it, and the next deletion takes the next', async () => {
  const { ask, commit, chain, room, visible, token, c } = await fourVersions();
  // The commit archives d first and then can't replace the visible file, which leaves a copy of d
  // in the archive.
  room.set.onFileCall = failWith('EBUSY', (call) => placesPackage(call) && call.to === visible('guide'));
  await expect(commit(token)).rejects.toThrow('in use');
  room.set.onFileCall = undefined;
  expect(await ask('version-delete-current', { token })).toMatchObject({ newTipId: c });
  expect(await chain(c)).toEqual(ALL_FOUR.slice(0, 3));
  done(await ask('version-delete-current', { token: c }));
  // d is there twice: the named copy and the one that the failed commit had left in the archive. c
  // had no such second copy and is there once.
  expect([await textsBelow(room.root), await textsBelow(room.bin)]).toEqual([
    ['a', 'b'],
    ['c', 'd', 'd'],
  ]);
});

test('a deletion that is killed before it has tidied up leaves nothing of the version either', async () => {
  const { ask, commit, restart, room, visible, token } = await fourVersions();
  room.set.onFileCall = failWith('EBUSY', (call) => placesPackage(call) && call.to === visible('guide'));
  await expect(commit(token)).rejects.toThrow('in use');
  const killed = Promise.withResolvers<void>();
  // Lets the named copy go to the bin and stops at the first file from the versions folder, which
  // is the copy left in the archive.
  room.set.onFileCall = ({ name, file }) => {
    if (name !== 'trash' || !file.includes('versions')) return;
    killed.resolve();
    // A promise that never settles stands for a process that was killed in the middle of the call.
    return new Promise(() => {});
  };
  // Not awaited, because this request never gets an answer.
  void ask('version-delete-current', { token });
  await killed.promise;
  // The restart has to finish the deletion: d is gone from the library, and a, b and c are there
  // once each.
  expect(await textsBelow((await restart()).room.root)).toEqual(['a', 'b', 'c']);
});

test('a copy that somebody made of the current version does not become the SOP when that version is deleted', async () => {
  const { ask, rows, room, visible, token } = await fourVersions();
  copyFileSync(visible('guide'), visible('put away'));
  // The index must know of the copy before the deletion, for it has the same id as the version
  // that is deleted.
  await room.library.index.refresh();
  done(await ask('version-delete-current', { token }));
  // A second reading of the folder, to show that the decision holds when the index is built from
  // the files again.
  await room.library.index.refresh();
  const listed = (await rows()).map(({ filename, version, copy }) => [filename, version, copy]);
  // guide is now at 1.2. The copy keeps 1.3 and is still marked as a copy, although the version it
  // was made from is gone.
  expect(listed.sort()).toEqual([
    ['guide.json', '1.2', undefined],
    ['put away.json', '1.3', true],
  ]);
});

test('a version whose child cannot be downloaded stays', async () => {
  const { ask, slot, room, token, a, b, c } = await fourVersions();
  // Cuts the file of c, the child of b, down to 40 bytes. The file of b is whole, so the refusal
  // below can come only from the child.
  truncateSync(slot(a, c), 40);
  expect(await ask('version-delete', { token, versionId: b })).toMatchObject({ hydrateFailed: true });
  expect(room.trashed).toEqual([]);
});

test('an earlier version moves into an SOP of its own, with its note; the current one is copied', async () => {
  const { ask, chains, visible, note, token, b } = await fourVersions();
  await note(token, b, '1.1', 'For line 4 only');
  // Differs from the existing title in case and outer spaces only, and is taken for the same
  // title.
  expect(await ask('lineage-split', { token, versionId: b, title: ' GUIDE ' })).toMatchObject({
    error: expect.stringContaining('already exists'),
  });
  const { extractedId: id } = done(await ask('lineage-split', { token, versionId: b, title: 'Old guide' }));
  // 'Guide?' is accepted as a title of its own, but its file name would be the same as the
  // existing one, so the file becomes guide_01.
  expect(await ask('lineage-split', { token, versionId: token, title: 'Guide?' })).toMatchObject({
    fromTip: true,
    extractedPath: visible('guide_01'),
  });
  // b has left the first chain, while d is both there and in an SOP of its own. Both new SOPs
  // start again at 1.0.
  expect(await chains()).toEqual([['1.0 a', '1.2 c', '1.3 d'], ['1.0 b'], ['1.0 d']]);
  // A version that becomes an SOP keeps its id, which also becomes the id of its lineage. Its note
  // comes along and still counts as written by the user.
  expect((await readSop(visible('old_guide'))).manifest).toMatchObject({
    id,
    lineage_id: id,
    title: 'Old guide',
    changelog: [{ change: 'For line 4 only', edited_by_user: true }],
  });
  // The copy of the current version starts a new changelog instead of taking over the old one.
  expect((await readSop(visible('guide_01'))).manifest.changelog).toMatchObject([
    { change: 'Initial document creation.' },
  ]);
});

test('an archive that cannot be listed is not an empty one', async () => {
  const { ask, add, room, chains, token, b } = await fourVersions();
  const otherId = await add('other', 'x');
  // Fails the listing of the versions folders. Read as an empty archive, this would make the
  // earlier versions look as if they didn't exist.
  room.set.onFileCall = failWith('EIO', ({ name, file }) => name === 'readdir' && file.includes('versions'));
  const replies = [
    await ask('version-delete', { token, versionId: b }),
    await ask('version-delete-current', { token }),
    await ask('lineage-split', { token, versionId: b, title: 'Old' }),
    await ask('lineage-merge', { keeperId: otherId, otherId: token }),
    await ask('lineage-unmerge', { token }),
  ];
  // All five requests give the same reason, so none of them goes on with a lineage that it
  // couldn't read.
  expect(replies).toMatchObject(Array(5).fill({ error: expect.stringContaining('history could not be read') }));
  room.set.onFileCall = undefined;
  // With the failure lifted, both SOPs turn out to be as they were.
  expect(await chains()).toEqual([ALL_FOUR, ['1.0 x']]);
});
