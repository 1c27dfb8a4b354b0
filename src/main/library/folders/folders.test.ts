/*
 * Sends folder and document requests through `ask` to a library laid out in a folder on the disk,
 * and compares the reply with what the disk or the index then holds. A test builds its files first
 * and refreshes the index where a request must find a document by its id. Refusals share one table
 * and one tree, so they also prove that nothing was touched. Disk trouble is played by handing
 * `openLibrary` a copy of `diskFiles` with `rename` or `open` replaced, while the other calls
 * still reach the real disk.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { openLibrary } from '../../../../test/support/open-library.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { codedError } from '../../../shared/errors.ts';
import type { LibraryRequests } from '../../../shared/requests/library.ts';
import { BUSY_MESSAGE, READONLY_MESSAGE } from '../../kit/busy-retry.ts';
import { diskFiles, type Files } from '../../kit/files.ts';

/**
 * Sorted, so that two listings compare whatever order the disk gives. It holds paths only: a file
 * whose text had changed would go unnoticed here.
 */
const everythingIn = (folder: string) => readdirSync(folder, { recursive: true }).sort();
/**
 * The code serves as the message too, which lets a test look for it in the log.
 */
const failingRename =
  (code: string): Files['rename'] =>
  () =>
    Promise.reject(codedError(code, code));

// Each row is run against a fresh tree, so rows can't influence one another. A payload without
// `destParentRel` or `destRel` means the library root: moving `A/B` there meets the `B` that
// already lies in the root. Deleting `A/B` finds `.git` and `plan.txt` once `Thumbs.db` is left
// out; neither is shown in the library, so the reply names the first in sorted order and counts
// the other.
test.each<[keyof LibraryRequests, unknown, string]>([
  ['folder-create', { name: 'A' }, 'A folder with that name already exists here.'],
  ['folder-create', { name: 'Härterei' }, 'A folder with that name already exists here.'],
  ['folder-create', { parentRel: 'Gone', name: 'x' }, 'The parent folder no longer exists.'],
  ['folder-create', { parentRel: '../', name: 'x' }, 'That folder name isn’t allowed.'],
  ['folder-create', { parentRel: 'outside', name: 'x' }, 'That location is outside the library.'],
  ['folder-create', null, 'A folder name is required.'],
  ['folder-rename', { rel: '', newName: 'x' }, 'The library root can’t be renamed.'],
  ['folder-rename', { rel: 'A', newName: 'B' }, 'A folder with that name already exists here.'],
  ['folder-rename', { rel: 'hidden/versions', newName: 'x' }, 'That folder can’t be renamed.'],
  ['folder-rename', { rel: ' A', newName: 'x' }, 'That folder no longer exists.'],
  ['folder-move', { rel: 'A', destParentRel: 'A\\B' }, 'A folder can’t be moved into itself.'],
  ['folder-move', { rel: 'A/B' }, 'A folder with that name already exists in the destination folder.'],
  ['folder-move', { rel: 'B', destParentRel: 'Gone' }, 'The destination folder no longer exists.'],
  ['folder-move', { rel: 'B', destParentRel: '.ostrel_library' }, 'Folder names can’t start with a dot.'],
  ['folder-delete', { rel: '/' }, 'The library root can’t be deleted.'],
  ['folder-delete', { rel: 'A' }, 'This folder isn’t empty. Move or delete its contents first.'],
  [
    'folder-delete',
    { rel: 'A/B' },
    'This folder isn’t empty. Move or delete its contents first. Ostrel doesn’t show “.git” and 1 other.',
  ],
  ['folder-set-active', { rel: 'Gone' }, 'That folder no longer exists.'],
  ['doc-move', { slug: '../x' }, 'Invalid document id.'],
  ['doc-move', { slug: 'loose_1_2_3' }, 'This SOP is open in view-only mode and can’t be moved.'],
  ['doc-move', { slug: 'nobody' }, 'That document could not be found.'],
  ['doc-move', { slug: 'sop', destRel: 'hidden' }, 'That location is outside the library.'],
])('%s %j is refused, and nothing changes', async (channel, payload, error) => {
  const { root, library, ask, put, at } = openLibrary();
  // `A` holds a folder that the library shows, `A/B` only files that it doesn't. That is why the
  // two refusals to delete them differ in wording.
  putFiles(root, { 'A/B/.git': '', 'A/B/plan.txt': '', 'A/B/Thumbs.db': '', '.ostrel_library/versions/x': '' });
  mkdirSync(at('B'));
  // Spelled here with a separate accent character, while the request in the table uses the single
  // "ä". On a disk that keeps the two apart, only the comparison of normalized names finds the
  // clash.
  mkdirSync(at('Härterei'.normalize('NFD')));
  symlinkSync(tempFolder(), at('outside'));
  // This link stays under the root, so a check for leaving the library would let it pass. It is
  // refused because its real path runs through the hidden folder.
  symlinkSync(at('.ostrel_library'), at('hidden'));
  await put('report', { id: 'sop' });
  await library.index.refresh();
  const before = everythingIn(root);

  // Matched loosely, because some refusals carry a code besides the sentence, such as the one for
  // a folder that isn't empty.
  expect(await ask(channel, payload)).toMatchObject({ ok: false, error });
  expect(everythingIn(root)).toEqual(before);
});

test('SOPs and the active folder follow renames and moves at once', async () => {
  const { library, ask, put, at } = openLibrary();
  await put('Team/Sub/report', { id: 'sop' });
  // Its path begins with the same letters as `Team`. A rename that compared bare text instead of
  // whole folder names would drag this SOP along.
  await put('Team 2/other', { id: 'other' });
  await library.index.refresh();
  await ask('folder-set-active', { rel: 'Team\\Sub' });

  expect(await ask('folder-rename', { rel: 'Team', newName: ' Staff ' })).toEqual({ ok: true, rel: 'Staff' });
  expect(await ask('folder-create', { name: 'All' })).toEqual({ ok: true, rel: 'All' });
  expect(await ask('folder-move', { rel: 'Staff', destParentRel: 'All' })).toEqual({ ok: true, rel: 'All/Staff' });
  // The folder already lies there. `relocate` answers before it looks for a clash, or else the
  // folder would be refused for being in its own way.
  expect(await ask('folder-move', { rel: 'All/Staff', destParentRel: 'All' })).toEqual({ ok: true, rel: 'All/Staff' });

  const moved = at('All/Staff/Sub/report.ostrel');
  // No refresh has run since the rename, so these paths come from what the index was told of each
  // move.
  expect(['sop', 'other'].map(library.index.pathOf)).toEqual([moved, at('Team 2/other.ostrel')]);
  expect([existsSync(moved), library.index.siblingsOf('sop')[0]?.path]).toEqual([true, moved]);
  expect(await ask('library-list')).toMatchObject({ activeFolder: 'All/Staff/Sub' });

  // Removed behind the program's back, so no request could correct the setting. The active folder
  // must then fall back to the root.
  rmSync(at('All'), { recursive: true });
  expect(await library.activeFolder()).toEqual({ abs: at(''), rel: '' });
});

test('a folder with nothing but the system’s own files is deleted, and is then no longer the active one', async () => {
  const { root, library, ask } = openLibrary();
  putFiles(root, { 'Old/.DS_Store': '', 'Old/Thumbs.db': '' });
  await ask('folder-set-active', { rel: 'Old' });
  expect(await ask('folder-delete', { rel: 'Old' })).toEqual({ ok: true });
  // Making the folder again tells two cases apart: had the setting merely pointed at something
  // missing, `Old` would now be active once more.
  expect(await ask('folder-create', { name: 'Old' })).toMatchObject({ ok: true });
  expect((await library.activeFolder()).rel).toBe('');
});

describe('moving SOPs', () => {
  // `Dest` already lies in the destination and keeps `report`; the other three must settle on
  // different numbers. A free name is looked up first and the rename comes after, and a rename can
  // replace a file, so two moves that chose the same name would lose one.
  test('several of one name, all at once, each keep their file and their id', async () => {
    const { library, ask, put, at } = openLibrary();
    const ids = ['A', 'B', 'C', 'Dest'];
    for (const id of ids) await put(`${id}/report`, { id });
    await library.index.refresh();

    const replies = await Promise.all(ids.map((slug) => ask('doc-move', { slug, destRel: 'Dest' })));

    const stems = replies.map((reply) => reply.ok && reply.slug);
    // Which SOP gets which number is left open, hence the sorting. The next check still ties each
    // id to the name in its own reply.
    expect(stems.toSorted()).toEqual(['report', 'report_01', 'report_02', 'report_03']);
    expect(ids.map(library.index.pathOf)).toEqual(stems.map((stem) => at(`Dest/${stem}.ostrel`)));
    // The walk reads the ids from the files again. This shows that each file really holds its SOP,
    // and not only that the index says so.
    await library.index.refresh();
    expect(ids.map(library.index.pathOf)).toEqual(stems.map((stem) => at(`Dest/${stem}.ostrel`)));
  });

  test('one whose name is in another script keeps it', async () => {
    const { library, ask, put } = openLibrary();
    await put('A/手順書', { id: 'sop' });
    await put('手順書');
    await library.index.refresh();
    expect(await ask('doc-move', { slug: 'sop' })).toEqual({ ok: true, rel: '', slug: '手順書_01' });
  });

  // The name is plain ASCII, so it isn't kept like one in another script: `jams..._what_now`
  // becomes `jams._what_now`.
  test('one with a name that we would not make today moves, under its lineage’s lock', async () => {
    const locked: string[] = [];
    const { library, ask, put, at } = openLibrary({
      async underLineageLock(lineageId, work) {
        // Looks before the work begins: the file must still be in `A` when the lock is taken. The
        // id is noted only after the work has ended, so `['L']` means one finished move under that
        // lock.
        expect(readdirSync(at('A'))).toHaveLength(1);
        return work().finally(() => locked.push(lineageId));
      },
    });
    await put('A/jams..._what_now', { id: 'sop', lineage_id: 'L' });
    await library.index.refresh();
    expect(await ask('doc-move', { slug: 'sop' })).toEqual({ ok: true, rel: '', slug: 'jams._what_now' });
    expect(locked).toEqual(['L']);
  });
});

describe('on a difficult disk', () => {
  test('a held folder is waited for, and given up in words', async () => {
    let held = 3;
    // Counts down with each call: at 3, 2 and 1 the rename fails, at 0 it reaches the disk. The
    // request can therefore succeed only on a fourth attempt.
    const rename: Files['rename'] = (from, to) => (held-- > 0 ? failingRename('EBUSY') : diskFiles.rename)(from, to);
    const { ask } = openLibrary({ files: { ...diskFiles, rename } });
    await ask('folder-create', { name: 'A' });
    expect(await ask('folder-rename', { rel: 'A', newName: 'B' })).toEqual({ ok: true, rel: 'B' });

    // More failures than the program has patience for. Having waited already, it answers that a
    // retry is of no use, unlike the disk errors in the next test.
    held = 1000;
    expect(await ask('folder-rename', { rel: 'B', newName: 'C' })).toMatchObject({
      error: `Couldn’t finish renaming the folder. ${BUSY_MESSAGE}`,
      retryable: false,
    });
  });

  // `EIO` gets the general sentence, the fallback for a code without one of its own.
  test.each([
    ['EROFS', READONLY_MESSAGE],
    ['ENOSPC', 'There isn’t enough free space on the disk. Free some space and try again.'],
    ['EIO', 'The library folder couldn’t be changed. Try again in a moment.'],
  ])('%s is told in a sentence, and in the system’s words only to the log', async (code, error) => {
    const { ask, lines } = openLibrary({ files: { ...diskFiles, rename: failingRename(code) } });
    await ask('folder-create', { name: 'A' });
    expect(await ask('folder-rename', { rel: 'A', newName: 'B' })).toEqual({ ok: false, error, code, retryable: true });
    expect(lines).toEqual([expect.stringContaining(code)]);
  });

  // `z.txt` sorts last, so a fault tied to it strikes when `a.txt` and `Sub/b.txt` have been
  // copied. `Drive` needs a file only so that the folder exists.
  const CONTENT = { 'A/a.txt': 'a', 'A/Sub/b.txt': 'b', 'A/z.txt': 'z', 'Drive/keep.txt': '' };

  // `EXDEV` is the one rename error that leads on to copying. With only `Drive` left in the root,
  // the source is known to be gone as well.
  test('a folder moves to another volume by copying', async () => {
    const { root, ask, at } = openLibrary({ files: { ...diskFiles, rename: failingRename('EXDEV') } });
    putFiles(root, CONTENT);
    expect(await ask('folder-move', { rel: 'A', destParentRel: 'Drive' })).toEqual({ ok: true, rel: 'Drive/A' });
    expect([readdirSync(root), readFileSync(at('Drive/A/Sub/b.txt'), 'utf8')]).toEqual([['Drive'], 'b']);
  });

  test('a save that lands while the copy is made stays where it is', async () => {
    const open: Files['open'] = (file, ...rest) => {
      // The dot after `z.txt` matches a longer name, that of the copy being written, and not the
      // source. By then `Sub/b.txt` has been copied, so the new text is missing from the copy; the
      // comparison of signatures notices this and the move is given up. `root` is declared further
      // down, which works because this runs only during the request.
      if (String(file).includes('z.txt.')) putFiles(root, { 'A/Sub/b.txt': 'saved meanwhile' });
      return diskFiles.open(file, ...rest);
    };
    const { root, ask, at } = openLibrary({ files: { ...diskFiles, open, rename: failingRename('EXDEV') } });
    putFiles(root, CONTENT);
    expect(await ask('folder-move', { rel: 'A', destParentRel: 'Drive' })).toMatchObject({ ok: false });
    expect(readFileSync(at('A/Sub/b.txt'), 'utf8')).toBe('saved meanwhile');
  });

  test('when that volume fills up, everything is as it was', async () => {
    // Fails on the last file, when folders and files already lie in `Drive/A`. They must be
    // removed in reverse, since a folder can go only once it is empty.
    const open: Files['open'] = (file, ...rest) =>
      String(file).includes('z.txt.') ? Promise.reject(codedError('ENOSPC', 'full')) : diskFiles.open(file, ...rest);
    const { root, ask } = openLibrary({ files: { ...diskFiles, open, rename: failingRename('EXDEV') } });
    putFiles(root, CONTENT);
    const before = everythingIn(root);
    expect(await ask('folder-move', { rel: 'A', destParentRel: 'Drive' })).toEqual({
      ok: false,
      error: 'The folder could not be copied to the new location.',
    });
    expect(everythingIn(root)).toEqual(before);
  });
});
