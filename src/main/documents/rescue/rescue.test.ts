/*
 * Puts a working folder through failed saves, foreign files, moves and deletions, then restarts
 * the room or opens the SOP and checks which work returns as a kept copy. scene supplies an SOP
 * whose step says "first" and a save that turns it into "mine", so the text tells whose work a
 * file holds. The change line tells the two kinds of rescue apart: edits that never reached the
 * package, and a save that another file replaced. Obstacles are set on the room before the step
 * they should hinder and lifted before the rescue is tried again.
 */
import { copyFileSync, readdirSync, readFileSync, renameSync, unlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { sopsIn, startRoom, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture, writeZip } from '../../../../test/support/sop-package.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { type FileCall, failWith } from '../../../../test/support/watched-files.ts';
import { libraryCopyToken } from '../../library/find-package.ts';
import { KEPT_DIVERGED_CHANGE, KEPT_UNSAVED_CHANGE } from '../saving/fork.ts';
import { baselinePath } from '../working/baseline.ts';
import { openDir } from '../working/working-area.ts';
import { savesToDiscard } from './kept-folders.ts';

async function scene(name?: string) {
  const made = await sopInRoom({ steps: [{ instruction: 'first', picture: pngPicture() }] }, name);
  const { room, view, file, id } = made;
  // Taken before any save, so that oldFileReturns can put back a file that knows nothing of ours.
  const original = readFileSync(file);
  const save = () => room.save(view, { steps: [{ ...view.steps[0], instruction: 'mine' }] });
  return {
    ...made,
    wd: openDir(room.workingDir, id),
    save,
    // Only the package write fails, so the edit stays in the working folder as its sole copy. The
    // failure is lifted again, or it would hinder the steps that follow.
    async failToSave() {
      room.set.onFileCall = failWith('ENOSPC', startsPackage);
      await save();
      room.set.onFileCall = undefined;
    },
    /** A colleague's save replaces ours, and bears the very same time. */
    async twinArrives() {
      // The time is read from the file as it is now, after our save, so comparing times cannot
      // show that the file was replaced.
      await made.theirsArrives({ updated_at: (await room.packages.readManifest(file))?.updated_at?.toString() });
    },
    oldFileReturns: () => writeFileSync(file, original),
    /** The change line and picture count of each kept copy that says "mine". */
    async copies() {
      const mine = (await sopsIn(room.root)).filter(({ manifest }) => manifest.kept_copy);
      // The expected list is as long as the found one: a kept copy with other text fails here,
      // while having no copies at all passes and is left to the caller to judge.
      expect(mine.map(({ manifest }) => manifest.steps[0]?.instruction)).toEqual(mine.map(() => 'mine'));
      return mine.map(({ manifest, pictures }) => [manifest.changelog?.at(-1)?.change, pictures.size]);
    },
  };
}

type Scene = Awaited<ReturnType<typeof scene>>;

const YEAR_MS = 365 * 24 * 60 * 60 * 1000;
const UNSAVED = [[KEPT_UNSAVED_CHANGE, 1]];
const OVERWRITTEN = [[KEPT_DIVERGED_CHANGE, 1]];

test('the folder of a token has the name that earlier releases gave it', () => {
  // The name is written out rather than computed. If openDir gave another one, working folders
  // already on disk would no longer be found by their token.
  expect(path.basename(openDir('', 'abc'))).toBe('064e4dd295d6d0a0b49b9358bb6ba461f289b110');
});

describe('the next start', () => {
  // Bo saves on top of whatever the package holds. After our successful save his version contains
  // it and nothing is lost; after a failed one our edit is still missing from it.
  async function colleagueGoesOn({ home, id }: Scene) {
    const bo = await startRoom({ home, user: 'Bo' });
    await bo.save(await bo.open(id), { steps: stepsSaying('theirs') });
  }
  // Number order and text order disagree here: 2000 is newer than the 300 used below, yet "300"
  // sorts after "2000". Picking the newest by text would choose the folder with the empty manifest
  // and lose the edit.
  const toBackup = ({ wd }: Scene) => renameSync(wd, `${wd}.backup-1-2000-0000000b`);

  // A row holds its name, the copies expected after the restart, and then the events that lead up
  // to it, in order.
  test.each<[state: string, copies: unknown[], ...((scene: Scene) => unknown)[]]>([
    ['only opened', []],
    ['saved', [], (s) => s.save()],
    ['saved and built on', [], (s) => s.save(), colleagueGoesOn],
    ['saved and overwritten', OVERWRITTEN, (s) => s.save(), (s) => s.oldFileReturns()],
    ['saved, read and overwritten', OVERWRITTEN, (s) => s.save(), (s) => s.room.open(s.id), (s) => s.oldFileReturns()],
    ['saved and overwritten in the same millisecond', OVERWRITTEN, (s) => s.save(), (s) => s.twinArrives()],
    ['not saved', UNSAVED, (s) => s.failToSave()],
    ['not saved, and changed by a colleague', UNSAVED, (s) => s.failToSave(), colleagueGoesOn],
    ['not saved, and given a new version', UNSAVED, (s) => s.failToSave(), (s) => s.theirsArrives({ id: 'next' })],
    [
      'not saved, given a new version, and moved',
      UNSAVED,
      (s) => s.failToSave(),
      (s) => s.theirsArrives({ id: 'next', lineage_id: s.id }),
      (s) => renameSync(s.file, s.file.replace('guide', 'manual')),
    ],
    [
      'not saved, and left under the newest of two backup names',
      UNSAVED,
      (s) => s.failToSave(),
      toBackup,
      ({ wd }) => putFiles(`${wd}.backup-1-300-0000000a`, { 'guide.json': '{}' }),
    ],
  ])('%s', async (_state, copies, ...steps) => {
    const made = await scene();
    // One after another, since an event such as the old file's return means something only once
    // the save before it is done.
    for (const happen of steps) await happen(made);
    const room = await made.restart();
    expect(await made.copies()).toEqual(copies);
    // Both areas have to be empty: work that became a copy must not stay behind and be rescued a
    // second time.
    expect([made.inWorkingArea('_open'), made.inWorkingArea('_rescue')]).toEqual([[], []]);
    expect(room.events).toEqual(copies.map(() => ['library-changed']));
  });

  test('finds the edits of a file whose name begins with a dot', async () => {
    const made = await scene('.net_8_install.ostrel');
    await made.failToSave();
    await made.restart();
    expect(await made.copies()).toEqual(UNSAVED);
  });

  test('does not make a copy again of which the working folder had not heard', async () => {
    const { room, save, theirsArrives, restart, copies } = await scene();
    await theirsArrives();
    const isForked = () => readdirSync(room.root).length > 1;
    // Starts to fail once a second file lies in the root, that is, after the copy was written. The
    // working folder's own JSON files can then no longer record it, and the next start must notice
    // the copy by other means.
    room.set.onFileCall = failWith('EIO', ({ name, to }) => name === 'rename' && to.endsWith('.json') && isForked());
    expect(await save()).toMatchObject({ ok: true, forked: true });
    await restart();
    expect(await copies()).toEqual(OVERWRITTEN);
  });

  test('does not take a save into a duplicate of the file for one that was overwritten', async () => {
    const { room, file, restart } = await scene();
    writeFileSync(file.replace('guide', 'guide (1)'), readFileSync(file));
    // Both files carry the same id, so the duplicate has to be addressed by its place in the
    // library. If the save were held against guide.ostrel, which still says "first", it would look
    // overwritten and a third file would appear.
    const slug = libraryCopyToken('', 'guide (1)');
    await room.save(await room.open(slug), { steps: stepsSaying('mine') }, { slug });
    expect(await textsIn((await restart()).root)).toEqual({ 'guide.ostrel': ['first'], 'guide (1).ostrel': ['mine'] });
  });

  test('still knows a save that was overwritten after a duplicate of its file had been deleted', async () => {
    const { room, file, save, oldFileReturns, restart, copies } = await scene();
    await save();
    writeFileSync(file.replace('guide', 'guide (1)'), readFileSync(file));
    await room.library.index.refresh();
    // The save went into guide.ostrel, which still exists; for such a folder dropSavesOf does
    // nothing, so the save can still be missed later.
    expect(await room.ask('document-delete', libraryCopyToken('', 'guide (1)'))).toEqual({ ok: true });
    oldFileReturns();
    await restart();
    expect(await copies()).toEqual(OVERWRITTEN);
  });

  test('leaves what was deleted outside deleted, though a copy lies elsewhere, until an older file takes its place', async () => {
    const { room, file, id, save, oldFileReturns, restart, copies } = await scene();
    copyFileSync(file, file.replace('guide', 'put away'));
    await save();
    unlinkSync(file);
    await room.library.index.refresh();
    // With guide.ostrel gone, the id leads to the copy put away before the save. This is the case
    // for which keepAsCopy first asks whether the baseline's package still exists.
    await room.open(id);
    expect(await textsIn((await restart()).root)).toEqual({ 'put away.ostrel': ['first'] });
    oldFileReturns();
    await restart();
    expect(await copies()).toEqual(OVERWRITTEN);
  });

  test.each([
    ['stays away when it is deleted there, though a colleague’s file lies in its old place', []],
    ['is missed when an older file replaces it there', OVERWRITTEN],
  ])('a save that was moved %s', async (_what, expected) => {
    const { room, file, id, wd, save, oldFileReturns, restart, copies } = await scene();
    const original = readFileSync(file);
    await save();
    await room.ask('folder-create', { name: 'Lab' });
    await room.ask('doc-move', { slug: id, destRel: 'Lab' });
    // The baseline is rewritten by followMove, perhaps after the move has answered. A restart
    // before that would look for the save in the old place.
    await expect.poll(() => readFileSync(baselinePath(wd), 'utf8')).toContain('Lab');
    const moved = path.join(room.root, 'Lab', 'guide.ostrel');
    // No copies expected means the first row: the moved file is deleted, and the file in the old
    // place must not count as its replacement. In the other row the older file lands in Lab, where
    // the baseline now points.
    if (expected.length === 0) {
      unlinkSync(moved);
      oldFileReturns();
    } else writeFileSync(moved, original);
    await restart();
    expect(await copies()).toEqual(expected);
  });

  test('returns the edits of an old SOP that has no id', async () => {
    const { room, restart, copies } = await scene();
    await writeZip(path.join(room.root, 'old.ostrel'), { 'manifest.json': '{"title":"Old","steps":[]}' });
    const view = await room.open('old');
    room.set.onFileCall = failWith('ENOSPC', startsPackage);
    await room.save(view, { steps: stepsSaying('mine') });
    await restart();
    // The packed manifest has no steps and so no pictures, hence 0 where UNSAVED has 1.
    expect(await copies()).toEqual([[KEPT_UNSAVED_CHANGE, 0]]);
  });

  // Gives room settings under which the matching file calls fail, so that an obstacle can be
  // handed straight to restart, just like the role in the last entry.
  const held = (when: (call: FileCall) => boolean, code = 'EBUSY') => ({ onFileCall: failWith(code, when) });
  const OBSTACLES = Object.entries({
    'a held manifest': held(({ name, file }) => name === 'readFile' && file.endsWith('guide.json')),
    'a held baseline': held(({ name, file }) => name === 'readFile' && file.endsWith('baseline.json')),
    'no handles': held(({ name }) => name === 'readdir', 'EMFILE'),
    'a folder that cannot be moved': held(({ to }) => to.includes('_rescue'), 'EPERM'),
    'a file held after the move': held(({ name, file }) => name === 'readFile' && file.includes('_rescue')),
    'a full disk': held(({ name, writes }) => writes && name === 'open', 'ENOSPC'),
    'a role that may not add copies': { role: 'reader' as const },
  });

  test.each(OBSTACLES)('waits out %s, even when the SOP is opened meanwhile', async (_name, obstacle) => {
    const made = await scene();
    await made.failToSave();
    const room = await made.restart(obstacle);
    expect(await made.copies()).toEqual([]);

    Object.assign(room.set, { onFileCall: undefined, role: 'editor' });
    // The open shows the package, not the waiting edit, and must not unpack over that edit:
    // clearLeftover moves it aside first.
    expect((await room.open(made.id)).steps[0]?.instruction).toBe('first');
    // Two rescues at once must still make a single copy.
    await Promise.all([room.documents.rescueKeptEdits('capabilities'), room.documents.rescueKeptEdits('capabilities')]);
    expect(await made.copies()).toEqual(UNSAVED);
  });

  test('keeps the edits of a package that is away, for however long', async () => {
    const made = await scene();
    await made.failToSave();
    const away = `${made.file}.away`;
    renameSync(made.file, away);
    await made.restart();
    await made.clock.advance(YEAR_MS);
    // A year has passed on the clock, and still nothing was thrown away: waiting edits do not
    // expire by age.
    expect((await made.restart()).trashed).toEqual([]);
    renameSync(away, made.file);
    await made.restart();
    expect(await made.copies()).toEqual(UNSAVED);
  });

  test.each(['start', 'open'])('a working copy that is broken goes to the Recycle Bin (next: %s)', async (next) => {
    const { wd, id, room, restart, inWorkingArea } = await scene();
    putFiles(wd, { 'guide.json': '{"cut' });
    // Either way the folder is first set aside in _rescue, by this open or by the start, and goes
    // to the bin from there because no manifest can be read from it.
    if (next === 'open') await room.open(id);
    expect((await restart()).trashed).toEqual([expect.stringContaining('_rescue')]);
    expect(inWorkingArea('_rescue')).toEqual([]);
  });

  test('clears everything else, while another library clears only the working copies', async () => {
    const { room, restart, failToSave, copies } = await scene();
    putFiles(room.workingDir, { '_new_1_2_3/a.png': '', '_ver/x/a.json': '', '_rescue/stray/a': '' });
    await failToSave();
    // Another library wipes with the scope "open", so _new_1_2_3 and _ver are still there
    // afterwards; the restart wipes with "all".
    await room.documents.rootChanged();
    expect(await copies()).toEqual(UNSAVED);
    expect(readdirSync(room.workingDir).sort()).toEqual(['_export', '_new_1_2_3', '_open', '_rescue', '_ver']);
    await restart();
    // The listing is recursive, so it also proves that the three folders left are empty.
    expect(readdirSync(room.workingDir, { recursive: true }).sort()).toEqual(['_export', '_open', '_rescue']);
  });
});

describe('opening an SOP whose last save from here was overwritten', () => {
  test('keeps that save as a copy, once', async () => {
    const { room, id, save, oldFileReturns, copies, restart } = await scene();
    await save();
    await room.open(id);
    oldFileReturns();
    expect((await room.open(id)).steps[0]?.instruction).toBe('first');
    // Neither a further open nor the restart may add a second copy, and the room has announced
    // just one change.
    await room.open(id);
    await restart();
    expect([await copies(), room.events]).toEqual([OVERWRITTEN, [['library-changed']]]);
  });

  test.each([
    ['the right to add one', { role: 'reader' }],
    ['room for one', { onFileCall: failWith('ENOSPC', startsPackage) }],
  ])('without %s sets it aside for later', async (_name, obstacle) => {
    const { room, id, save, oldFileReturns, copies } = await scene();
    await save();
    oldFileReturns();
    // Set after the save and the file's return, so that it hinders the keeping of the copy and not
    // the save itself.
    Object.assign(room.set, obstacle);
    await room.open(id);
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['first'] });

    Object.assign(room.set, { onFileCall: undefined, role: 'editor' });
    await room.documents.rescueKeptEdits('capabilities');
    expect(await copies()).toEqual(OVERWRITTEN);
  });

  test('the ancestry grows by sessions, not by autosaves', async () => {
    const { room, id } = await scene();
    for (let round = 0; round < 3; round++) await room.save(await room.open(id));
    // Three saves leave 2 entries; one entry for each save would give at least 3.
    expect((await sopsIn(room.root))[0]?.manifest.edit_sessions).toHaveLength(2);
  });
});

test('of many the oldest saves go, and never what may be unsaved edits', () => {
  // By age, 0 to 14 are unsealed edits and 15 to 29 unreadable, so the oldest saves are 30 and 31.
  // Of the 52 folders these two go, which leaves 50, although thirty older ones stay.
  const reasonOf = (n: number) => (n < 15 ? 'unsealed-edits' : n < 30 ? 'unreadable' : 'own-save');
  const pending = Array.from({ length: 52 }, (_, n) => ({ dir: `${n}`, keptAtMs: n, reason: reasonOf(n) }));
  expect(savesToDiscard(pending).map(({ dir }) => dir)).toEqual(['30', '31']);
});
