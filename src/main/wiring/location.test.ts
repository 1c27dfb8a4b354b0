// Changing the library's place in the whole main process, with its real rooms.

import { cpSync, existsSync, globSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeDesktop } from '../../../test/support/fake-desktop.ts';
import { fakeRun } from '../../../test/support/fake-run.ts';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { fieldsOf, listOf, textOr } from '../../shared/plain.ts';
import { REFUSED_COPY } from '../../shared/write-refusal.ts';
import { main } from '../main.ts';
import { movedTo, writeMovedMark } from '../storage/identity/moved-mark.ts';
import { readStorageConfig, storageConfigPath } from '../storage/storage-root.ts';

/** `halfMoved` is where a move was going when the program was killed. */
async function started({ configured, halfMoved }: { configured?: string; halfMoved?: string } = {}) {
  // Each call makes a separate desktop with its own user data and its own default library holding
  // one SOP, then runs the real `main`. Several can run in one test and stand for several people;
  // they share a library only when `configured` points them at the same folder.
  const fake = fakeDesktop();
  const { life, prompts, system } = fake.desktop;
  const [library, configPath] = [
    path.join(life.folder('documents'), 'Ostrel'),
    storageConfigPath(life.folder('userData')),
  ];
  const { id } = await writeSop(path.join(library, 'Plant', 'pump.ostrel'), { title: 'Start the pump' });
  // The choice has to be on disk before `main` runs, because it is read at the start.
  if (configured) putFiles(life.folder('userData'), { 'storage-config.json': JSON.stringify({ root: configured }) });
  if (halfMoved) {
    // Timestamps are preserved so that the copy agrees with the size and time recorded for it in
    // the journal below.
    cpSync(path.join(library, 'Plant'), path.join(halfMoved, 'Plant'), { recursive: true, preserveTimestamps: true });
    const { size, mtimeMs } = statSync(path.join(library, 'Plant', 'pump.ostrel'));
    const copies = [{ file: path.join('Plant', 'pump.ostrel'), size, mtimeMs }];
    const move = { source: library, target: halfMoved, folders: ['Plant'], copies, mark: 1 };
    // This is the file in which `wireLocation` keeps its moves, so the start finds an unfinished
    // one there.
    putFiles(life.folder('userData'), { 'library-moves.json': JSON.stringify([move]) });
  }
  // Every trashed file gets a fresh temporary folder, so two of them cannot collide on the name
  // `trashed`.
  system.toTrash = async (file) => renameSync(file, path.join(tempFolder(), 'trashed'));
  // Quitting is awaited, so that the process can finish its work before the next test.
  onTestFinished(async () => void (await Promise.all(fake.emit('quitting'))));
  const run = fakeRun();
  await main(fake.desktop, run);
  const page = fake.seen.windows[0]?.page;
  if (!page) throw new Error('no window was opened');
  const ask = async (channel: string, ...args: unknown[]) => fieldsOf(await fake.from(page).ask(channel, ...args));

  const press = (button: RegExp) => {
    // Gives the position of the first label that matches, or -1 when none does. With the buttons
    // "Move" and "Cancel", `/Cancel/` answers 1.
    prompts.ask = async (_, { buttons }) => buttons.findIndex((label) => button.test(label));
  };
  // The folder and the button are set before the request is sent, because the prompts come up
  // while it is being handled. Both answers stay in force until they are set again.
  function changeTo(folder: string, button: RegExp) {
    prompts.folder = async () => folder;
    press(button);
    return ask('storage-change-location');
  }
  return { id, library, configPath, page, ask, press, changeTo, system, clock: run.clock };
}

type Started = Awaited<ReturnType<typeof started>>;

test('every write during a move is refused or arrives, and then all follows the new folder', async () => {
  const { id, library, page, ask, changeTo } = await started();
  const target = tempFolder();
  const identity = await ask('library-identity-get');
  const written = { title: 'Start the pump', ids: [id], refusals: new Set<unknown>() };
  // Doubles as the stop signal of the writers: their loops run for as long as it is undefined.
  let moved: unknown;

  async function keepWriting(write: (turn: number) => Promise<{ ok?: unknown; error?: unknown }>) {
    for (let turn = 0; !moved; turn++) {
      const { ok, error } = await write(turn);
      if (!ok) written.refusals.add(error);
      // Gives the event loop a turn; otherwise the writers could crowd out the move they are meant
      // to run beside.
      await nextTurn();
    }
  }
  const { steps } = await ask('document-load', id);
  const writers = [
    keepWriting(async (turn) => {
      const reply = await ask('document-save', { slug: id, data: { title: `Turn ${turn}`, steps } });
      // Only an accepted save changes the expected title. If turn 7 is accepted and turn 8
      // refused, the moved file has to say "Turn 7".
      if (reply.ok) written.title = `Turn ${turn}`;
      return reply;
    }),
    keepWriting(async () => {
      const reply = await ask('document-create-blank', {});
      // The same bookkeeping for new SOPs: an id is noted only after the reply was ok, and each
      // noted id must be found after the move.
      if (reply.ok) written.ids.push(textOr(reply.id));
      return reply;
    }),
  ];
  // The assignment ends the loops, but a write may still be under way then, so both writers are
  // awaited before anything is compared.
  moved = await changeTo(target, /Move/);
  await Promise.all(writers);

  expect(moved).toMatchObject({ ok: true, action: 'move', activeRoot: target, sourceRemoved: true });
  // At least one write must have met the lock, or the test would have shown nothing about
  // refusals.
  expect([existsSync(library), written.refusals.has(REFUSED_COPY['library-moving'])]).toEqual([false, true]);
  // The list starts with the first SOP, so more than one means that a blank one was accepted as
  // well.
  expect(written.ids.length).toBeGreaterThan(1);
  expect((await readSop(path.join(target, 'Plant', 'pump.ostrel'))).manifest.title).toBe(written.title);
  for (const made of written.ids) expect(await ask('document-load', made)).toMatchObject({ ok: true });
  expect(await ask('library-identity-get')).toMatchObject({ id: identity.id });

  const theirs = await writeSop(path.join(target, 'theirs.ostrel'));
  // Events from the move itself are thrown away, so the wait below can end only on a change
  // reported afterwards. That shows the new folder is being watched.
  page.sent.length = 0;
  await vi.waitUntil(() => page.sent.some(([event]) => event === 'library-changed'));
  expect(await ask('document-load', theirs.id)).toMatchObject({ ok: true });
});

test('whoever still works in the old folder finds it read-only, and takes along what it got since', async () => {
  const ada = await started();
  // Bo has his own user data and opens Ada's folder as his library.
  const bo = await started({ configured: ada.library });
  const mine = await bo.ask('document-create-blank', {});
  const { steps } = await bo.ask('document-load', mine.id);
  // Begins an edit that lasts across the move, which is what lets the save further down still go
  // through.
  await bo.ask('document-edit-begin', { slug: mine.id });
  const target = tempFolder();
  // With no working Trash the old folder stays where it is after the move, and `sourceRemoved` is
  // false.
  ada.system.toTrash = () => Promise.reject(new Error('shared'));
  expect(await ada.changeTo(target, /Move/)).toMatchObject({ ok: true, sourceRemoved: false });

  // Bo has it open in the editor all the while, and writes on after the word of the move has come.
  bo.page.sent.length = 0;
  const late = await writeSop(path.join(ada.library, 'late.ostrel'), { title: 'Late' });
  await vi.waitUntil(() => bo.page.sent.some(([event]) => event === 'library-changed'));
  expect(await bo.ask('document-save', { slug: mine.id, data: { title: 'Mine', steps } })).toMatchObject({ ok: true });
  await bo.ask('document-edit-end', { slug: mine.id });
  const view = () => bo.ask('library-identity-get');
  // The page is told of the new place only some time after the edit has ended, so the test polls
  // for it. From then on new SOPs are refused.
  await vi.waitUntil(async () => (await view()).movedTo === target);
  expect(await bo.ask('document-create-blank', {})).toMatchObject({ error: REFUSED_COPY['library-moved'] });
  // It arrives from a laptop that was offline during the move.
  await writeSop(path.join(ada.library, 'Plant', 'pump.ostrel'), { title: 'Start the pump slowly', id: ada.id });

  expect(await bo.ask('library-follow-move')).toMatchObject({ ok: true, action: 'adopt', activeRoot: target });
  // Three kinds of late work have to arrive: what Bo saved during his edit, a file added to the
  // old folder after the move, and a newer copy of an SOP that had been moved already.
  for (const [id, title] of [
    [mine.id, 'Mine'],
    [late.id, 'Late'],
    [ada.id, 'Start the pump slowly'],
  ]) {
    expect(await bo.ask('document-load', id)).toMatchObject({ ok: true, title });
  }
  // The newer copy has taken the place of the moved one; a second file beside it would show up
  // here.
  expect(readdirSync(path.join(target, 'Plant'))).toEqual(['pump.ostrel']);
  expect(await bo.ask('document-create-blank', {})).toMatchObject({ ok: true });

  // What has been deleted in the new folder does not come back with the next one who follows.
  rmSync(path.join(target, 'late.ostrel'));
  // Cy still sees the late SOP in the old folder before following, so its absence afterwards comes
  // from the deletion in the new one.
  const cy = await started({ configured: ada.library });
  expect(await cy.ask('document-load', late.id)).toMatchObject({ ok: true });
  expect(await cy.ask('library-follow-move')).toMatchObject({ ok: true, activeRoot: target });
  expect(await cy.ask('document-load', late.id)).toMatchObject({ ok: false });

  // The new folder may be lost one day, and this one be all that is left.
  const dee = await started({ configured: ada.library });
  expect(await dee.ask('document-create-blank', {})).toMatchObject({ error: REFUSED_COPY['library-moved'] });
  // Renaming stands in for a new folder that can no longer be reached. The old one still bears its
  // mark, so writing was refused just before.
  renameSync(target, `${target} away`);
  dee.press(/Cancel/);
  // Cancelling counts as a good answer; the next request then has to find everything still to be
  // decided.
  expect(await dee.ask('library-stay-here')).toEqual({ ok: true, canceled: true });
  dee.press(/Use this folder/);
  expect(await dee.ask('library-stay-here')).toMatchObject({ ok: true, activeRoot: ada.library });
  // Staying has lifted the mark, which is why the blank SOP below is accepted.
  expect(await dee.ask('library-identity-get')).toMatchObject({ movedTo: null });
  expect(await dee.ask('document-create-blank', {})).toMatchObject({ ok: true });
});

// Each row gives the words for `%s` and a way back. The test calls that way twice, first expecting
// a refusal and then success, so it must bear being repeated.
test.each<[string, (ada: Started) => unknown]>([
  ['chosen as its new place', (ada) => ada.changeTo(ada.library, /Move/)],
  [
    'opened by somebody who wants to go on there',
    async (ada) => {
      // This Bo has a working Trash of his own; Ada's replaced one does not affect him.
      const bo = await started({ configured: ada.library });
      bo.press(/Move/);
      return bo.ask('library-stay-here');
    },
  ],
])(
  'a library moves back into its first folder when that is %s, and all that was done since counts',
  async (_, back) => {
    const ada = await started();
    const { id, library, ask } = ada;
    const vat = await writeSop(path.join(library, 'Plant', 'vat.ostrel'), { title: 'Clean the vat' });
    await writeSop(path.join(library, 'Old', 'press.ostrel'), { title: 'Start the press' });
    const target = tempFolder();
    // The working function is saved first, because the next line makes every attempt fail and a
    // later one needs it again for files outside the first folder.
    const { toTrash } = ada.system;
    ada.system.toTrash = () => Promise.reject(new Error('in use'));
    expect(await ada.changeTo(target, /Move/)).toMatchObject({ ok: true, sourceRemoved: false });
    // The drive of the first folder has none.
    ada.system.toTrash = (file) => (file.startsWith(library) ? Promise.reject(new Error('no Trash')) : toTrash(file));

    const { steps } = await ask('document-load', id);
    await ask('document-save', { slug: id, data: { title: 'Start the pump slowly', steps } });
    mkdirSync(path.join(target, 'Hall'));
    // One SOP changes its folder and another is deleted with its folder, so the way back has to
    // carry over moves and deletions as well as new contents.
    renameSync(path.join(target, 'Plant', 'vat.ostrel'), path.join(target, 'Hall', 'vat.ostrel'));
    rmSync(path.join(target, 'Old'), { recursive: true });
    // It comes from a laptop that was offline all the while.
    await writeSop(path.join(library, 'late.ostrel'), { title: 'Late' });

    // Of what the cloud alone holds of the old copy, nobody can tell whether it has changed.
    const old = path.join(library, 'Old');
    // This is the form of name iCloud Drive gives to a file whose contents are not on this
    // computer. The move back must refuse as long as it is there, and the real name is restored
    // before the second try.
    renameSync(path.join(old, 'press.ostrel'), path.join(old, '.press.ostrel.icloud'));
    expect(await back(ada)).toMatchObject({ ok: false, error: expect.stringContaining('partly in the cloud') });
    renameSync(path.join(old, '.press.ostrel.icloud'), path.join(old, 'press.ostrel'));

    // Cy is started before the move back and stays open, so the wait further down shows that a
    // running program notices the vanished mark without a restart.
    const cy = await started({ configured: library });
    expect(await cy.ask('library-identity-get')).toMatchObject({ movedTo: target });
    expect(await back(ada)).toMatchObject({ ok: true, action: 'move', activeRoot: library });
    const sops = globSync('**/*.ostrel', { cwd: library }).sort();
    // Sorting puts capitals before small letters. `Hall/vat.ostrel` follows the move made in the
    // new folder, `late.ostrel` was only ever in the old one, and the deleted `Old/press.ostrel`
    // has not come back.
    expect(sops).toEqual(['Hall/vat.ostrel', 'Plant/pump.ostrel', 'late.ostrel']);
    expect((await readSop(path.join(library, 'Plant', 'pump.ostrel'))).manifest.title).toBe('Start the pump slowly');
    expect(existsSync(path.join(library, 'Old'))).toBe(false);
    await vi.waitUntil(async () => (await cy.ask('library-identity-get')).movedTo === null);
    expect(await cy.ask('document-load', vat.id)).toMatchObject({ ok: true, title: 'Clean the vat' });
    // Never are there two folders to write to.
    expect(existsSync(target) && (await movedTo(target))).not.toBeNull();
  },
);

test('whoever opens a folder that the library has left can go on there, though it has moved twice or was cut off', async () => {
  const ada = await started();
  ada.system.toTrash = () => Promise.reject(new Error('in use'));
  const [second, third] = [tempFolder(), tempFolder()];
  // Two moves in a row leave a chain: the first folder names the second, and the second names the
  // third.
  for (const target of [second, third]) expect(await ada.changeTo(target, /Move/)).toMatchObject({ ok: true });
  await writeSop(path.join(third, 'late.ostrel'), { title: 'Late' });
  const bo = await started({ configured: ada.library });
  bo.press(/Move/);
  expect(await bo.ask('library-stay-here')).toMatchObject({ ok: true, action: 'move', activeRoot: ada.library });
  // The file was put only into the third folder, so its arrival shows that the chain was followed
  // to its end.
  expect(existsSync(path.join(ada.library, 'late.ostrel'))).toBe(true);

  // A kill between the mark and the switch of the next move back leaves two that name each other.
  await writeMovedMark(ada.library, { to: second, copied: new Map() });
  // Following these marks would go round in a circle, so staying has to settle on one of the
  // folders.
  await writeMovedMark(second, { to: ada.library, copied: new Map() });
  const cy = await started({ configured: ada.library });
  expect(await cy.ask('library-stay-here')).toMatchObject({ ok: true, activeRoot: ada.library });
  // The chosen folder has lost its mark, while the other still points to it, so only one of the
  // two is open for writing.
  expect([await movedTo(ada.library), await movedTo(second)]).toEqual([null, ada.library]);
});

test('a new library starts empty with an identity of its own, and leaves the old one alone', async () => {
  const { id, library, ask, changeTo } = await started();
  const first = await ask('library-identity-get');
  // Loaded once before the change, so that the failed load below concerns an SOP this process has
  // already read.
  await ask('document-load', id);
  expect(await changeTo(tempFolder(), /Cancel/)).toEqual({ ok: true, canceled: true });
  expect(await changeTo(tempFolder(), /Create/)).toMatchObject({ action: 'create', created: true });
  expect(await ask('document-load', id)).toMatchObject({ ok: false });
  expect(listOf(fieldsOf((await ask('library-list')).tree).folders)).toEqual([]);
  expect(await ask('library-identity-get')).toMatchObject({
    state: 'ready',
    id: expect.not.stringMatching(textOr(first.id)),
  });

  // Refused although the new library is the active one by now: a folder inside an existing library
  // cannot become a library itself.
  expect(await changeTo(path.join(library, 'Plant'), /Create/)).toMatchObject({ ok: false, verdict: 'inside-library' });
  // Going back adopts the folder as it is, and the first SOP can be loaded again.
  expect(await changeTo(library, /Switch/)).toMatchObject({ action: 'adopt' });
  expect(await ask('document-load', id)).toMatchObject({ ok: true });
});

test('a move whose choice cannot be stored takes its copy back, and writing goes on', async () => {
  const { library, configPath, ask, changeTo } = await started();
  const target = tempFolder();
  // A directory in the place of the configuration file makes storing the choice fail, after the
  // move has done its copying.
  mkdirSync(configPath);
  expect(await changeTo(target, /Move/)).toMatchObject({ ok: false });
  // Nothing of the copy may stay behind in the target.
  expect(readdirSync(target)).toEqual([]);
  expect(await ask('storage-get-location')).toMatchObject({ activeRoot: library });
  expect(await ask('document-create-blank', {})).toMatchObject({ ok: true });
});

test('a move tells how far it is, and when it is cancelled the library stays where it was', async () => {
  const { id, library, page, ask, changeTo, clock } = await started();
  const target = tempFolder();
  // So many files keep the copying going long enough for the cancel to come in the middle of it.
  putFiles(library, Object.fromEntries(Array.from({ length: 3000 }, (_, at) => [`notes/${at}.txt`, `${at}`])));
  const progress = () => page.sent.filter(([event]) => event === 'library-move-progress').map(([, news]) => news);
  // Not awaited here, because the test has to cancel while the request is still open.
  const moving = changeTo(target, /Move/);
  const isCopying = () => progress().some((news) => fieldsOf(news).phase === 'copying');
  // Each check first moves the fake clock on by 250, since progress depends on that clock and
  // would not come by waiting alone.
  await vi.waitUntil(() => clock.advance(250).then(isCopying));
  expect(await ask('library-move-cancel')).toEqual({ ok: true });

  expect(await moving).toEqual({ ok: true, canceled: true });
  // Null is the last word on a move and tells the page that there is no progress left to show.
  expect(progress().at(-1)).toBeNull();
  expect(readdirSync(target)).toEqual([]);
  expect(await ask('storage-get-location')).toMatchObject({ activeRoot: library });
  expect(await ask('document-load', id)).toMatchObject({ ok: true });
  expect(await ask('document-create-blank', {})).toMatchObject({ ok: true });
});

test('the next start takes back what a killed move had copied', async () => {
  // A file that was there before the move and is not in its journal; taking the copy back must
  // leave it alone.
  const halfMoved = tempFolder({ 'theirs.txt': '' });
  const { id, ask } = await started({ halfMoved });
  // The copy may still be there when `main` returns, so its removal is waited for.
  await vi.waitUntil(() => !existsSync(path.join(halfMoved, 'Plant')));
  expect(readdirSync(halfMoved)).toEqual(['theirs.txt']);
  expect(await ask('document-load', id)).toMatchObject({ ok: true });
});

test('a library whose folder was renamed is found again, with its favourites', async () => {
  const { id, library, ask, changeTo } = await started();
  await ask('favorites-add', { rel: 'Plant' });
  const renamed = `${library} 手順`;
  renameSync(library, renamed);
  // The old path no longer exists, and the error has to speak of a renamed folder instead of
  // showing an empty list.
  expect(await ask('library-list')).toMatchObject({ ok: false, error: expect.stringContaining('renamed') });
  expect(await changeTo(renamed, /Switch/)).toMatchObject({ ok: true, action: 'adopt' });
  expect(await ask('document-load', id)).toMatchObject({ ok: true });
  // Favourites are kept relative to the library, so `Plant` still fits under the new name.
  expect(await ask('favorites-list')).toMatchObject({ favorites: [{ rel: 'Plant' }] });
});

test('whoever’s drive is dead can settle for the default folder', async () => {
  const gone = tempFolder();
  // The configured path has to exist once to get a name, and then be gone before the start.
  rmSync(gone, { recursive: true });
  const { library, configPath, ask, changeTo } = await started({ configured: gone });
  // The pattern is not meant to match a button: the action is "unchanged", yet the choice is
  // stored, as the last line checks by finding the default folder in place of the dead one.
  expect(await changeTo(library, /none/)).toMatchObject({ action: 'unchanged' });
  expect(await ask('storage-get-location')).toMatchObject({ available: true });
  expect(readStorageConfig(configPath)).toEqual({ root: library });
});
