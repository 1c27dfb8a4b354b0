/*
 * These tests delete and create documents through requests to a room, then look at the disk, at
 * what was trashed and at the reply. The first group covers how an SOP and its archived versions
 * leave the library together, or stay when another file may still need them, when a trash call
 * fails or when files have moved. The second covers blank SOPs and when discarding one removes it
 * or keeps it. Scenes share one pattern: set up files, often behind the index's back, optionally
 * make certain file calls fail, ask, then compare.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { sopsIn, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { LATER, sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { SOP_TIME, writeSop } from '../../../../test/support/sop-package.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { done, textsBelow, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import { BUSY_MESSAGE } from '../../kit/busy-retry.ts';
import { DISK_FULL } from '../../kit/disk-sentences.ts';
import { libraryCopyToken } from '../../library/find-package.ts';

describe('deleting', () => {
  // The SOP and the archived v1 share the lineage "line". The SOP names "copy" as its parent, but
  // that file exists only once a test calls addCopy.
  async function withHistory(name?: string) {
    const madeFromCopy = { parent_version_id: 'copy', parent_manifest_rev: 0, parent_opened_updated_at: SOP_TIME };
    const scene = await sopInRoom({ lineage_id: 'line', created_at: LATER, ...madeFromCopy }, name);
    const { room } = scene;
    const archive = path.join(room.root, '.ostrel_library', 'versions', 'line');
    await writeSop(path.join(archive, 'v1.ostrel'), { id: 'v1', lineage_id: 'line' });
    /** The version from which the SOP was made, as it was then. */
    async function addCopy() {
      await writeSop(path.join(room.root, 'copy.ostrel'), { id: 'copy', lineage_id: 'line', manifest_rev: 0 });
      // The file was written straight to disk, so the index has to be refreshed before the copy
      // counts as listed.
      await room.library.index.refresh();
    }
    const binned = () => room.trashed.map((file) => path.basename(file));
    return { ...scene, archive, addCopy, binned, remove: (token = scene.id) => room.ask('document-delete', token) };
  }

  test('the last file takes its history along', async () => {
    const { remove, binned, inWorkingArea, room, view } = await withHistory('printer_jams..._what_now.ostrel');
    expect(await remove()).toEqual({ ok: true });
    // The order is part of the check: the SOP goes first, then its whole lineage folder as one
    // entry.
    expect(binned()).toEqual(['printer_jams..._what_now.ostrel', 'line']);
    expect(inWorkingArea('_open')).toEqual([]);
    // A view that was opened before the deletion must not bring the SOP back by saving.
    expect(await room.save(view)).toMatchObject({ ok: false, error: 'Document not found.' });
    expect(await remove()).toEqual({ ok: true });
  });

  test.each(['the SOP', 'its copy'])('%s goes alone while the other is listed', async (which) => {
    const { remove, addCopy, binned, id } = await withHistory();
    await addCopy();
    // Both files belong to the lineage "line", so whichever stays still needs the archive.
    // Deleting "copy" must bin copy.ostrel alone, without "line".
    await remove(which === 'its copy' ? 'copy' : id);
    expect(binned()).toEqual([which === 'its copy' ? 'copy.ostrel' : 'guide.ostrel']);
  });

  test('an SOP and its copy at once leave no history behind', async () => {
    const { remove, addCopy, archive } = await withHistory();
    await addCopy();
    // Run together, each deletion could see the other's file as still listed and leave the history
    // to it. The archive must be gone all the same.
    expect(await Promise.all([remove(), remove('copy')])).toEqual([{ ok: true }, { ok: true }]);
    expect(existsSync(archive)).toBe(false);
  });

  test.each(['read', 'left alone'])('a copy stays deleted after a new version of the SOP (%s first)', async (how) => {
    const { room, ask, add, grow, visible, restart } = await versionedLibrary();
    const id = await add('guide', 'one');
    const view = await room.open(id);
    // Another state with the same id and a later time replaces the file under the open view, so
    // the save below ends up in a copy with an id of its own.
    await writeSop(visible('guide'), { id, steps: ['theirs'], updated_at: LATER });
    await ask('document-edit-begin', { slug: id });
    const copy = done(await room.save(view, { steps: stepsSaying('mine') })).id ?? '';
    await room.open(copy);
    for (const slug of [id, copy]) await ask('document-edit-end', { slug });
    if (how === 'read') await room.open(id);
    done(await ask('document-delete', copy));
    await grow(id, 'merged by hand');
    // After a restart neither "mine" nor the copy may come back: one file is left, with the text
    // of the new version.
    expect(await textsIn((await restart()).room.root)).toEqual({ 'guide.ostrel': ['merged by hand'] });
  });

  test('versions that are in use follow their deleted SOP as soon as they can', async () => {
    const { room, ask, add, grow } = await versionedLibrary();
    const [id = ''] = await grow(await add('guide', 'one'), 'two');
    // Only trash calls on paths that contain "versions" fail. The SOP itself reaches the bin,
    // while its archived version "one" has to stay behind.
    room.set.onFileCall = failWith('EACCES', ({ name, file }) => name === 'trash' && file.includes('versions'));
    done(await ask('document-delete', id));
    await room.versions.settleLateSync();
    room.set.onFileCall = undefined;
    expect(await textsBelow(room.root)).toEqual(['one']);
    // With the failure lifted, a second settling finishes the deletion that the first one could
    // not.
    await room.versions.settleLateSync();
    expect(await textsBelow(room.root)).toEqual([]);
  });

  test('an SOP that is taken back out of the bin stays, with the versions that could not be deleted', async () => {
    const { room, ask, add, grow, visible, restart } = await versionedLibrary();
    const [id = ''] = await grow(await add('guide', 'one'), 'two');
    room.set.onFileCall = failWith('EACCES', ({ name, file }) => name === 'trash' && file.includes('versions'));
    done(await ask('document-delete', id));
    expect(await textsIn(room.root)).toEqual({});
    // The history never reached the bin, so its first entry is the SOP. Putting that back must
    // cancel what was left to delete: after the restart both versions are still in the chain.
    renameSync(path.join(room.bin, `${readdirSync(room.bin)[0]}`), visible('guide'));
    expect(await (await restart()).chain(id)).toEqual(['1.0 one', '1.1 two']);
  });

  test('the history stays while a file that is still syncing might belong to it', async () => {
    const { remove, room, binned } = await withHistory();
    // This file cannot be read as a package yet, so its lineage is unknown and the archive may
    // still be needed.
    putFiles(room.root, { 'arriving.ostrel': 'the first half' });
    await remove();
    expect(binned()).toEqual(['guide.ostrel']);
  });

  test('finds a file that was just moved, and spares the SOP that took its place', async () => {
    const { remove, room, file } = await withHistory();
    mkdirSync(path.join(room.root, 'Team'));
    // The index is not refreshed after the move, and another SOP now lies at the old path.
    // Deleting whatever is found there would hit the wrong file.
    renameSync(file, path.join(room.root, 'Team', 'guide.ostrel'));
    await writeSop(file, { steps: ['another'] });
    await remove();
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['another'] });
  });

  test('never says "deleted" of a file that is still there', async () => {
    const { remove, room, file, theirsArrives } = await withHistory();
    // With only its first 50 bytes in place, the file counts as not downloaded. Once a file with
    // another id has arrived there, the old id is no longer found.
    putFiles(room.root, { 'guide.ostrel': readFileSync(file).subarray(0, 50) });
    expect(await remove()).toMatchObject({ ok: false, reason: 'not-downloaded' });
    await theirsArrives({ id: 'next-version' });
    expect(await remove()).toMatchObject({ ok: false, error: 'Document not found.' });
    expect(room.trashed).toEqual([]);
  });

  test('nor of a row that is named by its place, when the file has moved on', async () => {
    const { remove, room } = await withHistory('Old/guide.ostrel');
    renameSync(path.join(room.root, 'Old'), path.join(room.root, 'New'));
    // This token names a folder and a file name instead of an id, so it does not follow the file
    // from Old to New.
    expect(await remove(libraryCopyToken('Old', 'guide'))).toMatchObject({ ok: false, error: 'Document not found.' });
  });

  test.each([
    ['EBUSY', BUSY_MESSAGE],
    ['EXDEV', 'The SOP could not be moved to the Recycle Bin. Nothing was deleted.'],
  ])('a Recycle Bin that answers %s leaves everything as it was', async (code, sentence) => {
    const { remove, room, binned, inWorkingArea } = await withHistory();
    room.set.onFileCall = failWith(code, ({ name }) => name === 'trash');
    expect(await remove()).toMatchObject({ ok: false, error: expect.stringContaining(sentence) });
    // Nothing was binned, and the open working folder is still there, so the edit can go on.
    expect([binned(), inWorkingArea('_open').length]).toEqual([[], 1]);
  });
});

describe('blank SOPs', () => {
  async function blank() {
    const scene = await sopInRoom();
    const made = await scene.room.ask('document-create-blank', { author: 'Ann', department: 7 });
    if (!made.ok) throw new Error(made.error);
    // The room can be passed in, so that a blank can also be discarded after a restart.
    const discard = (room = scene.room) => room.ask('document-discard-blank', made.id);
    return { ...scene, made, discard, view: await scene.room.open(made.id) };
  }

  test('are first drafts in the active folder, and many at once get a file each', async () => {
    const { room, made } = await blank();
    expect(made).toMatchObject({ slug: 'untitled_sop', title: 'Untitled SOP', folder: '' });
    // The number 7 given as department ends up as an empty text, while the author is kept. A blank
    // starts its own lineage, so both ids are the same.
    expect((await sopsIn(room.root)).at(-1)?.manifest).toMatchObject({
      id: made.id,
      lineage_id: made.id,
      version_pending: true,
      steps: [],
      author: 'Ann',
      department: '',
      authoring_language: 'de',
    });

    mkdirSync(path.join(room.root, 'Team'));
    await room.ask('folder-set-active', { rel: 'Team' });
    // Four requests at once must not settle on the same free name, or fewer than four files would
    // be left.
    const replies = await Promise.all([1, 2, 3, 4].map(() => room.ask('document-create-blank', {})));
    expect(replies).toMatchObject(replies.map(() => ({ ok: true, folder: 'Team' })));
    expect((await sopsIn(path.join(room.root, 'Team'))).length).toBe(4);
    expect(readdirSync(room.workingDir).sort()).toEqual(['_export', '_open']);

    rmSync(path.join(room.root, 'Team'), { recursive: true });
    // The active folder is gone, so the blank goes to the top folder. The first blank already
    // holds untitled_sop there, hence the suffix _01.
    expect(await room.ask('document-create-blank', {})).toMatchObject({ folder: '', slug: 'untitled_sop_01' });
    room.set.onFileCall = failWith('ENOSPC', startsPackage);
    expect(await room.ask('document-create-blank', {})).toMatchObject({ ok: false, error: DISK_FULL });
  });

  test('left empty are removed for good', async () => {
    const { room, view, discard } = await blank();
    // An overview of nothing but spaces still counts as empty.
    await room.save(view, { overview: '  ' });
    expect(await discard()).toEqual({ ok: true, discarded: true });
    expect([Object.keys(await textsIn(room.root)), room.trashed]).toEqual([['guide.ostrel'], []]);
  });

  test.each<[string, (scene: Awaited<ReturnType<typeof blank>>) => Promise<unknown>]>([
    ['it has a title', ({ room, view, discard }) => room.save(view, { title: 'Checklist' }).then(() => discard())],
    ['it has a keyword', ({ room, view, discard }) => room.save(view, { tags: ['Vat'] }).then(() => discard())],
    [
      'it once had content',
      async ({ room, view, made, discard }) => {
        await room.save(view, { steps: stepsSaying('typed') });
        // The steps are empty again, but content that was once saved is enough to keep the SOP.
        await room.save(await room.open(made.id), { steps: [] });
        return discard();
      },
    ],
    ['it is from an earlier run', async ({ restart, discard }) => discard(await restart())],
    [
      'a save is under way',
      ({ room, view, discard }) =>
        new Promise((resolve) => {
          // The discard is sent the moment the save starts to write its package, so it arrives in
          // the middle of it. The save is deliberately not awaited.
          room.set.onFileCall = (call) => startsPackage(call) && resolve(discard());
          void room.save(view, { steps: stepsSaying('typed') });
        }),
    ],
  ])('one is kept when %s', async (_when, story) => {
    const scene = await blank();
    expect(await story(scene)).toEqual({ ok: false, kept: true });
    // The name is given as an array because a plain string would be split at its dot into a nested
    // path.
    expect(await textsIn(scene.room.root)).toHaveProperty(['untitled_sop.ostrel']);
  });
});
