/*
 * Checks how capture sessions are kept, replaced, offered again and ended, and which picture files
 * remain. Most tests go through the page's requests with `ask` and compare the status, the notes
 * and the number of files, where each screenshot counts for two. A restart is played by a second
 * startCapture on the same home. The last tests drive the store directly on files in a temporary
 * folder, and two tests replace renameSync to stop a write halfway. Such a replacement needs
 * syncBuiltinESMExports, or the named imports in the store would keep the real function.
 */
import fs, { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { startCapture } from '../../../../test/support/capture-room.ts';
import { runChildScript } from '../../../../test/support/child-script.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { codedError } from '../../../shared/errors.ts';
import { createSessionStore } from './session-store.ts';

// The order goes from a, b, c, d to c, a, b, d by the move, and to c, a, b by the delete.
test('frames are moved, removed and framed by their numbers, and a wrong number changes nothing', async () => {
  const { session, ask, notes, status } = await startCapture();
  await session('a', 'b', 'c', 'd');
  await ask('capture-frame-reorder', 3, 1);
  await ask('capture-frame-delete', 4);
  // Three frames are left, so 0 and 4 lie just outside. The others fail the strict comparison, '1'
  // included, though a frame 1 exists.
  for (const index of [0, 4, 1.5, '1', null]) {
    expect(await ask('capture-frame-delete', index)).toEqual({ ok: false, error: 'Frame index out of range' });
  }
  // Reaches outside the picture on purpose: such a crop is accepted and stored with the same
  // numbers.
  const crop = { x: -8, y: 8, width: 8, height: 0.1 };
  // Some rows are wrong in two ways, which pins the order of the checks: 2.5 is refused before its
  // good crop counts, and a crop of no width before frame 9 is found missing.
  const refused = [
    [2.5, crop],
    [9, { ...crop, width: 0 }],
    [1, { ...crop, x: '0' }],
    [9, crop],
  ];
  const replies = await Promise.all(refused.map((args) => ask('capture-frame-set-crop', ...args)));
  expect(replies.map((reply) => !reply.ok && reply.error)).toEqual([
    'invalid_frame',
    'invalid_crop',
    'invalid_crop',
    'frame_not_found',
  ]);
  await ask('capture-frame-set-crop', 3, crop);
  expect(await notes()).toEqual(['c', 'a', 'b']);
  expect((await status()).frames[2]).toMatchObject({ index: 3, crop_hint: { ...crop, source: 'user' } });
  // A crop of the whole picture counts as the default, not as a choice of the user.
  const whole = { x: 0, y: 0, width: 1, height: 1 };
  expect(await ask('capture-frame-set-crop', 3, whole)).toEqual({
    ok: true,
    crop_hint: { ...whole, source: 'default' },
  });
});

test.each([
  ['discarded', 'capture-discard'],
  ['built', 'capture-build-manual'],
] as const)('a replaced session can still be restored after the next one was %s', async (_, ending) => {
  const { session, ask, notes, home } = await startCapture();
  await session('a', 'b');
  await session('quick');
  expect(await ask(ending, 1)).toMatchObject({ ok: true });

  const again = await startCapture({ home });
  // Four files are the two screenshots of a and b; those of quick went with its session.
  expect([again.files().length, (await again.status()).recoverable?.frame_count]).toEqual([4, 2]);
  await again.ask('capture-restore-backup');
  expect(await notes()).toEqual(['a', 'b']);
  await again.ask('capture-discard');
  expect([again.files(), (await again.status()).recoverable]).toEqual([[], null]);
});

// Emptying quick puts it behind a and b in the backup, so the offer still counts 2 while all three
// screenshots keep their six files.
test('a session’s only screenshot that was deleted is offered after the session that waits, until its own is over', async () => {
  const { session, ask, notes, status, shoot, files } = await startCapture();
  await session('a', 'b');
  await session('quick');
  await ask('capture-frame-delete', 1);
  expect([files().length, (await status()).recoverable?.frame_count]).toEqual([6, 2]);
  // The session has no frames now, so this discard ends the offer of a and b, and the restore
  // after it reaches quick.
  await ask('capture-discard');
  await ask('capture-restore-backup');
  expect(await notes()).toEqual(['quick']);

  // Quick is emptied into the backup again and then gets a new screenshot under the same session.
  // Discarding it must take its own backup along, or the deleted screenshot would be offered once
  // more.
  await ask('capture-frame-delete', 1);
  await shoot();
  await ask('capture-discard');
  expect([files(), (await status()).recoverable]).toEqual([[], null]);
});

test.each([
  ['discarded', 'capture-discard', 1],
  ['built', 'capture-build-manual', 1],
  ['stopped without a screenshot', 'stop-session', 0],
] as const)('what waits for a new SOP is back once the capture for an edit was %s', async (_, ending, shots) => {
  const { session, ask, notes, status, shoot, keys, files } = await startCapture();
  await session('a', 'b');
  await ask('stop-session');
  // Opening the edit moves a and b into the backup. Ending it puts them back as the session
  // itself, stopped, without a restore being asked for.
  await ask('start-session', 'window', { purpose: 'edit' });
  if (shots > 0) await shoot();
  await ask(ending);
  expect([await status(), await notes()]).toMatchObject([{ active: false, purpose: 'new' }, ['a', 'b']]);
  // The shortcut must go on with the returned session. Four files show that nothing of the edit is
  // left.
  keys.press('Control+Shift+E');
  expect([await status(), await notes(), files().length]).toMatchObject([{ active: true }, ['a', 'b'], 4]);
});

test('what was captured for the edit of one SOP outlives that of another, and waits behind a new SOP', async () => {
  const { session, ask, notes, status, shoot, files } = await startCapture();
  await session('a', 'b');
  // The last round takes no screenshot. By then the backup holds a and b first, the second edit
  // next and the first edit last, since an edit gives way to what waits for a new SOP.
  for (const purpose of ['edit', 'edit', 'new']) {
    await ask('start-session', 'window', { purpose });
    if (purpose === 'edit') await shoot();
  }
  const offers: unknown[] = [];
  // Each round restores the offer and discards it, which brings up the next one. The files shrink
  // from 8 to 4 to 2 as the sessions end.
  for (let offer = 0; offer < 3; offer++) {
    const { recoverable } = await status();
    offers.push([recoverable?.purpose, recoverable?.frame_count, files().length]);
    await ask('capture-restore-backup');
    if (offer === 0) expect(await notes()).toEqual(['a', 'b']);
    await ask('capture-discard');
  }
  expect(offers).toEqual([
    ['new', 2, 8],
    ['edit', 1, 4],
    ['edit', 1, 2],
  ]);
  expect([files(), (await status()).recoverable]).toEqual([[], null]);
});

// The session of a waits in the backup meanwhile. The shortcut must resume the stopped edit with
// its one frame, not open a session over it.
test('the shortcut goes on with screenshots for an edit, and pushes none of them out', async () => {
  const { session, ask, status, shoot, keys } = await startCapture();
  await session('a');
  await ask('start-session', 'window', { purpose: 'edit' });
  await shoot();
  await ask('stop-session');
  keys.press('Control+Shift+E');
  expect(await status()).toMatchObject({ active: true, purpose: 'edit', frame_count: 1 });
});

test('whoever declines an offer gets the next, and none of them twice', async () => {
  const { session, ask, status } = await startCapture();
  const offers: unknown[] = [];
  for (const notes of [['a'], ['b', 'c']]) await session(...notes);
  await ask('start-session', 'window');
  // The newer session with 2 frames is offered first. Declining moves it behind the one with 1,
  // and after the second decline the first in line is a declined one, so nothing is offered.
  for (let offer = 0; offer < 3; offer++) {
    offers.push((await status()).recoverable?.frame_count ?? null);
    await ask('capture-decline-backup');
  }
  expect(offers).toEqual([2, 1, null]);
});

test('a declined offer stays away until another session is kept, and a discard without frames ends it', async () => {
  const { session, ask, status, files } = await startCapture();
  await session('a');
  expect(await ask('capture-start')).toEqual({ ok: false, needsConfirm: true, frame_count: 1 });
  await session();
  await ask('capture-decline-backup');
  expect((await status()).recoverable).toBeNull();
  await session('b', 'c');
  // Opening an empty session backs up b and c. The declined a is filtered out at that point, so it
  // doesn't come back after them.
  await session();
  expect((await status()).recoverable?.frame_count).toBe(2);
  await ask('capture-discard');
  expect([files(), (await status()).recoverable]).toEqual([[], null]);
});

test('a session’s file decides nothing about other files, and one that is damaged costs no pictures', async () => {
  const home = tempFolder({ 'thesis.png': 'mine' });
  const [stateFile, thesis] = [path.join(home, 'capture_state.json'), path.join(home, 'thesis.png')];
  mkdirSync(path.join(home, 'captures'));
  writeFileSync(path.join(home, 'captures', 'ostrel_capture_1.png'), '');
  // Cut off in the middle, so it can't be parsed. It might have named the picture, so the sweep
  // must leave that alone.
  writeFileSync(stateFile, '{"frames": [{"image_');
  const { files, status, ask } = await startCapture({ home });
  expect([files().length, await status()]).toMatchObject([1, { active: false, frames: [] }]);

  // Now the file can be read and names a picture outside the folder. The discard sweeps the
  // capture that no session names, while the thesis stays.
  writeFileSync(stateFile, JSON.stringify({ frames: [{ image_path: thesis }] }));
  await ask('capture-discard');
  expect([files(), readFileSync(thesis, 'utf8')]).toEqual([[], 'mine']);
});

// The renames put the live session into the swap file, the restored one into the session's file,
// and the swap file over the backup. Killed before the second, the swap repeats the live session
// and recover removes it. Killed before the third, the swap holds the one copy of it, and recover
// moves it to the backup.
test.each([1, 2, 3])('a kill before rename %i of a restore over a live session loses neither', async (fatal) => {
  const stateOf = (session_id: string) => JSON.stringify({ active: true, session_id, frames: [{}] });
  const file = path.join(
    tempFolder({ 'state.json': stateOf('live'), 'state.json.bak': stateOf('kept') }),
    'state.json',
  );
  // A child process, because the kill would end the test run itself. The store is imported after
  // the patch, so that it gets the counting renameSync.
  const { killed } = await runChildScript(`
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    const { renameSync } = fs;
    let renames = 0;
    fs.renameSync = (...paths) => (++renames === ${fatal} ? process.kill(process.pid, 'SIGKILL') : renameSync(...paths));
    syncBuiltinESMExports();
    const { createSessionStore } = await import(${JSON.stringify(new URL('./session-store.ts', import.meta.url))});
    const store = createSessionStore(${JSON.stringify(file)});
    store.restore(store.readBackup());`);
  const store = createSessionStore(file);
  store.recover();
  // Sorted, because either session may be the current one, depending on the moment of the kill.
  // What counts is that both are there.
  expect([killed, [store.read().session_id, store.offered()?.session_id].sort()]).toEqual([true, ['kept', 'live']]);
});

test('the next user finds nothing of the last one, also on a full disk, and what was typed outlasts its session', () => {
  const store = createSessionStore(path.join(tempFolder(), 'capture.json'));
  store.belongTo('ann');
  const frame = {
    index: 1,
    image_path: '/a.png',
    preview_path: null,
    captured_at: '',
    capture_mode: 'window',
  } as const;
  const typed = { text: 'Hers', staged: [{ frame: '/a.png' }, 'Wear gloves.'], files: ['a.pdf'] };
  store.keepTyped(typed);
  store.write({ active: true, session_id: 'hers', frames: [frame] });
  // Stopping Ann's active session has to write, so it fails here. The store must still change to
  // Bo's files before the error gets out.
  vi.spyOn(fs, 'renameSync').mockImplementation(() => {
    throw codedError('ENOSPC', 'no space left on device');
  });
  syncBuiltinESMExports();
  try {
    expect(() => store.belongTo('bo')).toThrow('no space');
  } finally {
    // The real function has to be synced back too, or the writes below would go on failing.
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  }
  expect([store.read().frames, store.typed().text]).toEqual([[], '']);
  // Her session could not be stopped when she left, so it is stopped on her return.
  store.belongTo('ann');
  expect(store.read()).toMatchObject({ active: false, frames: [{ image_path: '/a.png' }] });
  // A reset removes the frames but carries the typed text over from the file.
  store.reset();
  expect(store.typed()).toEqual(typed);
});

// All three boxes carry a key that this code doesn't know, and write puts down the whole file
// anew, so each reader of a box must pass that key on.
test('what a later release has noted beside a frame’s boxes outlasts a change by this one', () => {
  const noted = { x: 0, y: 0, width: 1, height: 1, note: 'later' };
  const frame = { crop_hint: noted, captured_display: noted, window_bounds: noted };
  const file = path.join(tempFolder({ 'state.json': JSON.stringify({ frames: [frame] }) }), 'state.json');
  const store = createSessionStore(file);
  store.write({ ...store.read(), active: true });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ active: true, frames: [frame] });
});
