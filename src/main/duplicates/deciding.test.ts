/*
 * Sends requests to a running duplicates room and checks both the answers and the record files
 * they leave in the library. Each test begins with `twoAlike`, whose sweep has already paired two
 * SOPs as `a+b`. Decisions then go in through `ask`, and their effect is read back from the open
 * pairs, the audit's threshold, the activity list or the store folders. The model is replaced
 * through `room.set.model`, so its answers and failures are chosen by the test.
 */
import { mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startDuplicatesRoom } from '../../../test/support/duplicates-room.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { COMPARED_BY_RULE } from '../../shared/prompt-kinds.ts';

/**
 * The sweep has to come after both SOPs are put, since it finds the pair. `store('')` gives the
 * `.ostrel_library` folder itself.
 */
async function twoAlike() {
  const room = await startDuplicatesRoom();
  const [a, b] = [await room.put('a', 0), await room.put('b', 10)];
  await room.sweep();
  const store = (name: string) => path.join(room.root, '.ostrel_library', name);
  return { ...room, a, b, pair: { id: a.id, otherId: b.id }, store };
}

/**
 * The answer's content is JSON with a `text` field, and it is the same however often the model is
 * asked.
 */
const saying = (text: string) => async () => ({ content: JSON.stringify({ text }), stop_reason: null, usage: {} });

test('kept separate, a pair stays apart on every computer and through new versions', async () => {
  const ann = await twoAlike();
  const bo = await startDuplicatesRoom(ann.home, 'Bo');
  await bo.sweep();
  expect(await bo.pairs()).toEqual(['a+b']);

  // Both decide at once and name the SOPs in opposite orders. `pairKey` sorts the lineages, so
  // both verdicts fall on one pair.
  await Promise.all([
    ann.ask('dup-keep-separate', { ...ann.pair, by: 'Ann', similarity: 0.98 }),
    bo.ask('dup-keep-separate', { id: ann.b.id, otherId: ann.a.id }),
  ]);
  // Neither verdict overwrites the other, because the random part of the file name differs.
  expect(readdirSync(ann.store('verdicts'))).toHaveLength(2);
  const version = { token: ann.a.id, version_kind: 'incremental', origin: 'existing' };
  expect(await ann.ask('document-commit-version', version)).toMatchObject({ ok: true });
  expect([await ann.pairs(), await bo.pairs()]).toEqual([[], []]);
  // Two verdicts are still below the three from which the nudge starts, so the threshold is the
  // plain 0.7.
  expect(await bo.ask('dup-find', { id: ann.b.id })).toMatchObject({ threshold: 0.7, candidates: [] });

  // The third verdict on the same pair counts too: 0.7 + 3 × 0.01 = 0.73.
  await bo.ask('dup-keep-separate', { id: ann.b.id, otherId: 'a' });
  expect(await bo.audit()).toMatchObject({ threshold: 0.73, scanned: 2 });
});

test('a link hides the pair until it is removed, and comes back with its first reason', async () => {
  const { ask, pair, pairs, a, b } = await twoAlike();
  // Times are kept in milliseconds, and of two verdicts at the same time the first stays. The
  // pause makes the next decision strictly later than the last, without which an unlink might not
  // end the link.
  const related = async () => {
    await new Promise((resolve) => setTimeout(resolve, 2));
    return ask('dup-related', { id: b.id });
  };
  const linked = { ok: true, related: [expect.objectContaining({ id: a.id, title: 'a', why: 'first', by: 'Ann' })] };

  expect(await ask('dup-cross-reference', { ...pair, why: 'first', by: 'Ann' })).toEqual({ ok: true, created: true });
  expect([await related(), await pairs()]).toEqual([linked, []]);
  await ask('dup-unlink', pair);
  expect([await related(), await pairs()]).toEqual([{ ok: true, related: [] }, ['a+b']]);
  // The unlink was a later verdict and left the link's file in place. Linking again therefore
  // creates nothing, and the first record with its reason shows once more.
  expect(await ask('dup-cross-reference', { ...pair, why: 'second' })).toEqual({ ok: true, created: false });
  expect(await related()).toEqual(linked);
});

test.each(['dup-keep-separate', 'dup-cross-reference', 'dup-unlink'] as const)(
  'a reader is refused %s',
  async (name) => {
    const room = await twoAlike();
    room.set.role = 'reader';
    expect(await room.ask(name, room.pair)).toMatchObject({ ok: false });
    // An empty activity list shows that the refusal came before a verdict was written.
    expect(await room.ask('dup-activity')).toEqual({ ok: true, events: [] });
  },
);

test('records that are damaged, linked or in the cloud are left out; those in the old folder count', async () => {
  const room = await twoAlike();
  await room.ask('dup-keep-separate', room.pair);
  const [folder, old] = [room.store('verdicts'), path.join(room.root, '.verdicts')];
  const [name = ''] = readdirSync(folder);
  const outside = path.join(tempFolder(), name);
  // The one good verdict moves outside and is reachable only through a link, which does not count.
  // The files beside it fail at different steps: `null` is no record, the cut one does not parse,
  // and the odd one is a record whose pair is not text.
  renameSync(path.join(folder, name), outside);
  symlinkSync(outside, path.join(folder, 'linked.json'));
  writeFileSync(path.join(folder, 'null.json'), 'null');
  writeFileSync(path.join(folder, 'cut.json'), '{"pair":');
  writeFileSync(path.join(folder, 'odd.json'), '{"pair":5,"at":{},"verdict":[]}');
  expect(await room.pairs()).toEqual(['a+b']);

  mkdirSync(old);
  renameSync(outside, path.join(old, name));
  // The iCloud placeholder beside the record marks it as not yet downloaded. A record skipped for
  // this is not remembered, so it counts as soon as the placeholder is gone.
  writeFileSync(path.join(old, `.${name}.icloud`), '');
  expect(await room.pairs()).toEqual(['a+b']);
  rmSync(path.join(old, `.${name}.icloud`));
  expect(await room.pairs()).toEqual([]);
});

test('nothing is written through a linked store, or under a lineage id that is a path', async () => {
  const room = await twoAlike();
  const outside = tempFolder();
  mkdirSync(room.store(''), { recursive: true });
  symlinkSync(outside, room.store('verdicts'));
  expect(await room.ask('dup-keep-separate', room.pair)).toMatchObject({ error: 'verdicts confinement rejected' });
  // The lineage id would become part of a file name, so `pairFields` throws before anything is
  // written.
  const { id } = await room.put('c', 0, { lineage_id: '../../c' });
  expect(await room.ask('dup-cross-reference', { ...room.pair, id })).toMatchObject({ ok: false, reason: 'error' });
  expect(readdirSync(outside)).toEqual([]);
});

test('a merge is listed with both titles', async () => {
  const room = await twoAlike();
  const [c, d] = [await room.put('c', 20), await room.put('d', 30, { created_at: '2026-06-01T00:00:00.000Z' })];
  await room.ask('lineage-merge', { keeperId: c.id, otherId: d.id, by: 'Ann' });
  // A merge stays in the list even when one of its lineages is no longer listed, since
  // `amongListed` lets `merged` through.
  expect(await room.ask('dup-activity')).toMatchObject({
    events: [{ action: 'merged', titleA: 'c', titleB: 'd', by: 'Ann' }],
  });
});

test('what was decided on an SOP is silent while it is in the Trash, and there again when it is back', async () => {
  const room = await twoAlike();
  room.set.model = saying('Alike.');
  for (const name of ['dup-explain', 'dup-keep-separate'] as const) await room.ask(name, room.pair);
  // Together with the one above this makes three verdicts, just enough to raise the threshold to
  // 0.73.
  for (const _again of [1, 2]) await room.ask('dup-keep-separate', room.pair);
  const told = async () => [await room.ask('dup-activity'), readdirSync(room.store('dup-explains')).length];
  expect(await room.audit()).toMatchObject({ threshold: 0.73 });
  await room.ask('document-delete', room.a.id);
  // The verdict files are merely filtered out while the SOP is away, but the explanation's file is
  // deleted. That is why the three events return below and the explanation does not.
  expect(await told()).toMatchObject([{ events: [] }, 0]);
  expect(await room.audit()).toMatchObject({ threshold: 0.7 });
  await room.put('a', 5, { id: room.a.id });
  await room.sweep();
  expect(await told()).toMatchObject([{ events: Array(3).fill({ action: 'keep-separate' }) }, 0]);
  expect(await room.pairs()).toEqual([]);
});

test('the model is asked once for a pair of texts, and is sent only their beginning', async () => {
  const room = await twoAlike();
  const steps = [
    { instruction: 'Start', is_section_header: true },
    { instruction: 'x'.repeat(1000), notes: 'Tip' },
  ];
  // These are 46 steps, of which the first 40 are sent: the header, which takes no number, and
  // steps 1 to 39. The long instruction is cut from 1000 characters to 600.
  await room.put('a', 0, { id: room.a.id, steps: [...steps, ...Array.from({ length: 44 }, () => 'More.')] });
  const prompts: unknown[] = [];
  // `push` returns the new length, so the answer tells which call it came from, and a repeated
  // `Alike 1.` must be the stored one.
  room.set.model = ({ messages }) => saying(`Alike ${prompts.push(messages[0]?.content)}.`)();
  const explain = (request = {}) => room.ask('dup-explain', { ...room.pair, similarity: 0.984, ...request });

  expect(await explain()).toEqual({ ok: true, explanation: 'Alike 1.', cached: false });
  expect(await explain({ id: room.b.id, otherId: room.a.id })).toMatchObject({ explanation: 'Alike 1.', cached: true });
  expect(prompts[0]).toMatch(/about 98% similar.*-- Start\n1\. x{600} \(note: Tip\)\n.*39\. More\.\n\nDOCUMENT B/s);

  // New text in b gives another content hash, so the stored explanation no longer fits and the
  // model is asked again.
  await room.put('b', 11, { id: room.b.id });
  room.set.model = () => Promise.reject(Object.assign(new Error('Slow down'), { status: 429 }));
  expect(await explain()).toEqual({ ok: false, reason: 'blocked', status: 429 });
  room.set.model = saying('');
  expect(await explain()).toMatchObject({ reason: 'explain-failed' });
  // An answer containing this marker is handed on but not stored, so the second request is not
  // cached either.
  room.set.model = saying(`Alike. ${COMPARED_BY_RULE}`);
  expect([await explain(), await explain()]).toMatchObject([{ cached: false }, { cached: false }]);
});

test('an explanation goes when something is blurred in one of its SOPs, and the decision stays', async () => {
  const room = await twoAlike();
  room.set.model = saying('Both call Acme.');
  for (const name of ['dup-explain', 'dup-keep-separate'] as const) await room.ask(name, room.pair);
  const kept = () => ['dup-explains', 'verdicts'].map((name) => readdirSync(room.store(name)).length);
  // An ordinary edit leaves the explanation's file where it is. Only the blurred save below
  // removes it, as its text could still repeat the name that was blurred.
  await room.save(await room.open(room.b.id), { overview: 'Call Acme.' });
  expect(kept()).toEqual([1, 1]);
  await room.save(await room.open(room.b.id), { overview: 'Call █████.' });
  expect(kept()).toEqual([0, 1]);
});
