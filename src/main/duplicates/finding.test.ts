import { copyFileSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startDuplicatesRoom, vectorAt } from '../../../test/support/duplicates-room.ts';
import { pngPicture, writeSop } from '../../../test/support/sop-package.ts';
import { codedError } from '../../shared/errors.ts';
import { EMBEDDING_MODEL } from '../models/model-rows.ts';
import { buildEmbedText } from './fingerprints/embed-text.ts';
import { failureReason } from './fingerprints/fingerprint-sweep.ts';

test('the text of an SOP has its headers first, and none of its details', () => {
  const steps = [
    { step_number: 2, instruction: 'Second', notes: 'Tip' },
    null,
    { step_number: null, instruction: 'Header' },
    { step_number: 1, instruction: 'First', image_caption: 'Caption' },
  ];
  const text = buildEmbedText({ title: 'Title', overview: '', steps, warnings: ['Hot'], tags: ['tag'] });
  // The null entry is dropped, the step without a number goes first, and the others follow by
  // number, each with its notes. The caption and the tag are left out.
  expect(text).toBe('Title\nHeader\nFirst\nSecond\nTip\nHot');
});

test('a reason in the log names no path', () => {
  expect(failureReason(new Error('cannot open C:\\Users\\ann\\secret'))).toBe('cannot open <path>');
});

test('a search lists what is alike or has the same title, within its scope; the audit only what is alike', async () => {
  const room = await startDuplicatesRoom();
  const { id } = await room.put('Lab/Reset VPN', 0);
  await room.put('Lab/near', 20);
  // 50 degrees from the first SOP (0.6428) but only 30 from "near" (0.8660), so it pairs with one
  // and not the other at the usual threshold.
  await room.put('Lab two/edge', 50);
  // Points the opposite way, so only its title can match, once case and punctuation are set aside.
  await room.put('other', 180, { title: 'reset-vpn!' });
  // Has no text to embed, so it counts neither as scanned nor as unchecked.
  await room.put('blank', 0, { title: '', steps: [] });
  await room.sweep();

  async function found(request = {}) {
    const reply = await room.ask('dup-find', { id, ...request });
    return reply.ok ? reply.candidates.map(({ title, score }) => `${title} ${score}`) : reply.reason;
  }
  expect(await found()).toEqual(['near 0.9397', 'reset-vpn! -1']);
  expect(await found({ threshold: 0.5 })).toEqual(['near 0.9397', 'edge 0.6428', 'reset-vpn! -1']);
  // "Lab two" begins with the same letters as "Lab" but is another folder, so "edge" drops out.
  expect(await found({ threshold: 0.5, scope: 'folder', folderRel: 'Lab' })).toEqual(['near 0.9397']);
  // A folder outside the library is not used as a scope: the result is as long as that of the
  // plain search.
  expect(await found({ scope: 'folder', folderRel: '../..' })).toHaveLength(2);
  expect(await found({ id: '../x' })).toBe('not-found');

  // A floor given as text is ignored. The number 0.5 adds the pair at 0.6428, while the SOP with
  // the matching title still makes no pair.
  expect(await room.pairs({ floor: '0.5' })).toEqual(['Reset VPN+near', 'near+edge']);
  expect(await room.pairs({ floor: 0.5 })).toHaveLength(3);
  // The pair of "near" and "edge" has one side outside the folder and is not counted.
  expect(await room.ask('dup-flagged', { scope: 'folder', folderRel: 'Lab' })).toMatchObject({ count: 1 });
  expect(await room.audit()).toMatchObject({ scanned: 4, unchecked: 0 });
});

test.each(['Illustrated SOP', 'Untitled SOP'])('two that are both called “%s” need not be alike', async (title) => {
  const room = await startDuplicatesRoom();
  const { id } = await room.put('a', 0, { title });
  await room.put('b', 90, { title });
  await room.sweep();
  expect(await room.ask('dup-find', { id })).toMatchObject({ candidates: [] });
});

test('an SOP that waits in Review is compared with the library, and is no part of it', async () => {
  const room = await startDuplicatesRoom();
  await room.put('a', 0);
  await room.put('b', 90);
  await room.sweep();
  const draft = { title: 'Held', steps: [{ step_number: 1, instruction: 'Point at 5.' }] };
  const { id } = await room.documents.writeNew(draft, undefined, { hold: true });
  // The held SOP is 5 degrees from "a" (0.9962) and 85 from "b" (0.0872).
  expect(await room.ask('dup-find', { id })).toMatchObject({ candidates: [{ title: 'a' }] });
  expect(await room.pairs()).toEqual([]);
});

test('a save costs one SOP and no walk, and one that comes while its text is embedded is not missed', async () => {
  const room = await startDuplicatesRoom();
  const [edited] = [await room.put('a', 0), await room.put('b', 90), await room.put('c', 180)];
  await room.sweep();
  // Cleared after the first sweep, so that only the cost of the save is counted.
  Object.assign(room.seen, { walks: 0, reads: [] });

  const change = { files: [room.fileOf('a')], onlyThese: true };
  // Saves the SOP again while its text at 45 is being embedded. The short wait lets the newly
  // scheduled sweep come due before the first one goes on.
  room.model.beforeText = async (text) => {
    if (!text.includes('at 45')) return;
    await room.put('a', 170, { id: edited.id });
    room.duplicates.scheduleSweep('watcher', 0, change);
    await new Promise((resolve) => setTimeout(resolve, 20));
  };
  await room.put('a', 45, { id: edited.id });
  await room.sweep(change);
  await expect.poll(() => room.model.embedded.at(-1)).toMatch('at 170');

  // At 170 the SOP is 10 degrees from "c" and 80 from "b". The outdated vector at 45 would have
  // been nearer to "b".
  expect(await room.ask('dup-find', { id: edited.id })).toMatchObject({ candidates: [{ title: 'c' }] });
  expect([room.seen.walks, ...new Set(room.seen.reads)]).toEqual([0, room.fileOf('a')]);
  await expect.poll(() => room.events).toContainEqual(['dup-fingerprints-updated']);
});

test('without a model, or with one that does not start, SOPs count as unchecked and a later sweep gets them', async () => {
  const room = await startDuplicatesRoom();
  room.model.answer = { ok: false, error: 'No hub.', downloading: false };
  await room.put('a', 0);
  room.duplicates.scheduleSweep('test', 0);
  expect(await room.audit()).toMatchObject({ unchecked: 0 });
  expect(room.model.asked).toBe(0);

  await room.put('b', 10);
  // Names no direction, so the model can make no vector of it; it is the one still unchecked at
  // the end.
  await room.put('hopeless', 0, { steps: ['No direction.'] });
  expect(await room.audit()).toMatchObject({ unchecked: 3, model: { state: 'unavailable', sentence: 'No hub.' } });

  room.model.answer = { ok: true, folder: '' };
  room.model.beforeText = () => Promise.reject(codedError('EMBED_NOT_RUNNING', 'no start'));
  for (let sweeps = 0; sweeps < 3; sweeps++) await room.sweep();
  // Three sweeps with three SOPs lacking a fingerprint make three attempts and not nine: a sweep
  // ends at the first sign that the model is not running.
  expect(room.model.embedded).toHaveLength(3);
  expect(await room.audit()).toMatchObject({ unchecked: 3, model: { state: 'unavailable' } });

  room.model.beforeText = async () => {};
  await room.sweep();
  expect(await room.audit()).toMatchObject({ unchecked: 1, model: { state: 'ready' }, pairs: [{ score: 0.9848 }] });
});

test('copies, placeholders, damaged files and false fingerprints make no pairs', async () => {
  const room = await startDuplicatesRoom();
  await room.put('a', 0);
  await room.put('b', 10);
  // Carries the same identity as "a", so it is a copy and must not pair with its original.
  copyFileSync(room.fileOf('a'), room.fileOf('a (conflicted copy)'));
  await room.put('away', 5);
  writeFileSync(path.join(room.root, '.away.ostrel.icloud'), '');
  await room.sweep();
  const own = (vector: unknown[]) => ({
    embedding_fingerprint: { model: EMBEDDING_MODEL, content_hash: 'old', vector },
  });
  await room.put('texts', 200, own(vectorAt(0).map(String)));
  // 1e300 is a finite number, but becomes infinite as a 32-bit float, so the vector is refused.
  await room.put('huge', 200, own(vectorAt(0).fill(1e300)));
  // Its hash does not fit the present text, yet the older vector still serves: 40 degrees from "b"
  // gives 0.7660, which makes a pair, and 50 from "a" gives 0.6428, which does not.
  await room.put('older', 200, own(vectorAt(50)));

  expect(await room.pairs()).toEqual(['a+b', 'b+older']);
  expect(room.seen.reads).not.toContain(room.fileOf('away'));
  // "older" stands in both counts: it can be compared, but still lacks a fingerprint of its
  // present text. The other three unchecked ones are "away", "texts" and "huge".
  expect(await room.audit()).toMatchObject({ scanned: 3, unchecked: 4 });
});

test('a large library is read in a thread, which finds the fingerprints too and is not asked twice', async () => {
  const first = await startDuplicatesRoom();
  await first.put('a', 0);
  await first.put('b', 10);
  await first.sweep();
  for (let count = 0; count < 60; count++) await writeSop(first.fileOf(`blank ${count}`), { title: '', steps: [] });
  writeFileSync(first.fileOf('broken'), 'no package');

  const room = await startDuplicatesRoom(first.home);
  // The one unchecked file is the broken package; the sixty blank ones have no text to check.
  expect(await room.audit()).toMatchObject({ scanned: 2, unchecked: 1, pairs: [{ score: 0.9848 }] });
  await room.put('c', 5);
  expect(await room.audit()).toMatchObject({ scanned: 2, unchecked: 2 });
  // Only the new SOP was read through the room's own reader, so the second audit did not go
  // through the rest again.
  expect(room.seen.reads).toEqual([room.fileOf('c')]);
});

test('after a restart the cache serves, and only a cut-off file is made again', async () => {
  const first = await startDuplicatesRoom();
  for (const degrees of [0, 10, 90]) await first.put(`sop ${degrees}`, degrees);
  await first.sweep();
  const cache = path.join(first.given.userDataDir, 'fingerprint-cache');
  // Leaves one of the three cache files as incomplete JSON, which must count as missing and not
  // fail the sweep.
  writeFileSync(path.join(cache, readdirSync(cache)[0] ?? ''), '{"model":');

  const again = await startDuplicatesRoom(first.home);
  await again.sweep();
  expect(again.model.embedded).toHaveLength(1);
  expect(await again.pairs()).toEqual(['sop 0+sop 10']);
});

test('a picture goes out small, and once however many pairs its SOP stands in', async () => {
  const room = await startDuplicatesRoom();
  const image_data = pngPicture(2000, 1200).toString('base64');
  const { id } = await room.put('a', 0, { steps: [{ instruction: 'Point at 0.', image_data }] });
  await room.put('b', 0, { steps: [{ instruction: 'Point at 1.', image_data: 'no picture' }] });
  await room.put('c', 2);
  await room.sweep();
  const audit = await room.audit();
  // All three SOPs lie within a few degrees and so make three pairs. Only "a" has a readable
  // picture, listed once under its id though it stands in two of them.
  expect([audit.pairs.length, ...Object.keys(audit.thumbs)]).toEqual([3, id]);
  // The limit covers the whole reply, picture included, so the 2000 × 1200 original cannot have
  // been sent.
  expect(JSON.stringify(audit).length).toBeLessThan(4000);
});
