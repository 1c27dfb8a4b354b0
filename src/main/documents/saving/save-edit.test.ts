/*
 * Saves edits into a real library folder and checks both the reply and the packages that are left.
 * Most tests open a SOP through `sopInRoom`, let something happen to its file, its folder or the
 * user's role, and then save the view from before. The outcome is one of three: the package is
 * replaced, the edit is kept beside it as a copy, or the save is refused with the old bytes
 * intact. What happens in the middle of a save is brought in through `onFileCall`, which stays set
 * until a test clears it.
 */
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { sopsIn, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { LATER, placesPackage, sopInRoom, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { pngPicture, readSop, SOP_TIME, writeSop, writeZip } from '../../../../test/support/sop-package.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { type FileWatcher, failWith, systemError } from '../../../../test/support/watched-files.ts';
import { allDocs } from '../../../shared/listing.ts';
import { BUSY_MESSAGE, READONLY_MESSAGE } from '../../kit/busy-retry.ts';
import { DISK_FULL } from '../../kit/disk-sentences.ts';
import { libraryCopyToken } from '../../library/find-package.ts';
import { FOLDER_GONE } from '../../storage/storage-root.ts';
import { KEPT_DIVERGED_CHANGE } from './fork.ts';
import { SEAL_REFUSED_COPY } from './verdict.ts';

type Scene = Awaited<ReturnType<typeof sopInRoom>>;

const MINE = { steps: stepsSaying('mine') };

describe('what happened to the package while it was open', () => {
  // None of these changes what the SOP says, so the save must find the file again and replace it
  // without making a copy.
  const HARMLESS: Record<string, (scene: Scene) => unknown> = {
    nothing: () => {},
    'a sync client touched it': ({ file }) => utimesSync(file, 1000, 1000),
    'it was renamed': ({ file }) => renameSync(file, file.replace('guide', 'manual')),
    'it was moved just after another miss of the index': async ({ file, room }) => {
      // The unknown id makes the index miss just before the move. The save's own miss then follows
      // at once and must still lead to the file's new place.
      await room.ask('document-load', 'unknown');
      mkdirSync(path.join(room.root, 'Team'));
      renameSync(file, path.join(room.root, 'Team', 'guide.ostrel'));
    },
  };
  test.each(Object.entries(HARMLESS))('%s: the save goes over it', async (_name, happen) => {
    const scene = await sopInRoom();
    await happen(scene);
    const reply = await scene.room.save(scene.view, MINE);
    // `others` has to be empty: a second package would mean that the save had made a copy.
    const [only, ...others] = await sopsIn(scene.room.root);
    expect(reply).toEqual({
      ok: true,
      id: scene.id,
      step_count: 1,
      savedUpdatedAt: only?.manifest.updated_at,
      record: expect.objectContaining({ updated_at: only?.manifest.updated_at }),
    });
    expect([only?.manifest.steps[0]?.instruction, others]).toEqual(['mine', []]);
  });

  // Each row names the reason that a refused save reports as `notSealed`, whether trying again may
  // help, and the event itself. Two tests share the table: one may add a copy, the other may not.
  const HARMFUL: [reason: string, retryable: boolean, happen: (scene: Scene) => unknown][] = [
    ['updated-at-moved', false, (scene) => scene.theirsArrives()],
    ['stamped', false, (scene) => scene.theirsArrives({ updated_at: SOP_TIME, manifest_rev: 1 })],
    ['manifest-unreadable', true, ({ file }) => writeZip(file, { 'manifest.json': '{' })],
    ['source-missing', true, ({ file }) => rmSync(file)],
    [
      'different-document',
      false,
      async ({ theirsArrives, id, room }) => {
        // The same path now holds another document, the successor of the one that was opened.
        await theirsArrives({ id: 'next-version', lineage_id: id, parent_version_id: id });
        await room.library.index.refresh();
      },
    ],
    [
      'editor-behind',
      false,
      async ({ theirsArrives, id, room }) => {
        await theirsArrives();
        // Reading their version brings the working copy up to date, while the save below still
        // sends the older view. The package and the working copy agree, and only the page is
        // behind.
        await room.open(id);
      },
    ],
    [
      'no-baseline',
      true,
      ({ room, inWorkingArea }) =>
        rmSync(path.join(room.workingDir, '_open', ...inWorkingArea('_open'), '.ostrel-baseline.json')),
    ],
  ];
  // Null stands for a missing file, so that "was not there" can be compared like any content.
  const bytesOf = (file: string) => (existsSync(file) ? readFileSync(file) : null);

  test.each(HARMFUL)('%s: the edit is kept beside it', async (reason, _retryable, happen) => {
    const scene = await sopInRoom();
    await happen(scene);
    const theirs = bytesOf(scene.file);
    const reply = await scene.room.save(scene.view, MINE);
    // Narrows the reply for the lines below and shows it whole if no copy was made.
    if (!reply.ok || !reply.forked) throw new Error(JSON.stringify(reply));

    const copy = await scene.room.open(reply.id);
    expect(copy).toMatchObject({ slug: reply.slug, updated_at: reply.savedUpdatedAt, steps: MINE.steps });
    expect(copy).toMatchObject({ lineage_id: scene.id, parent_version_id: scene.id });
    // When the source is missing its name is free and the copy may take it, so there the path need
    // not stay empty.
    if (reason !== 'source-missing') expect(bytesOf(scene.file)).toEqual(theirs);
  });

  test.each(HARMFUL)('%s: without the right to add a copy the save is refused', async (reason, retryable, happen) => {
    const scene = await sopInRoom();
    await happen(scene);
    const theirs = bytesOf(scene.file);
    // The role is lowered after the write guard has let the save through.
    scene.room.set.onFileCall = ({ writes }) => {
      // The first write comes after the guard, so the role falls between the permission to save
      // and the decision to make a copy.
      if (writes) scene.room.set.role = 'contributor';
    };
    const reply = await scene.room.save(scene.view, MINE);
    // No copy is allowed and the package must not be overwritten, so the reason reaches the caller
    // instead of a new file.
    expect(reply).toEqual({ ok: false, notSealed: reason, retryable, error: SEAL_REFUSED_COPY.changed });
    expect(bytesOf(scene.file)).toEqual(theirs);
  });

  test('half of a file is waited for, not set aside', async () => {
    const { room, view, file } = await sopInRoom();
    const whole = readFileSync(file);
    // A hundred bytes are no complete package. It may be still on its way, so the save asks for
    // another try and makes no copy.
    putFiles(room.root, { 'guide.ostrel': whole.subarray(0, 100) });
    const refusal = { ok: false, notSealed: 'syncing', retryable: true, error: SEAL_REFUSED_COPY.syncing };
    expect(await room.save(view, MINE)).toEqual(refusal);

    putFiles(room.root, { 'guide.ostrel': whole });
    // The same view is saved again and goes over the whole file: the refused try has not marked
    // the SOP as changed.
    await room.save(view, MINE);
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['mine'] });
  });

  test('a deleted folder does not come back: the copy goes to the one above', async () => {
    const { room, view, file } = await sopInRoom({}, 'Team/Old/guide.ostrel');
    // The folder goes together with its file. The save must neither make "Old" again nor lose the
    // edit.
    rmSync(path.dirname(file), { recursive: true });
    expect(await room.save(view, MINE)).toMatchObject({ ok: true, forked: true });
    expect(await textsIn(room.root)).toEqual({ [path.join('Team', 'guide.ostrel')]: ['mine'] });
  });
});

describe('between the verdict and the rename', () => {
  // Makes the rename fail as busy three times and lets the event happen during the third try, long
  // after the save has decided to replace the file. The fourth try is let through, so a save that
  // did not look again before each one would act on an outdated decision.
  async function saveWhileBusy(scene: Scene, meanwhile: () => unknown) {
    let tries = 0;
    scene.room.set.onFileCall = async (call) => {
      // Because of the short circuit, only calls that place a package are counted.
      if (!placesPackage(call) || ++tries > 3) return;
      if (tries === 3) await meanwhile();
      throw systemError('EBUSY');
    };
    return scene.room.save(scene.view, MINE);
  }

  test('a file that arrives survives', async () => {
    const scene = await sopInRoom();
    expect(await saveWhileBusy(scene, scene.theirsArrives)).toMatchObject({ ok: true, forked: true });
    // Their file keeps its name, and ours gets the next free one.
    expect(await textsIn(scene.room.root)).toEqual({ 'guide.ostrel': ['theirs'], 'guide_01.ostrel': ['mine'] });
  });

  test('a folder that is renamed is followed', async () => {
    const scene = await sopInRoom({}, 'Old/guide.ostrel');
    // The parent folder is renamed and the SOP keeps its id, so the save should end in the new
    // folder and not as a copy.
    const rename = () => renameSync(path.dirname(scene.file), path.join(scene.room.root, 'New'));
    expect(await saveWhileBusy(scene, rename)).toMatchObject({ ok: true, id: scene.id });
    expect(await textsIn(scene.room.root)).toEqual({ [path.join('New', 'guide.ostrel')]: ['mine'] });
  });

  test('a name that is taken at the last moment is left to its owner', async () => {
    const { room, view, theirsArrives } = await sopInRoom();
    await theirsArrives();
    room.set.onFileCall = async (call) => {
      // The name "guide_01" was free when it was chosen and is taken just before the rename. The
      // copy has to go on to "guide_02" and must not replace the file that arrived.
      if (placesPackage(call) && call.to.endsWith('_01.ostrel')) await writeSop(call.to, { steps: ['synced'] });
    };
    expect(await room.save(view, MINE)).toMatchObject({ ok: true, slug: 'guide_02' });
    expect(await textsIn(room.root)).toMatchObject({ 'guide_01.ostrel': ['synced'], 'guide_02.ostrel': ['mine'] });
  });
});

describe('a disk that will not take the save', () => {
  // The faults strike at different moments: while the working copy is written, when a package is
  // started, and when it is put in place. The sentence is only a part of the expected message.
  const FAULTS: [name: string, sentence: string, fault: FileWatcher][] = [
    ['full under the working copy', DISK_FULL, failWith('ENOSPC', ({ writes, name }) => writes && name === 'open')],
    ['full under the library', DISK_FULL, failWith('ENOSPC', startsPackage)],
    ['read-only', READONLY_MESSAGE, failWith('EROFS', startsPackage)],
    ['held for good', BUSY_MESSAGE, failWith('EBUSY', placesPackage)],
    ['failing', 'The SOP’s file couldn’t be written.', failWith('EIO', placesPackage)],
  ];
  test.each(FAULTS)('%s: a plain sentence, the old file, and the next try works', async (_name, sentence, fault) => {
    const { room, view, file, home } = await sopInRoom();
    const before = readFileSync(file);
    room.set.onFileCall = fault;
    const reply = await room.save(view, MINE);
    expect(reply).toEqual({ ok: false, error: expect.stringContaining(sentence) });
    // A user should see neither an error code such as ENOSPC nor the name of the folder on this
    // machine.
    expect(JSON.stringify(reply)).not.toMatch(new RegExp(`E[A-Z]{2,}|${path.basename(home)}`));
    expect(readFileSync(file)).toEqual(before);
    // A half-written temporary file would stay in a shared folder for everybody to see.
    expect(readdirSync(home, { recursive: true }).filter((name) => name.includes('.tmp.'))).toEqual([]);

    room.set.onFileCall = undefined;
    // The view is still the one from before the failure. If the failed try had moved the baseline
    // on, this save would end in a copy.
    await room.save(view, MINE);
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['mine'] });
  });

  test('a library that is away is not made again, and takes the save when it is back', async () => {
    const { room, view } = await sopInRoom();
    renameSync(room.root, `${room.root}-away`);
    expect(await room.save(view, MINE)).toEqual({ ok: false, retryable: true, error: FOLDER_GONE });
    // Making the root again would put an empty folder where the real library belongs, and the SOP
    // would be saved away from the others.
    expect(existsSync(room.root)).toBe(false);

    renameSync(`${room.root}-away`, room.root);
    await room.save(view, MINE);
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['mine'] });
  });

  test('a file that somebody has made read-only is left alone, although its folder would let it be replaced', async () => {
    const { room, view, file } = await sopInRoom();
    // On POSIX systems a rename over a file needs the right to write in its folder, not in the
    // file, so the save has to look at the file's own mode.
    chmodSync(file, 0o444);
    expect(await room.save(view, MINE)).toEqual({ ok: false, error: expect.stringContaining('file is read-only') });
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['first'] });

    chmodSync(file, 0o644);
    await room.save(view, MINE);
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['mine'] });
  });

  test('a failed copy leaves no trace of itself in the SOP', async () => {
    const { room, view, id, file, theirsArrives } = await sopInRoom();
    const original = readFileSync(file);
    await theirsArrives();
    room.set.onFileCall = failWith('ENOSPC', startsPackage);
    const failed = { ok: false, error: expect.stringContaining('could not be saved separately') };
    // Twice, because the first failure must not change what the second try finds, such as the id
    // or the version in the working folder.
    expect([await room.save(view, MINE), await room.save(view, MINE)]).toEqual([failed, failed]);

    room.set.onFileCall = undefined;
    // With the opened bytes back, the save goes in place. An id, marker or changelog entry left
    // over from the failed copies would now end up in the SOP itself.
    putFiles(room.root, { 'guide.ostrel': original });
    await room.save(view, MINE);
    const { manifest } = await readSop(file);
    expect([manifest.id, manifest.kept_copy, manifest.changelog]).toEqual([id, undefined, undefined]);
  });
});

test('a save writes only the picture that it brings, and answers what opening the SOP would', async () => {
  const { room, view, id } = await sopInRoom({ steps: [{ picture: pngPicture(8) }, { picture: pngPicture(9) }] });
  const written = new Set<string>();
  // Collects the names of the pictures that are written, wherever they go. Reads are left out.
  room.set.onFileCall = ({ file, writes }) => {
    const [, name] = /(\w+)\.png/.exec(file) ?? [];
    if (writes && name) written.add(name);
  };
  const photo = { replaces_photo: true, image_data: `data:image/png;base64,${pngPicture(10).toString('base64')}` };
  const [first, ...others] = view.steps;
  const brought = await room.save(view, { steps: [{ ...first, ...photo }, ...others] });
  // One new picture came with the save, so the other one must not be written again.
  expect([...written]).toEqual([expect.stringMatching(/^edited_/)]);

  written.clear();
  if (!brought.ok || !brought.record) throw new Error('not saved');
  // Goes on from the returned record without opening the SOP again. The record must therefore be
  // complete, which the last line compares with a real opening.
  const typed = await room.save(brought.record, { overview: 'More.' });
  expect([...written]).toEqual([]);
  expect(typed).toMatchObject({ record: await room.open(id) });
});

describe('kept copies', () => {
  test('say who made them and from what, and take the rest of the edit', async () => {
    const { room, view, id, theirsArrives } = await sopInRoom({ steps: [{ picture: pngPicture() }], manifest_rev: 3 });
    await theirsArrives();
    const first = await room.save(view, { overview: 'one' });
    if (!first.ok || !first.savedUpdatedAt) throw new Error('not saved');
    // The page has not read the copy yet: it still sends the original's id, with the new time. The
    // save must find its way to the copy and not make a second one.
    const second = await room.save({ ...view, updated_at: first.savedUpdatedAt }, { overview: 'two' });
    expect(second).toMatchObject({ ok: true, id: first.id });

    const [theirs, copy, ...others] = await sopsIn(room.root);
    expect([theirs?.manifest.updated_at, others, copy?.pictures.size]).toEqual([LATER, [], 1]);
    // The opened package counts as sequence 1, so the copy is 2. The revision and the time are
    // those of the opened package, not of their later one. A single changelog entry shows that the
    // second save added none.
    expect(copy?.manifest).toMatchObject({
      overview: 'two',
      kept_copy: { of: id, from: 'Ann' },
      version_seq: 2,
      parent_manifest_rev: 3,
      parent_opened_updated_at: SOP_TIME,
      changelog: [{ change: KEPT_DIVERGED_CHANGE, version_id: first.id, date: expect.stringMatching(/^2026-03-0/) }],
    });
  });

  test('that vanish before the page has read them are made again, also after a failed try', async () => {
    const { room, view, theirsArrives } = await sopInRoom({ steps: [{ picture: pngPicture() }] });
    await theirsArrives();
    const first = await room.save(view, { overview: 'one' });
    if (!first.ok || !first.forked || !first.savedUpdatedAt) throw new Error('no copy');
    // The copy's package is gone while the page still refers to it, so its content now exists only
    // in the working folder.
    rmSync(path.join(room.root, `${first.slug}.ostrel`));

    const typeOn = () =>
      room.save({ ...view, id: first.id, updated_at: first.savedUpdatedAt ?? '' }, { overview: 'two' });
    room.set.onFileCall = failWith('ENOSPC', startsPackage);
    // This try fails on purpose. It must not use up the knowledge that the copy has to be made
    // again.
    await typeOn();
    room.set.onFileCall = undefined;
    expect(await typeOn()).toMatchObject({ ok: true, forked: true });
    const [theirs, copy] = await sopsIn(room.root);
    // The picture has to survive as well, although the page sends no image data with this edit.
    expect([theirs?.manifest.updated_at, copy?.manifest.overview, copy?.pictures.size]).toEqual([LATER, 'two', 1]);
  });

  // The flag says whether the index is refreshed while the original is away. In the second row it
  // then has no current path but still remembers the last one, which is enough to keep the copy a
  // copy.
  test.each<[string, boolean, (file: string) => void]>([
    ['half synced', true, (file) => truncateSync(file, 100)],
    ['away for a moment', true, (file) => rmSync(file)],
    ['just being moved', false, (file) => rmSync(file)],
  ])('do not take the place of an original that is %s', async (_how, isNoticed, goAway) => {
    const { room, view, file, theirsArrives } = await sopInRoom();
    await theirsArrives();
    const forked = await room.save(view, MINE);
    const whole = readFileSync(file);
    const copy = await room.open((forked.ok && forked.id) || '');
    goAway(file);
    if (isNoticed) await room.library.index.refresh();
    await room.save(copy);
    // The original comes back as it was. Had the copy lost its marker meanwhile, two packages
    // would now both claim to be the SOP.
    writeFileSync(file, whole);
    expect((await sopsIn(room.root)).map(({ manifest }) => Boolean(manifest.kept_copy))).toEqual([false, true]);
  });

  test('lose their marker at the first save after the original is gone', async () => {
    const { room, view, id, theirsArrives } = await sopInRoom();
    await theirsArrives();
    const forked = await room.save(view, MINE);
    // A deletion through the program is final, unlike a file that is merely missing, so nothing is
    // expected to come back.
    await room.ask('document-delete', id);
    await room.save(await room.open((forked.ok && forked.id) || ''));
    // The marker is set to null and not left out, so a plain check for undefined would not find
    // it.
    expect((await sopsIn(room.root)).map(({ manifest }) => manifest.kept_copy)).toEqual([null]);
  });
});

describe('drafts', () => {
  const isPending = async (file: string) => (await readSop(file)).manifest.version_pending;

  // A later version still needs its change text, so the wish to finalise is passed over and the
  // save itself goes through.
  test('a first version is finalised by the save that asks for it, a later one is not', async () => {
    const first = await sopInRoom({ version_pending: true });
    expect(await first.room.save(first.view, {}, { finalize: true })).toMatchObject({ finalized: true });
    const later = await sopInRoom({ version_pending: true, parent_version_id: 'before' });
    expect(await later.room.save(later.view, {}, { finalize: true })).not.toHaveProperty('finalized');
    expect([await isPending(first.file), await isPending(later.file)]).toEqual([false, true]);
  });

  test('a finalising save that failed does not make the next autosave publish', async () => {
    const { room, view, file } = await sopInRoom({ version_pending: true });
    room.set.onFileCall = failWith('ENOSPC', startsPackage);
    await room.save(view, MINE, { finalize: true });
    room.set.onFileCall = undefined;
    // This save does not ask to finalise. If the failed one had left its wish in the working
    // folder, an autosave would publish the draft.
    expect(await room.save(view, MINE)).toMatchObject({ ok: true });
    expect(await isPending(file)).toBe(true);
  });

  test("a working copy takes over our own stamp afterwards, but never a colleague's save with it", async () => {
    const { room, view, id, file, theirsArrives } = await sopInRoom();
    await room.packages.stampManifest(file, () => ({ parent_version_id: 'before' }));
    // The stamp changed the file under the open SOP. Taking it over lets the next save go in
    // place, although `view` is from before the stamp.
    expect(await room.documents.refreshAfterOwnStamp(id, file)).toBe(true);
    expect(await room.save(view, MINE)).toMatchObject({ ok: true, id });
    expect((await readSop(file)).manifest).toMatchObject({ parent_version_id: 'before', manifest_rev: 1 });

    const saved = await room.open(id);
    await theirsArrives();
    // Here the file holds a colleague's content and not just a stamp of ours. Taking it over would
    // let the next save replace their work, so the answer is false and the edit goes into a copy.
    expect(await room.documents.refreshAfterOwnStamp(id, file)).toBe(false);
    expect(await room.save(saved, MINE)).toMatchObject({ ok: true, forked: true });
  });

  test('our own finalising does not turn the next edit into a copy', async () => {
    const { room, view, id, file } = await sopInRoom({ version_pending: true });
    const finalize = () => room.ask('document-finalize-version', { token: id });
    // The second call finds nothing pending and writes nothing, which is a success with
    // `finalized: false`.
    expect([await finalize(), await finalize()]).toMatchObject([{ finalized: true }, { finalized: false }]);
    await room.save(view, MINE);
    expect([await textsIn(room.root), await isPending(file)]).toEqual([{ 'guide.ostrel': ['mine'] }, false]);
  });

  test('a contributor saves a draft, but not one that was published while the save waited', async () => {
    const { room, view, id, theirsArrives } = await sopInRoom({ version_pending: true });
    room.set.role = 'contributor';
    expect(await room.save(view, MINE, { finalize: true })).not.toHaveProperty('finalized');
    const saved = await room.open(id);
    expect(saved).toMatchObject({ version_pending: true, steps: MINE.steps });

    room.set.onFileCall = async ({ writes }) => {
      if (!writes) return;
      room.set.onFileCall = undefined;
      // The published file carries the time that we opened, so the pending flag is the difference
      // that counts. A contributor may neither replace it nor add a copy, and the save is refused.
      await theirsArrives({ updated_at: saved.updated_at, version_pending: false });
    };
    expect(await room.save(saved, MINE)).toMatchObject({ ok: false, notSealed: 'changed', retryable: false });
    expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['theirs'] });
  });

  test.each([
    ['established', {}],
    ['draft', { version_pending: true }],
    ['live-draft', { version_pending: true, parent_version_id: 'before' }],
  ])('the state %s is bound to its file', async (state, draft) => {
    const { room, id, file } = await sopInRoom(draft);
    expect(await room.documents.draftState(id)).toEqual({ state, path: file });
  });

  test('a draft that is not the current version, and a bad token, are unknown', async () => {
    const { room, id } = await sopInRoom({ version_pending: true });
    // A successor in the same lineage makes the first SOP an older version. Although it is still
    // pending, it is no longer reported as a draft.
    await writeSop(path.join(room.root, 'next.ostrel'), {
      lineage_id: id,
      parent_version_id: id,
      version_pending: true,
    });
    await room.library.index.refresh();
    for (const token of [id, '../x', 5]) {
      expect(await room.documents.draftState(token)).toEqual({ state: 'unknown', path: null });
    }
  });
});

test('a copy that somebody writes in stays one, until the SOP itself has gone', async () => {
  const { room, id, file } = await sopInRoom();
  // Both files now hold the same id, so the copy can only be opened by a token made from its
  // folder and name.
  copyFileSync(file, file.replace('guide', 'put away'));
  const slug = libraryCopyToken('', 'put away');
  async function copies() {
    await room.library.index.refresh();
    return allDocs((await room.library.getLibrary()).tree).flatMap((row) => (row.copy ? row.filename : []));
  }
  await room.library.index.refresh();
  // Saving with that token must write to the copy's own file and leave it listed as a copy while
  // the original exists.
  await room.save(await room.open(slug), MINE, { slug });
  expect(await copies()).toEqual(['put away.json']);

  await room.ask('document-delete', id);
  expect(await copies()).toEqual([]);
  // With the original gone, the shared id leads to the remaining file, and the first save there
  // clears the marker.
  await room.save(await room.open(id), { steps: stepsSaying('later') });
  expect(await sopsIn(room.root)).toMatchObject([{ name: 'put away.ostrel', manifest: { id, kept_copy: null } }]);
});

test('saves that must not be written say why and change nothing', async () => {
  const { room, view, id, file } = await sopInRoom();
  const before = readFileSync(file);
  // Registers the library's own file as opened for viewing only, so a save that ignored this would
  // change `file` and fail the last comparison.
  room.set.loose.set('loose_1_2_3', file);
  const errorOf = async (slug: unknown, data: unknown) => {
    const reply = await room.ask('document-save', { slug, data });
    return reply.ok ? 'saved' : reply.error;
  };
  expect(await errorOf('../guide', MINE)).toBe('Invalid document id');
  expect(await errorOf('nobody', MINE)).toBe('Document not found.');
  expect(await errorOf('loose_1_2_3', MINE)).toMatch(/view-only/);
  // An edit without steps is refused, since saving it could empty the SOP.
  expect(await errorOf(id, { title: 'No steps' })).toMatch(/carried no steps/);
  expect(await room.ask('document-save', { slug: id, data: [] })).toMatchObject({ invalidPayload: true });
  // Set last, because from here on a valid save is held for review instead of being written.
  room.set.policy = 'two-lane';
  expect(await room.save(view, MINE)).toMatchObject({ heldForReview: true });
  expect(readFileSync(file)).toEqual(before);
});

test('an old SOP without id, lineage or times is saved in place and gets an id', async () => {
  const { room } = await sopInRoom();
  // The file has no id, so it is opened by its name. The unknown `custom` field has to survive the
  // save, and the step gets an id of its own.
  const old = { title: 'Old', created_at: '2019-01-01T00:00:00', steps: [{ instruction: 'a', custom: 1 }] };
  await writeZip(path.join(room.root, 'old.ostrel'), { 'manifest.json': JSON.stringify(old), 'extra.json': '{}' });
  const reply = await room.save(await room.open('old'));
  const { manifest } = await readSop(path.join(room.root, 'old.ostrel'));
  expect(reply).toMatchObject({ ok: true, id: manifest.id });
  expect(manifest.steps).toMatchObject([{ id: expect.any(String), instruction: 'a', custom: 1 }]);
});
