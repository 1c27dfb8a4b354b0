/*
 * Checks how records are named, parsed, stored and read back, on real temporary folders. The first
 * tests call makeRecord, parseRecord, appendRecord and readLog directly with one fixed merge
 * record. The later ones mostly go through a whole library log made by logAt, whose messages are
 * collected in lines. They cover damaged files, linked folders, the device's clock and a writer
 * killed in the middle of a write. Tests that need the greeting or the clock's state on disk await
 * flush before they open the same library again.
 */
import { existsSync, globSync, mkdirSync, readdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runChildScript } from '../../../../test/support/child-script.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { statePath } from './device-clock.ts';
import { createLibraryLog } from './library-log.ts';
import { appendRecord, readLog } from './log-store.ts';
import { makeRecord, parseRecord } from './record.ts';

const EDGE = { version_id: 'v2', parent_version_id: 'v1', seq: 2 };
/**
 * The subject has its keys out of order, an unknown key and characters that JSON treats
 * differently, so that the text and name show what makeRecord does with them. Another lc or device
 * gives another name.
 */
const merge = (lc = 7, device_id = 'dev') =>
  makeRecord({
    type: 'merge',
    device_id,
    lc,
    subject: { consumed_lineage: 'b', keeper_lineage: 'Ä"', edges: [EDGE], more: 1 },
  });
const MONTH = '.ostrel_library/log/dev/202406';

/**
 * Given the root and userDataDir of an earlier log, it opens the same library as the same device.
 * With the root alone it is a second computer.
 */
function logAt(root = tempFolder(), userDataDir = tempFolder()) {
  const lines: string[] = [];
  return {
    ...createLibraryLog({ root, userDataDir, appVersion: '1.0', log: (line) => void lines.push(line) }),
    lines,
    userDataDir,
  };
}

test('a record has the same text and name on every computer', () => {
  const { body, name } = merge();
  // The key more is gone and keeper_lineage now comes first. The hash in the name is taken over
  // another text, with its keys sorted.
  expect(JSON.stringify(body)).toBe(
    '{"v":1,"type":"merge","device_id":"dev","lc":7,"at":null,"subject":{"keeper_lineage":"Ä\\"","consumed_lineage":"b","edges":[{"version_id":"v2","parent_version_id":"v1","seq":2}]}}',
  );
  // sha256sum of {"at":null,"device_id":"dev","lc":7,"subject":{"consumed_lineage":"b","edges":[{"parent_version_id":"v1",…
  expect(name).toBe('000000000007-6292031e209ad1ff85a2571fecdaa622c1858f3ddb0d5f5c131731afcad53cc6.json');
});

// Each change is laid over a good body while the name stays that of the unchanged one. With lc 8
// the body is well formed, so only the hash gives it away. The type 'constructor' is a name that
// plain objects inherit, so a careless lookup would find it. The last row has no reason and must
// be accepted: an unknown key does not spoil a record.
test.each([
  ['unsupported-version', { v: 2 }],
  ['body-carries-hash', { hash: 'x' }],
  ['unknown-type', { type: 'constructor' }],
  ['no-device', { device_id: '' }],
  ['bad-lc', { lc: 1.5 }],
  ['no-subject', { subject: null }],
  ['missing-subject-field:keeper_lineage', { subject: {} }],
  ['bad-edges', { subject: { ...merge().body.subject, edges: [{ ...EDGE, more: 1 }] } }],
  ['bad-edges', { subject: { ...merge().body.subject, edges: [{ ...EDGE, seq: 0 }] } }],
  ['hash-mismatch', { lc: 8 }],
  [undefined, { at: 5, later: 'a newer release’s' }],
])('a stored record is refused as %s', (reason, change) => {
  const { name, body } = merge();
  expect(parseRecord(name, JSON.stringify({ ...body, ...change }))).toMatchObject(reason ? { reason } : { ok: true });
});

test('a record is written once, into the month of Greenwich, and read from the disk once', async () => {
  const [root, cache] = [tempFolder(), new Map()];
  // Half an hour before midnight in UTC it is already July further east, yet the record belongs in
  // 202406.
  const append = (record = merge()) => appendRecord(root, record, new Date('2024-06-30T23:30:00Z'));
  expect(await append()).toEqual({ ok: true, written: true });
  expect(existsSync(path.join(root, MONTH, merge().name))).toBe(true);
  expect(await append()).toMatchObject({ ok: true, written: false });
  expect(await append(merge(7, '../out'))).toMatchObject({ reason: 'unsafe-device-id' });
  // Ten to the twelfth has thirteen digits, while a record's name has room for twelve.
  expect(await append(merge(10 ** 12))).toMatchObject({ reason: 'unsafe-record-name' });
  expect(await readLog({ root, cache })).toMatchObject({ opened: 1, devices: ['dev'] });
  // The same cache is used again, so the record comes back though no file is opened.
  expect(await readLog({ root, cache })).toMatchObject({ opened: 0, records: [{ hash: merge().hash }] });
});

// Only record 1 is sound. Record 2 holds the text of 1, 3 is a link, 4 is too large, 5 is only a
// cloud placeholder and 6 is cut short; these five are dropped with a reason. The temporary name
// of 7 and the folder 'my dev' of 8 fit no pattern, so they are not even counted.
test('bad files are dropped and counted, and strays passed over', async () => {
  const textOf = (lc: number) => JSON.stringify(merge(lc).body);
  const outside = tempFolder({ record: textOf(3) });
  const root = tempFolder({
    [`${MONTH}/${merge(1).name}`]: textOf(1),
    [`${MONTH}/${merge(2).name}`]: textOf(1),
    [`${MONTH}/${merge(4).name}`]: textOf(4),
    [`${MONTH}/.${merge(5).name}.icloud`]: '',
    [`${MONTH}/${merge(6).name}`]: textOf(6).slice(0, 40),
    [`${MONTH}/${merge(7).name}.tmp.1.0123abcd`]: textOf(7),
    [`.ostrel_library/log/my dev/202406/${merge(8).name}`]: textOf(8),
  });
  symlinkSync(path.join(outside, 'record'), path.join(root, MONTH, merge(3).name));
  // One byte more than 16 MiB; the text at its start is still that of a good record.
  truncateSync(path.join(root, MONTH, merge(4).name), 16 * 2 ** 20 + 1);
  const { records, dropped, devices } = await readLog({ root });
  expect([records.map(({ lc }) => lc), devices]).toEqual([[1], ['dev']]);
  expect(dropped.map(({ reason }) => reason).sort()).toEqual([
    'confinement',
    'hash-mismatch',
    'not-on-this-disk',
    'too-large',
    'unparseable',
  ]);
});

// The 150 deletions and the device's greeting make 151 records, and the damaged file brings the
// number opened to 152.
test('a long log is read by a thread, also one with damaged files, which are not opened again', async () => {
  const lineageIds = Array.from({ length: 150 }, (_, at) => `l${at}`);
  const log = logAt();
  for (const lineageId of lineageIds) await log.emit('doc-deleted', { lineageId });
  await log.flush();
  const [month = ''] = globSync('.ostrel_library/log/*/*', { cwd: log.root });
  putFiles(log.root, { [`${month}/${merge(900).name}`]: '{"cut' });

  const again = logAt(log.root);
  const [first, second] = [await again.read(), await again.read()];
  expect([first.records.length, first.opened, first.dropped.length]).toEqual([151, 152, 1]);
  // Nothing is opened the second time, yet the damaged file is still reported, because its refusal
  // is remembered together with the file's signature.
  expect([second.records.length, second.opened, second.dropped]).toEqual([151, 0, first.dropped]);
  // The whole text changes the file's signature, so this one file is opened again and is no longer
  // dropped.
  writeFileSync(path.join(log.root, month, merge(900).name), JSON.stringify(merge(900).body));
  expect(await again.read()).toMatchObject({ opened: 1, dropped: [] });

  const stopper = new AbortController();
  stopper.abort();
  // A fresh log has an empty cache, so there is something to read that the signal can stop.
  await expect(logAt(log.root).read(stopper.signal)).rejects.toThrow('abort');
});

test('a log folder that is a link is neither written nor read', async () => {
  const [root, outside] = [tempFolder(), tempFolder({ [`dev/202406/${merge().name}`]: JSON.stringify(merge().body) })];
  mkdirSync(path.join(root, '.ostrel_library'));
  symlinkSync(outside, path.join(root, '.ostrel_library', 'log'));
  const log = logAt(root);
  expect(await log.emit('doc-deleted', { lineageId: 'a' })).toBe(false);
  await log.flush();
  expect(log.lines).toContain('[engine] tombstone not written: confinement-mkdir');
  // The outside folder still holds only what the test put there, and its sound record is not read
  // through the link.
  expect([readdirSync(outside), (await log.read()).records]).toEqual([['dev'], []]);
});

test('first events at once share one device and stand above the log, whatever a stray name claims', async () => {
  // The clock is set from names alone, so the empty file with 41 counts and the greeting gets 42.
  // The name with twelve nines lies beyond what is believed and is passed over.
  const log = logAt(tempFolder({ [`${MONTH}/${merge(41).name}`]: '', [`${MONTH}/${merge(10 ** 12 - 1).name}`]: '' }));
  // Both events ask for the clock while it is still opening and must share that one opening;
  // otherwise there would be two greetings.
  await Promise.all(['a', 'b'].map((lineageId) => log.emit('doc-deleted', { lineageId })));
  await log.flush();
  // The same userDataDir gives the same device, which greets again with 45, just above the 44 in
  // the log.
  const again = logAt(log.root, log.userDataDir);
  await again.emit('doc-deleted', { lineageId: 'c' });
  await again.flush();
  const { records } = await again.read();
  expect(records.map(({ lc, type }) => `${lc} ${type}`).sort()).toEqual([
    '42 device.hello',
    '43 tombstone',
    '44 tombstone',
    '45 device.hello',
    '46 tombstone',
  ]);
  expect(new Set(records.map(({ device_id }) => device_id)).size).toBe(1);
});

test('a stored id that is no safe name is replaced, and a clock that cannot be stored is tried again', async () => {
  const userDataDir = tempFolder();
  const log = logAt(tempFolder(), userDataDir);
  putFiles('/', { [statePath(path.join(userDataDir, 'engine-device'), log.root)]: '{"device_id":"../..","lc":9}' });
  // The stored 9 is thrown away together with the bad id: the greeting takes 1 and the tombstone
  // 2.
  expect((await log.mint('doc-deleted', { lineageId: 'a' }))?.record.body).toMatchObject({
    lc: 2,
    device_id: expect.stringMatching(/^[\w-]{36}$/),
  });
  await log.flush();

  const blocked = logAt();
  // A file stands where the folder for the clock's state should go, so opening fails.
  writeFileSync(path.join(blocked.userDataDir, 'engine-device'), '');
  for (const lineageId of ['a', 'b']) expect(await blocked.emit('doc-deleted', { lineageId })).toBe(false);
  // Two lines, one for each event, show that the first failure was not kept as the answer.
  expect(blocked.lines.filter((line) => line.startsWith('[engine] clock unavailable'))).toHaveLength(2);
});

test('a writer that is killed half-way leaves no record', async () => {
  const root = tempFolder();
  // The child replaces open so that writeFile puts down the first 20 characters and then kills its
  // own process, before appendRecord can finish or tidy up.
  const { killed } = await runChildScript(`
    import fs from 'node:fs/promises';
    import { appendRecord } from ${JSON.stringify(new URL('./log-store.ts', import.meta.url))};
    const { open } = fs;
    fs.open = async (...call) => Object.assign(await open(...call), {
      async writeFile(text) { await this.write(text.slice(0, 20)); process.kill(process.pid, 'SIGKILL'); },
    });
    await appendRecord(${JSON.stringify(root)}, ${JSON.stringify(merge())});`);
  // The device's folder was made before the write, so dev is listed. Nothing is dropped either, so
  // what was left behind does not bear a record's name.
  expect([killed, await readLog({ root })]).toMatchObject([true, { devices: ['dev'], records: [], dropped: [] }]);
});
