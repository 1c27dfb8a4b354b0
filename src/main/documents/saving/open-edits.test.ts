/*
 * Runs whole edits against a room with a real library folder: begin, autosaves, then Cancel, end
 * or a restart. The tests compare the packages on disk afterwards, since an answer alone would not
 * show a file that was overwritten or a rescued copy that came back. `editing` opens a SOP whose
 * text is "first" and begins the edit; the helpers it returns share one `view`, which moves on
 * with each successful save or reload. Faults and colleagues are brought in through the
 * `onFileCall` hook or through a second room on the same home.
 */
import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startRoom, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { placesPackage, sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';

async function editing() {
  const scene = await sopInRoom();
  const { room, id } = scene;
  // Held here and not handed out, so that `type` and `reload` go on from the same state, as one
  // page would.
  let { view } = scene;
  await room.ask('document-edit-begin', { slug: id });
  return {
    ...scene,
    cancel: (check = false) => room.ask('document-edit-cancel', { slug: id, check }),
    /** An autosave, and the read that follows it. */
    async type(text: string) {
      const reply = await room.save(view, { steps: stepsSaying(text) });
      // When the save went into a kept copy, `reply.id` is the copy's, and later typing goes
      // there. A failed save leaves the view as it was.
      if (reply.ok && reply.id) view = await room.open(reply.id);
    },
    async reload() {
      view = await room.open(view.id ?? id);
      return view.id;
    },
    // The edit still reaches the working folder, but no package can be written, which leaves
    // unsealed edits behind.
    failSaves() {
      room.set.onFileCall = failWith('ENOSPC', startsPackage);
    },
  };
}

type Editing = Awaited<ReturnType<typeof editing>>;

test('Cancel puts back the bytes from before the first autosave, and nothing returns later', async () => {
  const { type, cancel, file, reload, restart } = await editing();
  const before = readFileSync(file);
  // Nothing has been saved yet, so there is nothing to undo. A check also leaves the edit open for
  // the calls below.
  expect(await cancel(true)).toEqual({ ok: true, changed: false });
  await type('one');
  await type('two');
  expect(await cancel(true)).toEqual({ ok: true, changed: true });
  // The check before this line must have put nothing back.
  expect(readFileSync(file)).not.toEqual(before);

  expect(await cancel()).toEqual({ ok: true, changed: true, restored: true });
  expect(readFileSync(file)).toEqual(before);
  await reload();
  // The whole library is compared, so an edit that the rescue brought back at the restart would
  // show as a second file.
  expect(await textsIn((await restart()).root)).toEqual({ 'guide.ostrel': ['first'] });
});

test('after Cancel, the pictures that the reader goes on showing are there', async () => {
  const { room, id, view } = await sopInRoom({ steps: [{ instruction: 'first', picture: pngPicture() }] });
  // The path comes from the view opened before the edit. The reader falls back on that view after
  // Cancel, so giving up the working copy must not take the file with it.
  const picture = view.steps[0]?.frame_path ?? '';
  await room.ask('document-edit-begin', { slug: id });
  await room.save(view, { steps: stepsSaying('one') });
  expect(await room.ask('document-edit-cancel', { slug: id })).toMatchObject({ restored: true });
  expect(existsSync(picture)).toBe(true);
});

test('once an edit has ended, nothing is left of a picture that it has covered', async () => {
  const { room, id, view } = await sopInRoom({
    steps: ['one', 'two'].map((instruction) => ({ instruction, picture: pngPicture() })),
  });
  // The first picture is about to be replaced by a covered one; the second stays in use and shows
  // that the tidying removes no more than it should.
  const [clear, other] = view.steps.map((step) => step.frame_path);
  await room.ask('document-edit-begin', { slug: id });
  const image_data = `data:image/png;base64,${pngPicture(9).toString('base64')}`;
  const steps = view.steps.map((step, at) => (at === 0 ? { ...step, image_data, blurred: true } : step));
  expect(await room.save(view, { steps: steps.map((step) => ({ ...step, orig_step_num: 0 })) })).toMatchObject({
    ok: true,
  });
  // The save succeeded, so ending the edit keeps the working folder and removes just those
  // pictures that its manifest no longer names.
  await room.ask('document-edit-end', { slug: id });
  expect([clear, other].map((file) => existsSync(file ?? ''))).toEqual([false, true]);
});

test('Cancel follows a file that was renamed between Edit and the first autosave', async () => {
  const { room, type, cancel, file } = await editing();
  // The snapshot was armed with the old path. Cancel has to write to the new one, or
  // "guide.ostrel" would come back beside "manual.ostrel".
  renameSync(file, file.replace('guide', 'manual'));
  await type('one');
  expect(await cancel()).toEqual({ ok: true, changed: true, restored: true });
  expect(await textsIn(room.root)).toEqual({ 'manual.ostrel': ['first'] });
});

/**
 * A second room on the same home works in the same library but is another user, so this is a real
 * save and not a file set down by hand.
 */
async function colleagueSaves({ home, id }: Editing) {
  const bo = await startRoom({ home, user: 'Bo' });
  await bo.save(await bo.open(id), { overview: 'Bo was here' });
}

// Each row stops Cancel at another condition. The three colleague rows differ in what our baseline
// says: in the first it no longer matches the file, in the second it comes from a read and not
// from a save, and in the third our own save is the last one, so that only the state the session
// opened with still tells of theirs.
test.each<[reason: string, when: string, happen: (scene: Editing) => unknown]>([
  ['changed-elsewhere', 'a colleague saved', colleagueSaves],
  ['changed-elsewhere', 'their save was read', (scene) => colleagueSaves(scene).then(scene.reload)],
  [
    'changed-elsewhere',
    'we typed on after their save',
    (scene) =>
      colleagueSaves(scene)
        .then(scene.reload)
        .then(() => scene.type('two')),
  ],
  ['kept-copy', 'the edit went into a copy', (scene) => colleagueSaves(scene).then(() => scene.type('two'))],
  ['gone', 'the file was deleted', ({ file }) => rmSync(file)],
  ['no-snapshot', 'the copy is lost', ({ room }) => rmSync(`${room.workingDir}/edit-snapshots`, { recursive: true })],
  ['refused', 'the role was lowered', ({ room }) => Object.assign(room.set, { role: 'reader' })],
])('Cancel answers %s when %s, and undoes nothing', async (reason, _when, happen) => {
  const scene = await editing();
  await scene.type('one');
  await happen(scene);
  // Read after the event, so that the comparison covers what Cancel did and not what the colleague
  // or the deletion did.
  const before = await textsIn(scene.room.root);
  expect(await scene.cancel()).toEqual({ ok: false, reason });
  expect(await textsIn(scene.room.root)).toEqual(before);
});

test('a failed Cancel can be tried again; one that meets a new file gives way', async () => {
  const { room, type, cancel, theirsArrives } = await editing();
  await type('one');
  // The failure comes while the package is put in place. `putBack` then returns before it drops
  // the snapshot or the working copy, which is what makes a second try possible.
  room.set.onFileCall = failWith('EIO', placesPackage);
  expect(await cancel()).toEqual({ ok: false, reason: 'write-failed' });
  // Their file arrives after Cancel has compared signatures, so only the signature expected by
  // `replacePackage` can still notice it.
  room.set.onFileCall = (call) => startsPackage(call) && theirsArrives();
  expect(await cancel()).toEqual({ ok: false, reason: 'changed-elsewhere' });
  expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['theirs'] });
});

test('a later edit of a kept copy can be cancelled', async () => {
  const { room, id, view, theirsArrives } = await editing();
  await theirsArrives();
  const forked = await room.save(view, { steps: stepsSaying('kept') });
  // Ending under the first token clears the link to the copy. While that link stands, beginning an
  // edit of the copy takes no snapshot and answers "no-file".
  await room.ask('document-edit-end', { slug: id });

  const slug = (forked.ok && forked.id) || '';
  await room.ask('document-edit-begin', { slug });
  await room.save(await room.open(slug), { steps: stepsSaying('regretted') });
  expect(await room.ask('document-edit-cancel', { slug })).toMatchObject({ restored: true });
  expect(await textsIn(room.root)).toMatchObject({ 'guide_01.ostrel': ['kept'] });
});

// The flag says whether the unsaved text is back after a restart. It must be gone when the user
// gave it up, and must return when the page or the program died without anybody deciding.
test.each<[string, (scene: Editing) => Promise<unknown>, boolean]>([
  ['the edit was ended', ({ room, id }) => room.ask('document-edit-end', { slug: id }), false],
  ['the user quit and gave them up', ({ room }) => room.documents.discardOpenEdits(), false],
  [
    'the reader opened the SOP just before the edit was ended',
    ({ room, id, reload }) => reload().then(() => room.ask('document-edit-end', { slug: id })),
    false,
  ],
  [
    'the page died, and the SOP was edited again',
    async ({ room, reload }) => {
      // The reload sets the unsaved edits aside. They are older than the edit that begins next, so
      // ending that one must not delete them.
      const slug = await reload();
      await room.ask('document-edit-begin', { slug });
      await room.ask('document-edit-end', { slug });
    },
    true,
  ],
  [
    'the page died, and its successor gave up edits of its own',
    async ({ room }) => {
      // Forgetting empties the set of open edits, so the discard that follows finds none to end
      // and the files stay for the rescue.
      room.documents.forgetOpenEdits();
      await room.documents.discardOpenEdits();
    },
    true,
  ],
  ['the program died', async () => {}, true],
])('edits that could not be saved, after %s', async (_how, leave, comeBack) => {
  for (const inKeptCopy of [false, true]) {
    const scene = await editing();
    // With their file in place before the first autosave, "saved" already goes into a copy, and
    // ending the edit has to tidy up under the copy's id too.
    if (inKeptCopy) await scene.theirsArrives();
    await scene.type('saved');
    scene.failSaves();
    await scene.type('unsaved');
    await leave(scene);
    const texts = Object.values(await textsIn((await scene.restart()).root)).flat();
    expect([texts.includes('saved'), texts.includes('unsaved')]).toEqual([true, comeBack]);
  }
});

test('the copy that added content went into is edited and cancelled like any SOP', async () => {
  const { room, id, file, theirsArrives } = await sopInRoom();
  const seen = (await room.packages.readManifest(file)) ?? {};
  room.set.onFileCall = async (call) => {
    if (!startsPackage(call)) return;
    // Cleared first, so that their file arrives once, in the middle of our write.
    room.set.onFileCall = undefined;
    await theirsArrives();
  };
  const change = async (doc: StoredManifest) => ({ ...doc, title: 'With more', updated_at: new Date().toISOString() });
  const adding = { token: id, seen, binding: await room.documents.draftState(id), context: 'merge', change };
  const outcome = await room.documents.changeContent(adding);
  const copyId = outcome.ok && outcome.forked ? outcome.id : '';

  const copy = await room.open(copyId);
  // This would answer "no-file" if adding content had left the copy marked as the continuation of
  // an open edit.
  expect(await room.ask('document-edit-begin', { slug: copyId })).toEqual({ ok: true });
  await room.save(copy, { steps: stepsSaying('typed') });
  expect(await room.ask('document-edit-cancel', { slug: copyId, check: false })).toMatchObject({ restored: true });
  expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['theirs'], 'with_more.ostrel': ['first'] });
});
