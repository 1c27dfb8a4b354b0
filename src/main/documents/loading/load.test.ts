/*
 * Opens, cancels and watches SOPs through the requests that a page sends, against a room with real
 * packages on disk. `onFileCall` runs before a file call of the room goes through, so a test can
 * move, spoil or stall a package in the middle of a load. `onEvent` sees what the page is told,
 * `room.events` keeps it, and time passes only when a test advances the clock. The tests' own
 * writes go through `node:fs`, past the hooks.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopInRoom } from '../../../../test/support/sop-in-room.ts';
import { SOP_TIME, writeSop, writeZip } from '../../../../test/support/sop-package.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import { allDocs } from '../../../shared/listing.ts';
import { DISK_FULL } from '../../kit/disk-sentences.ts';
import { DAMAGED_PACKAGE_MESSAGE } from '../../packages/package-limits.ts';
import { NOT_FROM_HERE } from '../sentences.ts';

test('an SOP opens by its id, by its file name, and at once after its folder was renamed', async () => {
  const { room, id, file } = await sopInRoom({}, 'Old/guide.ostrel');
  renameSync(path.dirname(file), path.join(room.root, 'New'));
  expect([await room.open(id), await room.open('guide')]).toMatchObject([{ id }, { id }]);
  expect(await room.ask('document-load', 'nobody')).toMatchObject({ ok: false, error: 'Document not found.' });
  expect(await room.ask('document-load', '../guide')).toMatchObject({ ok: false, error: 'Invalid document id' });
});

test('an SOP that is moved while it opens is found in its new place, however often', async () => {
  const { room, id, file } = await sopInRoom({}, 'Old/guide.ostrel');
  let at = file;
  for (const name of ['New', 'Newer', 'Newest']) {
    // Fires on the open of the place that the loader has just resolved. It clears itself first, so
    // that the second attempt goes through, and `at` may change only after the rename, which needs
    // the old folder.
    room.set.onFileCall = (call) => {
      if (call.name !== 'open' || call.file !== at) return;
      room.set.onFileCall = undefined;
      renameSync(path.dirname(at), path.join(room.root, name));
      at = path.join(room.root, name, 'guide.ostrel');
    };
    expect(await room.open(id)).toMatchObject({ id });
  }
  expect(path.basename(path.dirname(at))).toBe('Newest');
});

test('an id that became an archived version leads to the current one, when the page allows that', async () => {
  const { room, id, file, theirsArrives } = await sopInRoom();
  const archive = path.join(room.root, '.ostrel_library', 'versions', id);
  mkdirSync(archive, { recursive: true });
  renameSync(file, path.join(archive, `${id}.ostrel`));
  await theirsArrives({ id: 'next', lineage_id: id, parent_version_id: id });
  await room.library.index.refresh();
  // With `allowStale` the loader looks for a successor before it queues, and answers that one with
  // `redirectedFrom`. Without it the archived id is looked up as it stands, and the archive is no
  // place to open from.
  expect(await room.ask('document-load', id, { allowStale: true })).toMatchObject({ id: 'next', redirectedFrom: id });
  expect(await room.ask('document-load', id)).toMatchObject({ ok: false, error: 'Document not found.' });
});

test('a package that changes under the read is still syncing; the last copy is shown if allowed', async () => {
  const { room, id, file } = await sopInRoom();
  const whole = readFileSync(file);
  room.set.onFileCall = (call) => call.name === 'open' && call.file === file && writeFileSync(file, 'half');
  const reason = 'changed-during-read';
  expect(await room.ask('document-load', id)).toMatchObject({ ok: false, syncing: true, retryable: true, reason });
  // The hook is still set. A whole package is put back so that the second load, too, meets the
  // change at its open, and not a file that was short from the start. `allowStale` then lets it
  // fall back on the working copy.
  writeFileSync(file, whole);
  const stale = await room.ask('document-load', id, { allowStale: true });
  expect(stale).toMatchObject({ ok: true, title: 'Guide', stale: true, syncReason: reason });
});

test('a failed open says why in a sentence', async () => {
  const { room, id, file } = await sopInRoom();
  room.set.onFileCall = failWith('ENOSPC', ({ name }) => name === 'writeFile');
  expect(await room.ask('document-load', id)).toMatchObject({ ok: false, error: DISK_FULL });
  await writeZip(file, { 'manifest.json': '{"cut' });
  expect(await room.ask('document-load', id)).toMatchObject({
    ok: false,
    error: expect.stringContaining('is damaged'),
  });
});

/**
 * A zip keeps its directory at the end, so the first 60 bytes alone cannot be listed.
 */
const cutOff = (whole: Buffer) => whole.subarray(0, 60);
const withFlippedBit = (whole: Buffer) => Buffer.from(whole.map((byte, at) => (at === 70 ? byte ^ 1 : byte)));

// The last two rows spoil the file in the same way; only the folder's name differs, and with it
// the reply.
test.each([
  ['cut off', 'Lab', cutOff, { error: DAMAGED_PACKAGE_MESSAGE }],
  ['with a flipped bit', 'Lab', withFlippedBit, { error: DAMAGED_PACKAGE_MESSAGE }],
  ['with a flipped bit', 'Dropbox', withFlippedBit, { syncing: true }],
])(
  'a file %s that has lain still in %s is blamed on the cloud only where there is one',
  async (_, folder, spoil, reply) => {
    const { room, file } = await sopInRoom({}, `${folder}/guide.ostrel`);
    writeFileSync(file, spoil(readFileSync(file)));
    // The write above gave the file a fresh time. Set back to `SOP_TIME`, it no longer looks like
    // one that is still arriving.
    utimesSync(file, new Date(SOP_TIME), new Date(SOP_TIME));
    const [row] = allDocs((await room.library.getLibrary()).tree);
    expect(row).toMatchObject({ title: 'guide', syncing: false, unreadable: true });
    expect(await room.ask('document-load', row?.id)).toMatchObject({ ok: false, ...reply });
  },
);

/** The SOP is half there. When the page is told of the download, `onDownload` runs. */
async function placeholder(onDownload: (scene: Awaited<ReturnType<typeof sopInRoom>>, land: () => void) => unknown) {
  const scene = await sopInRoom();
  const whole = readFileSync(scene.file);
  const land = () => writeFileSync(scene.file, whole);
  writeFileSync(scene.file, whole.subarray(0, 60));
  // The loader sends this event before it starts the download, so a `land()` in here puts the
  // bytes in place just in time.
  scene.room.set.onEvent = (name) => name === 'document-hydrating' && onDownload(scene, land);
  return { ...scene, land, load: () => scene.room.ask('document-load', scene.id) };
}

test('a placeholder is downloaded, and the page is told before and after', async () => {
  const { room, id, load } = await placeholder((_scene, land) => land());
  expect(await load()).toMatchObject({ ok: true, id });
  expect(room.events).toEqual([
    ['document-hydrating', { slug: id }],
    ['document-hydrated', { slug: id }],
  ]);
});

test('the page is told, too, of a download that the index no longer knew of', async () => {
  const { room, id, load } = await placeholder((_scene, land) => land());
  await room.library.index.refresh();
  expect(await load()).toMatchObject({ ok: true, id });
  expect(room.events[0]).toEqual(['document-hydrating', { slug: id }]);
});

test('a download that does not finish says so; once the index has dropped the file, it is "not downloaded"', async () => {
  // The callback does nothing, so the bytes never come. The first load still has a package to
  // download from; after the refresh none is found, and the answer comes from the resolution
  // instead.
  const { room, load } = await placeholder(() => {});
  expect(await load()).toMatchObject({ ok: false, hydrateFailed: true });
  await room.library.index.refresh();
  expect(await load()).toMatchObject({ ok: false, syncing: true, reason: 'not-downloaded' });
});

test('a download that stands still is given up after two minutes, and the page is told when it lands', async () => {
  const { room, id, file, clock, land, load } = await placeholder(() => {});
  const stalled = Promise.withResolvers<void>();
  // The open never settles, and `stalled` tells that it was reached. Only then may the clock move,
  // or the time could pass before the download has begun.
  room.set.onFileCall = (call) => call.name === 'open' && call.file === file && new Promise(() => stalled.resolve());
  const reply = load();
  await stalled.promise;
  await clock.advance(119_999);
  // 119,999 ms is one short of `HYDRATE_TIMEOUT_MS`. A reply that had settled would win the race,
  // as it stands first.
  expect(await Promise.race([reply, 'waiting'])).toBe('waiting');
  await clock.advance(1);
  expect(await reply).toMatchObject({ ok: false, syncing: true, retryable: true, reason: 'hydrate-timeout' });

  room.set.onFileCall = undefined;
  land();
  await clock.advance(5000);
  // The timeout left a watch behind, which is not silent because a page asked. On landing it
  // refreshes the index before it sends, so moving the clock is not enough and the events are
  // polled.
  await expect.poll(() => room.events.at(-1)).toEqual(['document-hydrated', { slug: id, silent: false }]);
});

test('cancelling stops every load of the token, and no later one', async () => {
  // The cancel arrives while the first load downloads and the second waits behind it in the queue.
  // Both are in `running` under this token, so both signals abort; the load after that gets a
  // controller of its own.
  const { load, land } = await placeholder(({ room, id }) => room.ask('document-load-cancel', id));
  const cancelled = { ok: false, cancelled: true };
  expect(await Promise.all([load(), load()])).toEqual([cancelled, cancelled]);
  land();
  expect(await load()).toMatchObject({ ok: true });
});

test('a changed placeholder is watched until its bytes land', async () => {
  const { room, file, clock, land } = await placeholder(() => {});
  await room.documents.watchUnreadableChanged([file, path.join(room.root, 'gone.ostrel')]);
  expect(clock.pending()).toBe(1);
  land();
  await clock.advance(5000);
  await expect.poll(() => room.events).toEqual([['document-hydrated', { slug: 'guide', silent: true }]]);
});

test('a package from outside the library is only looked at, and never through a link', async () => {
  const { room, home, id } = await sopInRoom();
  const outside = path.join(home, 'mail', 'sent.ostrel');
  await writeSop(outside);
  symlinkSync(outside, path.join(home, 'link.ostrel'));
  // Both tokens stand for files outside the library, the second through a link. `document-load`
  // refuses such tokens, while `document-open-path` takes nothing else, which is why the library's
  // own id is refused there.
  room.set.loose.set('loose_1', outside).set('loose_2', path.join(home, 'link.ostrel'));

  expect(await room.ask('document-open-path', 'loose_1')).toMatchObject({ ok: true, title: 'sent', viewOnly: true });
  const refused = { ok: false, error: NOT_FROM_HERE };
  expect(await room.ask('document-load', 'loose_1')).toEqual(refused);
  expect(await room.ask('document-open-path', 'loose_2')).toEqual(refused);
  expect(await room.ask('document-open-path', id)).toEqual(refused);
  expect(await room.ask('document-delete', 'loose_1')).toMatchObject({ error: expect.stringContaining('view-only') });
  expect(await room.ask('document-edit-begin', { slug: 'loose_1' })).toEqual({ ok: false, reason: 'no-file' });
});

const mark = { id: 'm', type: 'line', x1: 0, y1: 0, x2: 9, y2: 9 };

// Each row meets a different limit in `requireShowable`. 50,000 marks stay under the 100,000 for a
// whole SOP, so the limit for a single step must refuse them; the text has 2 × 1,048,576 =
// 2,097,152 characters, over the 1,000,000 allowed.
test.each([
  ['60,000 steps', { steps: Array.from({ length: 60_000 }, () => ({ instruction: 'Go' })) }],
  ['50,000 marks on a picture', { steps: [{ instruction: 'Go', annotations: Array(50_000).fill(mark) }] }],
  ['an endless text', { steps: [{ instruction: 'Go'.repeat(2 ** 20) }] }],
])('an SOP with %s is refused before it reaches a page', async (_, fields) => {
  const { room, id, file } = await sopInRoom();
  await writeSop(file, { id, ...fields });
  expect(await room.ask('document-load', id)).toMatchObject({
    ok: false,
    error: 'This SOP’s file is too large to open.',
  });
});

test('a file that is nested without end is damaged, not busy', async () => {
  const { room, file } = await sopInRoom();
  const depth = 200_000;
  const nested = `{"id":"${randomUUID()}","title":"Deep","steps":[],"more":${'['.repeat(depth)}${']'.repeat(depth)}}`;
  await writeZip(file, { 'manifest.json': nested });
  expect(await room.ask('document-load', 'guide')).toMatchObject({ ok: false, error: DAMAGED_PACKAGE_MESSAGE });
});
