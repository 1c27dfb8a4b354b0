// Two computers on one library, between which a sync program carries changes over only after both have made theirs.

import { copyFileSync, cpSync, existsSync, mkdirSync, readdirSync, renameSync, truncateSync } from 'node:fs';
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
  textsShown,
  type VersionedLibrary,
  versionedLibrary,
} from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

/**
 * Gives two libraries in folders of their own, on one shared clock, so that the times both write
 * can be compared. Nothing passes between them except through `carry`, so whatever a test does
 * before `sync` happens without the other knowing of it.
 */
async function twoOffices() {
  const clock = runningClock();
  const [ann, bo] = [await versionedLibrary(tempFolder(), clock), await versionedLibrary(tempFolder(), clock)];
  const carry = slowSync(ann.room.root, bo.room.root, conflictMarks());
  // `goes` picks by name which files are carried, so that a test can hold one back. The files
  // change behind the library's back, so both indexes must be read anew before anybody asks or
  // settles anything.
  async function sync(goes?: (name: string) => boolean): Promise<void> {
    carry(goes);
    await Promise.all([ann, bo].map(({ room }) => room.library.index.refresh()));
  }
  /** Both computers put in order what they see, at once, and then hear of each other. */
  async function settle(): Promise<void> {
    // Neither computer waits for the other, so both may settle the same thing in their own way,
    // and the results meet only in the sync after it. That is why most tests settle twice: in the
    // second round each computer answers what the other did in the first.
    await Promise.all([ann, bo].map(({ room }) => room.versions.settleLateSync()));
    await sync();
  }
  return { ann, bo, sync, settle };
}

// Both overwrite 'first' in the current version before either makes a new one, so it is in no list
// below. Each commit archives the text of its writer under the same id, 'hers' and 'his', and the
// texts written afterwards belong to two different new versions. Four states must come out of it.
test('both edit an SOP and make a version of it: every state is there once, and can be opened', async () => {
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
    // The same four texts are expected from the histories and from the files. A state that lay in
    // the folder but in no history would fail the first check, and one stored twice would fail the
    // second.
    expect(await textsShown(office)).toEqual(['her next', 'hers', 'his', 'his next']);
    expect(await textsBelow(office.room.root)).toEqual(['her next', 'hers', 'his', 'his next']);
  }
});

// Bo's commit archives 'first' under `id`, while Ann's file still carries `id` and says 'hers'.
// Two states then share one id, one visible and one archived. Hers has to show as a copy beside
// the SOP without covering up 'first'.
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
    expect(await textsShown(office)).toEqual(['first', 'hers', 'his']);
  }
});

// The first half leaves Bo's `token` as the SOP and Ann's 'hers' as its copy. In the second half
// Ann commits `token`, which archives 'his', while Bo overwrites 'his' with 'his next' in that
// same version. His older text then survives only through her archive, and the five texts are all
// there.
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
    expect(await textsShown(office)).toEqual(texts);
  }
});

test.each(['sweep', 'start'])('a version that the sync client threw away is back after the next %s', async (when) => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await sync();
  const token = await ann.commit(id);
  await ann.edit(token, { steps: stepsSaying('hers') });
  await bo.edit(id, { steps: stepsSaying('his') });
  // Stands in for a sync client that lets one file win and keeps no conflict copy. Ann's 'hers'
  // was the current version, so it was not in the archive, and it had not been carried to Bo
  // either. After this line it lies in neither library folder.
  copyFileSync(bo.visible('guide'), ann.visible('guide'));
  await sync();
  // On a start the loss has to be noticed by a program that did not see the file being replaced.
  // In the other case the same program goes on running and finds it in the sweep.
  if (when === 'start') await ann.restart();
  for (const _again of [1, 2]) await settle();
  await ann.restart();
  expect(await textsBelow(bo.room.root)).toEqual(['first', 'hers', 'his']);
  expect((await bo.rows()).filter(({ copy }) => copy)).toHaveLength(1);
});

// A move and an edit of the same version leave two files with one id, one in each folder. Neither
// person has seen what the other did, so the edited file must not be drawn after the move, nor the
// moved one cleared away.
test.each(['Ann', 'Bo'])(
  'what %s moves while the other edits it is there twice, and nobody removes either',
  async (who) => {
    // Both ways bring the guide from Hall to Lab, so one expectation serves for both. Each pass
    // gets new offices, because the first leaves files in both folders.
    for (const how of ['doc-move', 'folder-rename'] as const) {
      const { ann, bo, sync, settle } = await twoOffices();
      done(await ann.ask('folder-create', { parentRel: '', name: 'Hall' }));
      const id = await ann.add('Hall/guide', 'first');
      await sync();
      const [mover, writer] = who === 'Ann' ? [ann, bo] : [bo, ann];
      // A document can only be moved into a folder that exists, whereas the rename makes Lab out
      // of Hall itself.
      if (how === 'doc-move') done(await mover.ask('folder-create', { parentRel: '', name: 'Lab' }));
      if (how === 'doc-move') done(await mover.ask(how, { slug: id, destRel: 'Lab' }));
      else done(await mover.ask(how, { rel: 'Hall', newName: 'Lab' }));
      await writer.edit(id, { steps: stepsSaying('edited') });
      await sync();
      for (const _again of [1, 2]) await settle();
      for (const office of [ann, bo]) {
        expect(await office.rows()).toMatchObject([
          { folder: 'Hall', copies: 1 },
          { folder: 'Lab', copy: true },
        ]);
        expect(await textsShown(office)).toEqual(['edited', 'first']);
      }
    }
  },
);

// To `findMove` this looks like a file that a sync client has brought back: it lies below the
// folder that was renamed, and has the id of the one in Factory. But it says something else, and
// somebody wants it there, so both folders must keep their own text.
test('a backup that somebody puts back beside a renamed folder stays', async () => {
  const { ask, add, edit, room } = await versionedLibrary();
  const [plant, factory] = ['Plant', 'Factory'].map((name) => path.join(room.root, name));
  done(await ask('folder-create', { parentRel: '', name: 'Plant' }));
  const id = await add('Plant/guide', 'last month');
  const backup = tempFolder();
  // The copy is taken before the edit, so it holds 'last month' under the same id that says
  // 'today' later on.
  cpSync(`${plant}`, backup, { recursive: true });
  await edit(id, { steps: stepsSaying('today') });
  done(await ask('folder-rename', { rel: 'Plant', newName: 'Factory' }));
  cpSync(backup, `${plant}`, { recursive: true });
  await room.library.index.refresh();
  await room.versions.settleLateSync();
  expect([await textsBelow(`${plant}`), await textsBelow(`${factory}`)]).toEqual([['last month'], ['today']]);
});

// With a move, 'second' comes back unchanged although Ann deleted it, so it may stay only as a
// copy and 'first' is current. With an edit, the file says something that she never saw when she
// deleted: 'edited' is then current, and 'second' is gone because the edit overwrote it.
test.each(['move', 'edit'])(
  'the current version is deleted on one computer and meets a %s on another',
  async (what) => {
    const { ann, bo, sync, settle } = await twoOffices();
    const [token = ''] = await ann.grow(await ann.add('guide', 'first'), 'second');
    await sync();
    done(await ann.ask('version-delete-current', { token }));
    done(await bo.ask('folder-create', { parentRel: '', name: 'Hall' }));
    if (what === 'move') done(await bo.ask('doc-move', { slug: token, destRel: 'Hall' }));
    else await bo.edit(token, { steps: stepsSaying('edited') });
    await sync();
    for (const _again of [1, 2]) await settle();
    for (const office of [ann, bo]) {
      // Copies are left out and every other row is opened, so two files that both passed for the
      // current version would give two texts here and fail.
      const views = (await office.rows()).filter(({ copy }) => !copy).map((row) => office.room.open(row.id));
      const current = (await Promise.all(views)).flatMap(({ steps }) => steps.map(({ instruction }) => instruction));
      expect([current, await textsShown(office)]).toEqual(
        what === 'move' ? [['first'], ['first', 'second']] : [['edited'], ['edited', 'first']],
      );
    }
  },
);

// Ann wrote 'password' into this version, so hers is the computer that might take it for lost and
// bring it back. Bo deleted a later state of the same version, and that has to count for her
// earlier one as well.
test('a version that was written on and deleted elsewhere does not come back from whoever wrote it before', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const [token = ''] = await ann.grow(await ann.add('guide', 'first'), 'password');
  await sync();
  await bo.edit(token, { steps: stepsSaying('no password') });
  done(await bo.ask('version-delete-current', { token }));
  await sync();
  for (const _again of [1, 2]) await settle();
  expect(await textsBelow(ann.room.root)).toEqual(['first']);
});

test('a version that is deleted before its file has come goes when it comes, unless somebody wants it back', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const [password = '', token = ''] = await ann.grow(await ann.add('guide', 'first'), 'password', 'now');
  // An archived version is named after its id, so this filter keeps back just the file with
  // 'password'. Bo gets the SOP, whose history names that version, and can delete it without
  // having its file.
  await sync((name) => !name.includes(password));
  done(await bo.ask('version-delete', { token, versionId: password }));
  await sync();
  for (const _again of [1, 2]) await settle();
  for (const office of [ann, bo]) {
    // The numbers stay as they were: 1.1 is gone, and 'now' is still 1.2.
    expect(await office.chains()).toEqual([['1.0 first', '1.2 now']]);
    expect(await textsBelow(office.room.root)).toEqual(['first', 'now']);
  }

  // The late file was put in Ann's Trash when her computer deleted it too, which is where somebody
  // would fetch it from.
  const [binned = ''] = readdirSync(ann.room.bin, { recursive: true, encoding: 'utf8' }).filter((one) =>
    one.includes(password),
  );
  const slot = path.join(ann.room.root, '.ostrel_library', 'versions');
  const [lineage = ''] = readdirSync(slot);
  // The SOP still lists this id among its deleted versions. But only one visible file is left, so
  // `deleteAgain` goes by what `deletedUnseen` gives and not by the whole list, and a version
  // fetched back on purpose must survive both rounds.
  copyFileSync(path.join(ann.room.bin, binned), path.join(slot, lineage, `${password}.ostrel`));
  for (const _again of [1, 2]) await settle();
  expect(await textsBelow(ann.room.root)).toEqual(['first', 'now', 'password']);
});

// In both cases Bo deletes a version whose file he does not have. If Ann had received 'his', she
// archived that very text and made 'now' from it, so the deletion covers it. If not, she archived
// 'second', and nobody who worked on 'now' ever saw 'his', so his computer has to bring it back.
test.each([
  ['stays deleted, where the next version was made from it', true],
  ['comes back, where nobody has seen it', false],
])('what somebody wrote in a version that is deleted before its file has come %s', async (_, isKnown) => {
  const { ann, bo, sync, settle } = await twoOffices();
  const [token = ''] = await ann.grow(await ann.add('guide', 'first'), 'second');
  await sync();
  await bo.edit(token, { steps: stepsSaying('his') });
  if (isKnown) await sync();
  const next = await ann.commit(token);
  await ann.edit(next, { steps: stepsSaying('now') });
  // The sync client keeps only her file, and is still to bring the version that she has archived.
  copyFileSync(ann.visible('guide'), bo.visible('guide'));
  await bo.room.library.index.refresh();
  done(await bo.ask('version-delete', { token: next, versionId: token }));
  await bo.restart();
  await bo.room.versions.settleLateSync();
  await sync();
  for (const _again of [1, 2]) await settle();
  expect(await textsBelow(bo.room.root)).toEqual(isKnown ? ['first', 'now'] : ['first', 'his', 'now']);
});

// Each deletion is stamped into the SOP's own file, so the sync client keeps two files of one
// version, and each names only what its own writer deleted. `deleteAgain` therefore has to go
// through the lists of both. One chain in the result means that the second file is gone as well.
test('two people delete a version each: both stay deleted', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const [second = '', third = '', token = ''] = await ann.grow(
    await ann.add('guide', 'first'),
    'second',
    'third',
    'now',
  );
  await sync();
  done(await ann.ask('version-delete', { token, versionId: second }));
  done(await bo.ask('version-delete', { token, versionId: third }));
  await sync();
  for (const _again of [1, 2]) await settle();
  for (const office of [ann, bo]) {
    expect(await office.chains()).toEqual([['1.0 first', '1.3 now']]);
    expect(await textsBelow(office.room.root)).toEqual(['first', 'now']);
  }
});

// Again two files of one version, but this time they differ only in a note. Both computers join
// them at the same time, so they must arrive at the same text in the same order, here 'hers /
// his'.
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

describe('two SOPs are merged on one computer', () => {
  // Both SOPs have two versions and are known to both computers before anybody merges, so each
  // test starts from a state that the two agree on.
  async function twoSops() {
    const offices = await twoOffices();
    const { ann, sync } = offices;
    const [a1 = ''] = await ann.grow(await ann.add('a', 'a0'), 'a1');
    const [b1 = ''] = await ann.grow(await ann.add('b', 'b0'), 'b1');
    await sync();
    const merge = async ({ ask }: VersionedLibrary, keeperId: string, otherId: string) =>
      done(await ask('lineage-merge', { keeperId, otherId }));
    return { ...offices, a1, b1, merge };
  }
  // The numbers do not depend on which SOP is the keeper: the versions of `b`, the newer one,
  // follow those of `a` as 2.0 and 2.1 either way.
  const ALL = ['1.0 a0', '1.1 a1', '2.0 b0', '2.1 b1'];

  // Neither merge knows of the other, so each computer has used up the SOP that the other one
  // kept. Both results remain as SOPs, and each needs all four versions for itself: once one is
  // deleted, the other must still show the whole chain.
  test('and the other way round on another: both results are whole, and either may go', async () => {
    const { ann, bo, sync, settle, a1, b1, merge } = await twoSops();
    await merge(ann, a1, b1);
    await merge(bo, b1, a1);
    await sync();
    for (const _again of [1, 2]) await settle();
    for (const office of [ann, bo]) expect(await office.chains()).toEqual([ALL, ALL]);
    done(await ann.ask('document-delete', `${(await ann.rows())[0]?.id}`));
    await sync();
    for (const office of [ann, bo]) expect(await office.chains()).toEqual([ALL]);
  });

  // `which` is the SOP that Ann merges into the other while Bo writes in it. His edit brings it
  // back with its own number, 1.1, beside the merged one with 2.1. 'b1' or 'a1', which he
  // overwrote, is still there in the merged history.
  test.each(['newer', 'older'])(
    'while a colleague edits the %s: that stays an SOP, to be merged again',
    async (which) => {
      const { ann, bo, sync, settle, a1, b1, merge } = await twoSops();
      const [keeper, consumed] = which === 'newer' ? [a1, b1] : [b1, a1];
      await merge(ann, keeper, consumed);
      await bo.edit(consumed, { steps: stepsSaying('his') });
      await sync();
      for (const _again of [1, 2]) await settle();
      for (const office of [ann, bo]) {
        expect(await office.rows()).toMatchObject([{ version: '1.1' }, { version: '2.1' }]);
        expect(await textsShown(office)).toEqual(['a0', 'a1', 'b0', 'b1', 'his']);
      }
      // Relies on the order checked just above: the SOP that came back is first with 1.1, the
      // merged one second with 2.1. Merging them again must give one SOP and lose none of the five
      // texts.
      const [back, merged] = await ann.rows();
      await merge(ann, `${merged?.id}`, `${back?.id}`);
      expect([(await ann.rows()).length, await textsShown(ann)]).toEqual([1, ['a0', 'a1', 'b0', 'b1', 'his']]);
    },
  );
});

// Two files with one merged history also turn up when two computers merge the opposite way round,
// and there each becomes an SOP. This is a plain copy, so the keeper must go on under `keeperId`
// and the other count as its copy.
test('a merged SOP that somebody copies keeps its id', async () => {
  const { ask, add, rows, room, visible } = await versionedLibrary();
  const [otherId, keeperId] = [await add('other', 'b'), await add('keeper', 'a')];
  done(await ask('lineage-merge', { keeperId, otherId }));
  copyFileSync(visible('keeper'), visible('keeper (copy)'));
  await room.library.index.refresh();
  await room.versions.settleLateSync();
  expect(await rows()).toMatchObject([{ copy: true }, { id: keeperId, copies: 1 }]);
});

// Ann's computer did the deletion, so it alone keeps the earlier versions. Bo's edit brings back
// only the SOP's own file, whose history then names two versions without files.
test('an SOP that a colleague edited while it was deleted gets its earlier versions back', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  const [v1 = '', v2 = ''] = await ann.grow(id, 'second', 'third');
  await sync();
  done(await ann.ask('document-delete', v2));
  await bo.edit(v2, { steps: stepsSaying('edited') });
  await sync();
  expect((await bo.history(v2)).versions.map(({ missing }) => missing)).toEqual([true, true, undefined]);

  // Bo deletes 'second' while its file is away, and 'third' now follows directly on 'first'. When
  // Ann's computer puts back what it kept, `v1` stands in no visible list any more and is dropped,
  // while `id` is still listed and returns. One round is enough, since `settle` ends with a sync.
  done(await bo.ask('version-delete', { token: v2, versionId: v1 }));
  expect((await bo.history(v2)).versions.map(({ parent_version_id }) => parent_version_id)).toEqual([null, id]);
  await sync();
  await settle();
  for (const office of [ann, bo]) expect(await office.chains()).toEqual([['1.0 first', '1.2 edited']]);
});

// An earlier state with a `version_note` stands in no history, so `whatIsWanted` counts it as
// listed without looking. What keeps it away is only that Bo's file names it as deleted. That same
// deletion changed his file, which is why the SOP comes back at all without an edit.
test('but not an earlier state that the colleague has deleted meanwhile', async () => {
  const { ann, bo, sync, settle } = await twoOffices();
  const id = await ann.add('guide', 'first');
  await writeSop(ann.slot(id, 'kept'), { id: 'kept', lineage_id: id, version_note: 'Kept.', steps: ['password'] });
  await sync();
  done(await ann.ask('document-delete', id));
  done(await bo.ask('version-delete', { token: id, versionId: 'kept' }));
  await sync();
  await settle();
  expect(await textsBelow(ann.room.root, bo.room.root)).toEqual(['first', 'first']);
});

test('an SOP that comes back out of the Trash gets its versions from another drive, but for a damaged one', async () => {
  const { add, grow, ask, history, visible, room } = await versionedLibrary();
  // `putBack` takes the files as the folder lists them. An id that begins with '0-' puts the
  // damaged one in front where names are sorted, so that giving up there would cost 'second' its
  // return.
  const id = await add('guide', 'first', { id: '0-first' });
  const [second = '', tip = ''] = await grow(id, 'second', 'third');
  // Linking fails as it does between two drives, so `keep` has to take its other way and copy the
  // packages.
  room.set.onFileCall = failWith('EXDEV', ({ name, to }) => name === 'link' && to.includes('deleted-histories'));
  done(await ask('document-delete', tip));
  // Cut to 40 bytes, the package can no longer be read. `putBack` passes over it and leaves it
  // lying, so 'first' stays without a file while 'second' comes back.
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
    // Holds the first link into the kept histories for good, as if the program had died there. The
    // SOP's own file is already in the Trash by then, but none of its versions has been kept yet.
    if (name !== 'link' || !to.includes('deleted-histories')) return;
    killed.resolve();
    return new Promise(() => {});
  };
  // Not awaited, because this request never ends. The test goes on as soon as `killed` says that
  // the link was reached.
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
  // Puts a file into the archive under the id of the current version, where none belongs. The
  // sweep has to move it away, so an SOP is unsettled for as long as this slot is filled.
  for (const id of ids) await writeSop(slot(id, id), { id, steps: ['another state'] });
  const unsettled = () => ids.filter((id) => existsSync(slot(id, id)));
  room.set.onFileCall = async ({ name }) => {
    if (name !== 'open') return;
    // Taken off before the request, which opens files itself and would otherwise set off another
    // edit from in here.
    room.set.onFileCall = undefined;
    await ask('document-edit-begin', { slug: ids[1] ?? '' });
  };
  await room.versions.settleLateSync();
  // The SOP being edited is left alone and the other one is settled in the same sweep. After the
  // edit has ended, the next sweep makes up for it.
  expect(unsettled()).toHaveLength(1);

  await ask('document-edit-end', { slug: ids[1] ?? '' });
  await room.versions.settleLateSync();
  expect(unsettled()).toEqual([]);
});

// Writing fails only in the archive folder of the first SOP. The second must still be settled, and
// so must `c`, which depends on a different step of the sweep: its file has a conflict name and
// should get an ordinary one.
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
