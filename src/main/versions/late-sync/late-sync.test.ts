// Two computers on one library, between which a sync program carries changes over only after both have made theirs.

import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { stepsSaying } from '../../../../test/support/documents-room.ts';
import { conflictMarks, slowSync } from '../../../../test/support/slow-sync.ts';
import { writeSop } from '../../../../test/support/sop-package.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import {
  done,
  runningClock,
  textsBelow,
  type VersionedLibrary,
  versionedLibrary,
} from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

async function twoOffices() {
  const clock = runningClock();
  const [ann, bo] = [await versionedLibrary(tempFolder(), clock), await versionedLibrary(tempFolder(), clock)];
  const carry = slowSync(ann.room.root, bo.room.root, conflictMarks());
  async function sync(): Promise<void> {
    carry();
    await Promise.all([ann, bo].map(({ room }) => room.library.index.refresh()));
  }
  /** Both computers put in order what they see, at once, and then hear of each other. */
  async function settle(): Promise<void> {
    await Promise.all([ann, bo].map(({ room }) => room.versions.settleLateSync()));
    await sync();
  }
  return { ann, bo, sync, settle };
}

/** What each version that the history shows says, once it has been opened. */
async function textsInHistory({ ask, history }: VersionedLibrary, token: string): Promise<unknown[]> {
  const { versions } = await history(token);
  const views = await Promise.all(versions.map(({ id }) => ask('document-load-version', { token, versionId: id })));
  return views.flatMap((view) => done(view).steps.map((step) => step.instruction)).sort();
}

test('both edit an SOP and make a version of it: every state is in its history, once', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await sync();
  await ann.edit(id, { steps: stepsSaying('hers') });
  await bo.edit(id, { steps: stepsSaying('his') });
  const token = await ann.commit(id);
  const his = await bo.commit(id);
  await ann.edit(token, { steps: stepsSaying('her next') });
  await bo.edit(his, { steps: stepsSaying('his next') });
  await sync();
  for (const _again of [1, 2]) await settle();

  for (const office of [ann, bo]) {
    expect(await textsInHistory(office, token)).toEqual(['her next', 'hers', 'his', 'his next']);
    expect(await textsBelow(office.room.root)).toEqual(['her next', 'hers', 'his', 'his next']);
  }
  const copies = (await ann.history(token)).versions.filter(({ copy }) => copy).map(({ id: copyId }) => copyId);
  expect((await ann.rows()).filter(({ copy }) => copy).map((row) => row.id)).toEqual(copies);
});

test('an edit that meets a new version becomes a copy, and hides nothing', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await sync();
  await ann.edit(id, { steps: stepsSaying('hers') });
  const token = await bo.commit(id);
  await bo.edit(token, { steps: stepsSaying('his') });
  await sync();
  for (const _again of [1, 2]) await settle();
  for (const office of [ann, bo]) {
    expect(await office.rows()).toMatchObject([{ id: token, copies: 1 }, { copy: true }]);
    expect(await textsInHistory(office, token)).toEqual(['first', 'hers', 'his']);
  }
});

test('two write on in an SOP that lies in a conflict copy: the sync client keeps both texts', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await sync();
  const token = await bo.commit(id);
  await bo.edit(token, { steps: stepsSaying('his') });
  await ann.edit(id, { steps: stepsSaying('hers') });
  await sync();
  for (const _again of [1, 2]) await settle();

  const next = await ann.commit(token);
  await ann.edit(next, { steps: stepsSaying('her next') });
  await bo.edit(token, { steps: stepsSaying('his next') });
  await sync();
  for (const _again of [1, 2]) await settle();
  for (const office of [ann, bo]) {
    const texts = ['first', 'her next', 'hers', 'his', 'his next'];
    expect(await textsBelow(office.room.root)).toEqual(texts);
    expect(await textsInHistory(office, next)).toEqual(texts);
  }
});

test.each(['sweep', 'start'])('a version that the sync client threw away is back after the next %s', async (when) => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await sync();
  const token = await ann.commit(id);
  await ann.edit(token, { steps: stepsSaying('hers') });
  await bo.edit(id, { steps: stepsSaying('his') });
  copyFileSync(bo.visible('guide'), ann.visible('guide'));
  await sync();
  if (when === 'start') await ann.restart();
  for (const _again of [1, 2]) await settle();
  await ann.restart();
  expect(await textsBelow(bo.room.root)).toEqual(['first', 'hers', 'his']);
  expect((await bo.rows()).filter(({ copy }) => copy)).toHaveLength(1);
});

describe.each(['Ann', 'Bo'])('what %s has moved stays moved', (who) => {
  async function scene() {
    const { ann, bo, sync, settle } = await twoOffices();
    done(await ann.ask('folder-create', { parentRel: '', name: 'Hall' }));
    const id = await ann.add('Hall/guide', 'first');
    await sync();
    const [mover, writer] = who === 'Ann' ? [ann, bo] : [bo, ann];
    async function lands(): Promise<void> {
      await sync();
      for (const _again of [1, 2]) await settle();
      await mover.ask('folder-delete', { rel: 'Hall' });
      expect(readdirSync(mover.room.root).filter((name) => !name.startsWith('.'))).toEqual(['Lab']);
    }
    return { ann, bo, id, mover, writer, lands };
  }
  const move = async ({ ask }: VersionedLibrary, slug: string) => {
    done(await ask('folder-create', { parentRel: '', name: 'Lab' }));
    done(await ask('doc-move', { slug, destRel: 'Lab' }));
  };
  const rename = async ({ ask }: VersionedLibrary) => done(await ask('folder-rename', { rel: 'Hall', newName: 'Lab' }));

  test.each([
    ['a move', move],
    ['a new name of the folder', rename],
  ])('when %s meets an edit, a new version, or both', async (_what, moveIt) => {
    for (const [edited, next] of [['edited'], ['first', 'second'], ['edited', 'second']]) {
      const { ann, bo, id, mover, writer, lands } = await scene();
      await moveIt(mover, id);
      if (edited !== 'first') await writer.edit(id, { steps: stepsSaying(`${edited}`) });
      if (next) await writer.grow(id, next);
      await lands();
      const chain = [`1.0 ${edited}`, ...(next ? [`1.1 ${next}`] : [])];
      for (const office of [ann, bo]) expect(await office.chains()).toEqual([chain]);
    }
  });

  test('when a new version that was moved meets an edit: that is a copy beside it, once', async () => {
    const { ann, bo, id, mover, writer, lands } = await scene();
    const [token = ''] = await mover.grow(id, 'second');
    await move(mover, token);
    await writer.edit(id, { steps: stepsSaying('edited') });
    await lands();
    await lands();
    for (const office of [ann, bo]) expect(await textsInHistory(office, token)).toEqual(['edited', 'first', 'second']);
    expect(await textsBelow(ann.room.root)).toEqual(['edited', 'first', 'second']);
  });

  test('when both have written: each text is in its history, once', async () => {
    const { ann, bo, id, mover, writer, lands } = await scene();
    await move(mover, id);
    await mover.edit(id, { steps: stepsSaying('mine') });
    await writer.edit(id, { steps: stepsSaying('theirs') });
    await lands();
    for (const office of [ann, bo]) expect((await office.rows()).filter(({ copy }) => copy)).toHaveLength(1);
    expect(await textsBelow(ann.room.root)).toEqual(['mine', 'theirs']);
  });
});

test('two people note something on one version: the SOP is there once, with both notes', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  const [token = ''] = await ann.grow(id, 'second');
  await sync();
  await ann.note(token, token, '1.1', 'hers');
  await bo.note(token, token, '1.1', 'his');
  await sync();
  for (const _again of [1, 2]) await settle();
  for (const office of [ann, bo]) {
    expect(await office.chains()).toEqual([['1.0 first', '1.1 second']]);
    expect((await office.history(token)).versions.at(-1)).toMatchObject({ change: 'hers / his' });
  }
});

/** The rules look at the ids, so each story is tried with both orders of them. */
async function twoSops(ids: string) {
  const offices = await twoOffices();
  const { ann, sync } = offices;
  const [a0, b0] = [await ann.add('a', 'a0', { id: `${ids[0]}-a` }), await ann.add('b', 'b0', { id: `${ids[1]}-b` })];
  const [a1 = ''] = await ann.grow(a0, 'a1');
  const [b1 = ''] = await ann.grow(b0, 'b1');
  await sync();
  const merge = async ({ ask }: VersionedLibrary, keeperId: string, otherId: string) =>
    done(await ask('lineage-merge', { keeperId, otherId }));
  return { ...offices, a1, b1, merge };
}

describe.each(['12', '21'])('whichever lineage has the smaller id (%s)', (ids) => {
  test('crosswise merges come to one SOP, which can be parted again', async () => {
    const { ann, bo, sync, settle, a1, b1, merge } = await twoSops(ids);
    await merge(ann, a1, b1);
    await merge(bo, b1, a1);
    await sync();
    for (const _again of [1, 2]) await settle();

    for (const office of [ann, bo]) {
      expect(await office.chains()).toEqual([['1.0 a0', '1.1 b0', '1.2 a1', '2.0 b1']]);
      expect(await textsBelow(office.room.root)).toEqual(['a0', 'a1', 'b0', 'b1']);
    }
    done(await ann.ask('lineage-unmerge', { token: b1 }));
    expect(await ann.chains()).toEqual([
      ['1.0 a0', '1.1 a1'],
      ['1.0 b0', '1.1 b1'],
    ]);
  });

  test.each<[string, (scene: Awaited<ReturnType<typeof twoSops>>) => Promise<unknown>]>([
    [
      'both go on writing',
      async ({ ann, bo, a1, b1, merge }) => {
        await merge(ann, a1, b1);
        await merge(bo, b1, a1);
        await ann.edit(b1, { steps: stepsSaying('hers') });
        await bo.edit(b1, { steps: stepsSaying('his') });
      },
    ],
    [
      'one had made a newer version before, the other makes one after',
      async ({ ann, bo, a1, b1, merge }) => {
        const [his = ''] = await bo.grow(a1, 'his');
        await merge(ann, a1, b1);
        await merge(bo, b1, his);
        await ann.grow(b1, 'hers');
      },
    ],
  ])('crosswise merges lose no text when %s', async (_when, meanwhile) => {
    const scene = await twoSops(ids);
    const { ann, bo, sync, settle } = scene;
    await meanwhile(scene);
    await sync();
    for (const _again of [1, 2, 3]) await settle();

    const rows = await ann.rows();
    expect(rows.filter(({ copy }) => !copy)).toHaveLength(1);
    expect(new Set(rows.map(({ lineage_id }) => lineage_id)).size).toBe(1);
    const texts = await textsInHistory(ann, `${rows.find(({ copy }) => !copy)?.id}`);
    expect([...new Set(texts)]).toEqual(expect.arrayContaining(['a0', 'a1', 'b0', 'hers', 'his']));
    expect(texts).toEqual(await textsBelow(ann.room.root));
    expect(await textsBelow(bo.room.root)).toEqual(texts);
  });

  test.each(['the newer', 'the older'])(
    'an edit of %s SOP that meets its merge becomes a copy of the merged one',
    async (which) => {
      const { ann, bo, sync, settle, a1, b1, merge } = await twoSops(ids);
      const [keeper, consumed] = which === 'the newer' ? [a1, b1] : [b1, a1];
      await merge(ann, keeper, consumed);
      await bo.edit(consumed, { steps: stepsSaying('his') });
      await sync();
      for (const _again of [1, 2]) await settle();
      // An SOP that came back whole may be meant to stay, until somebody merges it once more.
      if (which === 'the older') await merge(ann, b1, a1);
      expect(await ann.rows()).toMatchObject([{ copy: true }, { id: b1, copies: 1 }]);
      expect(await textsInHistory(ann, b1)).toEqual(['a0', 'a1', 'b0', 'b1', 'his']);
    },
  );
});

test.each([
  ['kept', 1],
  ['merged away', 0],
])('a merge holds although a colleague moves the SOP that is %s', async (_which, moved) => {
  for (const ids of ['12', '21']) {
    const { ann, bo, sync, settle, a1, b1, merge } = await twoSops(ids);
    const tokens = [a1, b1];
    await merge(ann, b1, a1);
    done(await bo.ask('folder-create', { parentRel: '', name: 'Lab' }));
    done(await bo.ask('doc-move', { slug: tokens[moved] ?? '', destRel: 'Lab' }));
    await sync();
    for (const _again of [1, 2]) await settle();
    for (const office of [ann, bo]) expect(await office.chains()).toEqual([['1.0 a0', '1.1 b0', '1.2 a1', '2.0 b1']]);
  }
});

test('an SOP that a colleague edited while it was deleted gets its earlier versions back', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  const [v1 = '', v2 = ''] = await ann.grow(id, 'second', 'third');
  await sync();
  done(await ann.ask('document-delete', v2));
  await bo.edit(v2, { steps: stepsSaying('edited') });
  await sync();
  expect((await bo.history(v2)).versions.map(({ missing }) => missing)).toEqual([true, true, undefined]);

  done(await bo.ask('version-delete', { token: v2, versionId: v1 }));
  expect((await bo.history(v2)).versions.map(({ parent_version_id }) => parent_version_id)).toEqual([null, id]);
  await sync();
  await settle();
  for (const office of [ann, bo]) expect(await office.chains()).toEqual([['1.0 first', '1.2 edited']]);
});

test('an SOP that comes back out of the Trash gets its versions from another drive, but for a damaged one', async () => {
  const { add, grow, ask, history, visible, room } = await versionedLibrary();
  const id = await add('guide', 'first', { id: '0-first' });
  const [second = '', tip = ''] = await grow(id, 'second', 'third');
  room.set.onFileCall = failWith('EXDEV', ({ name, to }) => name === 'link' && to.includes('deleted-histories'));
  done(await ask('document-delete', tip));
  truncateSync(path.join(room.given.userDataDir, 'deleted-histories', id, `${id}.ostrel`), 40);
  renameSync(path.join(room.bin, '0-guide.ostrel'), visible('guide'));
  await room.library.index.refresh();
  await room.versions.settleLateSync();
  expect((await history(tip)).versions.map((row) => [row.id, row.missing])).toEqual([
    [id, true],
    [second, undefined],
    [tip, undefined],
  ]);
});

test('killed in the middle of its deletion, an SOP that comes back elsewhere gets its versions too', async () => {
  let library = await versionedLibrary();
  const id = await library.add('guide', 'first');
  const [tip = ''] = await library.grow(id, 'second');
  const killed = Promise.withResolvers<void>();
  library.room.set.onFileCall = ({ name, to }) => {
    if (name !== 'link' || !to.includes('deleted-histories')) return;
    killed.resolve();
    return new Promise(() => {});
  };
  void library.ask('document-delete', tip);
  await killed.promise;
  const { room } = library;
  mkdirSync(path.join(room.root, 'Lab'));
  renameSync(path.join(room.bin, '0-guide.ostrel'), path.join(room.root, 'Lab', 'guide.ostrel'));

  library = await library.restart();
  await library.room.versions.settleLateSync();
  expect(await library.chains()).toEqual([['1.0 first', '1.1 second']]);
});

test('an edit that begins during a sweep keeps the file that it began with', async () => {
  const { add, ask, slot, room } = await versionedLibrary();
  const ids = [await add('a', 'a'), await add('b', 'b')];
  for (const id of ids) await writeSop(slot(id, id), { id, steps: ['another state'] });
  const unsettled = () => ids.filter((id) => existsSync(slot(id, id)));
  room.set.onFileCall = async ({ name }) => {
    if (name !== 'open') return;
    room.set.onFileCall = undefined;
    await ask('document-edit-begin', { slug: ids[1] ?? '' });
  };
  await room.versions.settleLateSync();
  expect(unsettled()).toHaveLength(1);

  await ask('document-edit-end', { slug: ids[1] ?? '' });
  await room.versions.settleLateSync();
  expect(unsettled()).toEqual([]);
});

test('an SOP that cannot be put in order keeps no other from it', async () => {
  const { add, slot, visible, room } = await versionedLibrary();
  const ids = [await add('a', 'a'), await add('b', 'b')];
  for (const id of ids) await writeSop(slot(id, id), { id, steps: ['another state'] });
  await add(`c${conflictMarks()()}`, 'c');
  room.set.onFileCall = failWith('EIO', ({ writes, file }) => writes && file.includes(`versions/${ids[0]}`));
  await room.versions.settleLateSync();
  expect(ids.filter((id) => existsSync(slot(id, id)))).toEqual([ids[0]]);
  expect(readdirSync(path.dirname(visible('c'))).filter((name) => name.includes('sync-conflict'))).toEqual([]);
});
