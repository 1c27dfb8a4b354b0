import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startRoom } from '../../../test/support/documents-room.ts';
import { addProcessRequests, noteStep, sopStep, writeProcess } from '../../../test/support/process-room.ts';
import { writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { buildProcessSave, formOfProcess } from '../../pages/rules/process/process-form.ts';
import type { ProcessPlace } from '../../shared/requests/processes.ts';

async function start() {
  const room = await startRoom({ home: tempFolder() });
  const { openProcess } = addProcessRequests(room);
  const { root, ask } = room;
  const at = (name: string) => path.join(root, name);
  const inCloud = new Map<string, Buffer>();

  const isDownloading = () => /hydrating|progress/.test(room.events.at(-1)?.[0] ?? '');

  /** Its bytes come back when the file is downloaded. */
  function evict(name: string) {
    inCloud.set(at(name), readFileSync(at(name)));
    writeFileSync(at(name), '');
  }
  room.set.onFileCall = ({ name, file }) => {
    const bytes = name === 'open' && isDownloading() && inCloud.get(file);
    if (bytes) writeFileSync(file, bytes);
  };

  async function saveUnchanged(place: ProcessPlace) {
    const { process } = await openProcess(place);
    const content = buildProcessSave(formOfProcess(process, new Map(), '', 0), process);
    await ask('process-update', { ...place, ...content, expectUpdatedAt: process.updated_at });
  }
  return { room, root, ask, at, openProcess, evict, inCloud, isDownloading, saveUnchanged };
}

test('a step follows its SOP to a new title, folder and version, and a save clears the drift', async () => {
  const { room, root, at, openProcess, saveUnchanged } = await start();
  const sop = await writeSop(at('B/checklist.ostrel'));
  const place = writeProcess(root, 'week', { steps: [sopStep(sop)] });
  rmSync(at('B/checklist.ostrel'));
  const logged = (version: string, ...changes: string[]) => changes.map((change) => ({ version, date: '', change }));
  await writeSop(at('A/checklist.ostrel'), { changelog: logged('2.0', 'Of another SOP') });
  const changelog = [...logged('1.0', 'First'), ...logged('2.0', ' One ', '', 'Two', 'Three', 'Four')];
  const next = await writeSop(at('C/checklist.ostrel'), {
    lineage_id: sop.id,
    title: 'New',
    version: '2.0',
    changelog,
  });

  const [step] = (await openProcess(place)).steps;
  expect(step).toMatchObject({ state: 'ok', doc: { id: next.id, title: 'New', folder: 'C' } });
  expect(step).toHaveProperty('drift', { from: '1.0', to: '2.0', changelog: ['One', 'Two', 'Three'] });
  await saveUnchanged(place);
  expect((await openProcess(place)).steps).toMatchObject([{ state: 'ok', drift: null }]);
  // Nothing was downloaded, so nothing covers the window.
  expect(room.events).toEqual([]);
});

test('a deleted SOP is missing, not awaited; it outlasts an edit and is back with its drift', async () => {
  const { root, at, openProcess, saveUnchanged } = await start();
  const sop = await writeSop(at('vat.ostrel'), { version: '2.0' });
  const place = writeProcess(root, 'week', { steps: [sopStep({ ...sop, version: '1.0' })] });
  renameSync(at('vat.ostrel'), at('vat.away'));
  await saveUnchanged(place);
  const missing = { steps: [{ state: 'missing', titleSnapshot: 'vat' }], cascade: { total: 1, unresolved: 0 } };
  expect(await openProcess(place)).toMatchObject(missing);
  renameSync(at('vat.away'), at('vat.ostrel'));
  expect((await openProcess(place)).steps).toMatchObject([{ state: 'ok', drift: { from: '1.0' } }]);
});

test('after a save collision a step shows the SOP, not the fresher copy', async () => {
  const { root, at, openProcess } = await start();
  const sop = await writeSop(at('vat.ostrel'));
  const copy = {
    lineage_id: sop.id,
    kept_copy: { of: sop.id, from: 'Bob', at: null },
    updated_at: '2026-06-01T00:00:00.000Z',
  };
  await writeSop(at('vat_copy.ostrel'), copy);
  const { steps } = await openProcess(writeProcess(root, 'week', { steps: [sopStep(sop)] }));
  expect(steps).toMatchObject([{ doc: { id: sop.id } }]);
});

test('the process and its SOPs come down from the cloud; one that does not is still syncing', async () => {
  const { room, root, at, openProcess, evict, inCloud } = await start();
  const sops = await Promise.all(['here', 'Lab/cloud', 'stuck'].map((name) => writeSop(at(`${name}.ostrel`))));
  const stranger = sopStep({ lineage_id: 'unknown', title: 'cloud', version: '1.0' });
  const place = writeProcess(root, 'week', { steps: [...sops.map(sopStep), noteStep('Rules'), stranger] });
  for (const name of ['week.osproc', 'Lab/cloud.ostrel', 'stuck.ostrel']) evict(name);
  inCloud.delete(at('stuck.ostrel'));

  const { steps, cascade } = await openProcess({ ...place, id: null });
  expect(steps.map(({ state }) => state)).toEqual(['ok', 'ok', 'syncing', 'ok', 'syncing']);
  expect(cascade).toMatchObject({ total: 4, alreadyLocal: 1, hydrated: 1, failed: 1, unresolved: 1 });
  const token = 'week';
  expect(room.events).toEqual([
    ['process-hydrating', { token }],
    ['process-hydrated', { token }],
    ...[1, 2, 3, 4].map((done) => ['process-cascade-progress', { token, done, total: 4 }]),
  ]);
});

test('no more than forty unlisted SOPs are fetched by one open', async () => {
  const { root, at, openProcess, evict } = await start();
  const sops = await Promise.all(Array.from({ length: 43 }, (_, n) => writeSop(at(`sop${n}.ostrel`))));
  for (const { title } of sops) evict(`${title}.ostrel`);
  const { cascade } = await openProcess(writeProcess(root, 'week', { steps: sops.map(sopStep) }));
  expect(cascade).toMatchObject({ hydrated: 40, unresolved: 3, capped: true });
});

test.each([
  ['week.osproc', { ok: false, cancelled: true }],
  ['vat.ostrel', { ok: true, steps: [{ state: 'syncing' }], cascade: { cancelled: true, failed: 0 } }],
])('a cancel while %s comes down', async (name, reply) => {
  const { room, root, ask, at, evict, isDownloading } = await start();
  const place = writeProcess(root, 'week', { steps: [sopStep(await writeSop(at('vat.ostrel')))] });
  evict(name);
  room.set.onEvent = () => ask('process-open-cancel', place.id);
  room.set.onFileCall = (call) => (call.name === 'open' && isDownloading() ? new Promise(() => {}) : undefined);
  expect(await ask('process-open', place)).toMatchObject(reply);
});

test.each([
  [{ id: 'another' }, null, { error: 'That process could not be found.' }],
  [{ id: null, slug: '../week' }, null, { error: 'Invalid process id.' }],
  [{}, '{"half', { error: 'That process could not be read.' }],
  [{}, '', { hydrateFailed: true }],
])('opening %j with the content %j fails', async (wrong, content, reply) => {
  const { root, ask, at } = await start();
  const place = writeProcess(root, 'week');
  if (content !== null) writeFileSync(at('week.osproc'), content);
  expect(await ask('process-open', { ...place, ...wrong })).toMatchObject({ ok: false, ...reply });
});

test('the processes that use an SOP are each named once, the root first', async () => {
  const { root, ask, at } = await start();
  const step = sopStep({ lineage_id: 'vat', title: '', version: '' });
  const inLab = writeProcess(root, 'Lab/twice', { title: '', steps: [step, step, noteStep('Rules')] });
  const once = writeProcess(root, 'once', { title: 'Once', steps: [step] });
  writeProcess(root, 'other', { steps: [noteStep('vat')] });
  writeFileSync(at('broken.osproc'), '{');
  expect(await ask('process-containing', { lineageId: 'vat' })).toEqual({
    ok: true,
    processes: [
      { ...once, title: 'Once', step_count: 1 },
      { ...inLab, title: 'twice', step_count: 3 },
    ],
  });
});

test('a step means the SOP that its own was merged into, until that one is back', async () => {
  const { root, at, room, openProcess } = await start();
  const [gone, keeper] = [randomUUID(), randomUUID()];
  const place = writeProcess(root, 'week', { steps: [sopStep({ lineage_id: gone, title: 'Vat', version: '1.0' })] });
  const merge_layers = [{ seq: 1, consumed_lineage_id: gone }];
  await writeSop(at('tank.ostrel'), { title: 'Tank', lineage_id: keeper, merge_layers });
  await room.library.index.refresh();
  const seen = async () => {
    const [step] = (await openProcess(place)).steps;
    const using = await Promise.all([keeper, gone].map((lineageId) => room.ask('process-containing', { lineageId })));
    return [step && 'doc' in step && step.doc?.title, ...using.map((reply) => reply.ok && reply.processes.length)];
  };
  expect(await seen()).toEqual(['Tank', 1, 1]);
  await writeSop(at('vat.ostrel'), { title: 'Vat', lineage_id: gone });
  await room.library.index.refresh();
  expect(await seen()).toEqual(['Vat', 0, 1]);
});

test('the change lines are those of the version that is shown, also when its stored number repeats its parent’s', async () => {
  const { root, at, openProcess } = await start();
  const [id, parent] = [randomUUID(), randomUUID()];
  const changelog = [
    { version: '1.1', date: '', change: 'Newest', version_id: id },
    { version: '1.1', date: '', change: 'Before', version_id: parent },
  ];
  const sop = { lineage_id: randomUUID(), title: 'Vat', version: '1.1' };
  await writeSop(at('vat.ostrel'), { ...sop, id, changelog });
  const place = writeProcess(root, 'week', { steps: [sopStep({ ...sop, version: '1.0' })] });
  expect((await openProcess(place)).steps).toMatchObject([{ drift: { changelog: ['Newest'] } }]);
});
