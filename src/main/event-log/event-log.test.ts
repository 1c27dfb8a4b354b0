// The log beside the real operations, on real folders.

import { cpSync, existsSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { type LoggedComputer, loggedComputer, readReports } from '../../../test/support/logged-library.ts';
import { seeded } from '../../../test/support/seeded.ts';
import { conflictMarks, slowSync } from '../../../test/support/slow-sync.ts';
import { pngPicture, writeSop, writeZip } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { done, runningClock } from '../../../test/support/versioned-library.ts';
import { digestOf } from '../kit/file-digest.ts';
import { atOnce } from '../kit/in-turns.ts';
import { compare } from './check/disagreement.ts';
import { appendReport } from './check/report-file.ts';
import { ingestPackage, sha256 } from './content/content-store.ts';
import { fold } from './log/fold.ts';

/**
 * Writes an SOP whose one step repeats the title and answers its id. With `hold` it stays an
 * arrival until that id is passed to 'arrivals-admit', as the `approve` operation below does.
 */
const newSop = async ({ documents }: LoggedComputer, title: string, hold = false) =>
  (await documents.writeNew({ title, steps: [{ id: 's', instruction: title }] }, undefined, { hold })).id;

/**
 * Does one operation as `on` and answers its name, or an empty string when the reply was not ok. A
 * refusal is therefore no failure here, since many random picks make no sense for the SOP they
 * hit. Each choice is drawn from `random`, so that a seed decides them.
 */
async function randomOperation(on: LoggedComputer, random: () => number, name: string): Promise<string> {
  // An empty list gives index 0 and so undefined, which is why the callers fall back to an empty
  // string.
  const pick = <T>(list: T[]) => list[Math.floor(random() * list.length)];
  // Sorting by title keeps the order in which the index lists its rows from changing what a seed
  // picks.
  const rows = (await on.rows()).sort((a, b) => a.title.localeCompare(b.title));
  // Both picks are independent, so a merge may be asked for an SOP with itself.
  const [token = '', otherId = ''] = [pick(rows)?.id, pick(rows)?.id];
  const history = token ? await on.history(token) : null;
  const versionId = pick(history?.versions ?? [])?.id ?? '';
  const { ask } = on;
  const commit = () => ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' });

  // A contributor's commit comes first and an editor publishes it, so the role has to change
  // between the two requests. The time expected by the publish is read after the commit; one read
  // earlier would belong to another state of the SOP.
  async function publish() {
    on.set.role = 'contributor';
    const { id } = done(await commit());
    on.set.role = 'editor';
    return ask('document-publish-version', { token: id, expectUpdatedAt: (await on.open(id)).updated_at });
  }

  const operations = {
    new: () => newSop(on, name).then(() => ({ ok: true })),
    approve: async () => ask('arrivals-admit', { id: await newSop(on, name, true) }),
    version: commit,
    publish,
    restore: () => ask('document-revert-to-version', { token, versionId }),
    deletePrior: () => ask('version-delete', { token, versionId }),
    deleteTip: () => ask('version-delete-current', { token }),
    // Half of these turns commit instead, so whole SOPs go less often. The story names such a turn
    // 'delete' all the same.
    delete: async () => (random() < 0.5 ? ask('document-delete', token) : commit()),
    // The folder must exist before the move. It bears the name of this turn, so each move goes to
    // a place of its own.
    move: () =>
      ask('folder-create', { parentRel: '', name }).then(() => ask('doc-move', { slug: token, destRel: name })),
    merge: () => ask('lineage-merge', { keeperId: token, otherId }),
    unmerge: () => ask('lineage-unmerge', { token }),
    split: () => ask('lineage-split', { token, versionId, title: name }),
  };
  const choices = Object.entries(operations);
  // With fewer than two SOPs a new one is forced, as a merge needs two. A merged SOP is unmerged
  // in 30% of its turns and otherwise gets an even pick from the twelve, so its chance is 0.3 +
  // 0.7 / 12, about 36%. Without this, unmerges would be rare.
  const wanted = rows.length < 2 ? 'new' : history?.isMerged && random() < 0.3 ? 'unmerge' : null;
  const [kind = '', operation] = (wanted ? choices.find(([one]) => one === wanted) : pick(choices)) ?? [];
  return (await operation?.())?.ok ? kind : '';
}

test.each([1, 2])('after any operations on two computers the log agrees with the files (%i)', async (seed) => {
  const [home, roomClock, random] = [tempFolder(), runningClock(), seeded(seed)];
  // All computers started here share one home and one clock, so they work on the same library
  // under different users.
  const start = (user: string, isShared = () => true) => loggedComputer({ home, roomClock, user, isShared });
  const [ann, bo] = [await start('Ann'), await start('Bo')];
  const story: string[] = [];
  for (let count = 0; count < 60; count++) {
    const on = random() < 0.5 ? ann : bo;
    // The other computer may have changed the folder since this one last looked, so its index is
    // refreshed before anything is picked from it.
    await on.library.index.refresh();
    story.push(await randomOperation(on, random, `SOP ${count}`));
    // Ann alone checks, so that Bo's clock hears of her records only when he needs it.
    const lineages = (await ann.rows()).length;
    // The story is the message of the expectation: a failure lists the operations that led to it.
    // A library without SOPs gives no verdict line at all, not one that says 0.
    expect(await ann.verdict(), story.join(' ')).toEqual(lineages > 0 ? [`${lineages} agree`] : []);
  }
  // Guards against a run that passes because nearly everything was refused. Refusals add one empty
  // string to the set, so at least ten entries mean at least nine kinds that really succeeded.
  expect(new Set(story).size).toBeGreaterThan(9);
  // While `isShared` answers true, no content of a package is stored beside the log.
  expect(ann.stored('blobs').concat(ann.stored('snapshots'))).toEqual([]);

  // With the log gone, a newcomer has only the packages to go by. Cy's `isShared` is false, which
  // lets the backfill run and write the records anew.
  rmSync(path.join(ann.root, '.ostrel_library', 'log'), { recursive: true });
  expect(await (await start('Cy', () => false)).verdict()).toEqual([`${(await ann.rows()).length} agree`]);
});

test('a version that was split out of a merged SOP does not come back with the unmerge', async () => {
  const ann = await loggedComputer({ isShared: () => true });
  const first = await newSop(ann, 'B');
  const otherId = await ann.commit(first);
  // The keeper A is made within the request. The merge answers the id of the joined SOP's tip, and
  // the later requests address the SOP by it.
  const { tipId: token } = done(await ann.ask('lineage-merge', { keeperId: await newSop(ann, 'A'), otherId }));
  done(await ann.ask('lineage-split', { token, versionId: otherId, title: 'Apart' }));
  done(await ann.ask('lineage-unmerge', { token }));
  // The three are A, B with its first version only, and Apart. Were the split version to return
  // with B, the log and the files would disagree.
  expect(await ann.verdict()).toEqual(['3 agree']);
});

test.each(['merge', 'unmerge'])('the log learns of the %s that a restart has finished', async (which) => {
  const ann = await loggedComputer({ isShared: () => true });
  const [keeperId, otherId] = [await newSop(ann, 'A'), await newSop(ann, 'B')];
  const merge = () => ann.ask('lineage-merge', { keeperId, otherId });
  // The unmerge needs a merged SOP, so that merge is completed before the file calls are made to
  // hang.
  const token = which === 'merge' ? '' : done(await merge()).tipId;
  const killed = Promise.withResolvers<void>();
  // Stands in for a process that is killed: the write of a package never returns, so nothing after
  // it runs. Reads and writes to other files go on, so whatever was noted down before the package
  // write is there for the restart.
  ann.set.onFileCall = ({ file, writes }) => {
    if (!writes || !file.endsWith('.ostrel')) return;
    killed.resolve();
    return new Promise(() => {});
  };
  // The operation itself never ends once it hangs, so the test goes on as soon as the first
  // package write has been reached.
  await Promise.race([which === 'merge' ? merge() : ann.ask('lineage-unmerge', { token }), killed.promise]);
  const restarted = await loggedComputer({ home: ann.home, isShared: () => true });
  expect(await restarted.verdict()).toEqual([which === 'merge' ? '1 agree' : '2 agree']);
});

test('an SOP that was merged before the log began leaves it as two, and comes together again', async () => {
  const ann = await loggedComputer();
  const [keeperId, otherId] = [await newSop(ann, 'A'), await newSop(ann, 'B')];
  const { tipId: token } = done(await ann.ask('lineage-merge', { keeperId, otherId }));
  // Bo's log starts from a library in which the merge is already a fact of the files, with no
  // records of the two SOPs from before it.
  rmSync(path.join(ann.root, '.ostrel_library', 'log'), { recursive: true });
  const bo = await loggedComputer({ home: ann.home, user: 'Bo' });
  expect(await bo.verdict()).toEqual(['1 agree']);
  done(await bo.ask('lineage-unmerge', { token }));
  expect(await bo.verdict()).toEqual(['2 agree']);
  // The same two ids are merged once more. The log must accept this although it has already seen
  // them joined and parted.
  done(await bo.ask('lineage-merge', { keeperId, otherId }));
  expect(await bo.verdict()).toEqual(['1 agree']);
});

/**
 * Two computers with a library folder each, unlike the tests above where they share one. Files
 * pass between them only when `sync` is called, so both can work without knowing of the other's
 * changes.
 */
async function twoOffices() {
  const [ann, bo] = [await loggedComputer({ isShared: () => true }), await loggedComputer({ isShared: () => true })];
  const carry = slowSync(ann.root, bo.root, conflictMarks());
  async function sync(): Promise<void> {
    carry();
    // Files that are carried over arrive behind the program's back, so both indexes have to be
    // refreshed before the next step.
    for (const { library } of [ann, bo]) await library.index.refresh();
  }
  return { ann, bo, sync };
}

test('versions that a colleague deleted are not listed by the one that was made meanwhile, nor do they come back', async () => {
  const { ann, bo, sync } = await twoOffices();
  const id = await newSop(ann, 'Drain');
  const [second = '', third = '', fourth = ''] = await ann.grow(id, 'two', 'three', 'four');
  await sync();
  for (const versionId of [second, third]) done(await bo.ask('version-delete', { token: fourth, versionId }));
  // Ann has not synced since Bo's deletions, so her fifth version is made while her folder still
  // holds the second and third.
  const [fifth = ''] = await ann.grow(fourth, 'five');
  await sync();
  // Each office tidies up and passes the result on before the next one does. Ann has a second turn
  // so that she also settles what Bo's turn brought her.
  for (const { versions } of [ann, bo, ann]) {
    await versions.settleLateSync();
    await sync();
  }
  for (const office of [ann, bo]) {
    const { versions } = await office.history(fifth);
    expect(versions.filter(({ copy, missing }) => copy || missing)).toEqual([]);
    const ids = versions.map((row) => row.id);
    expect(ids).toEqual([id, fourth, fifth]);
    // The fourth version was made on top of the third, but with the second and third gone its
    // parent is the first.
    expect(versions.map((row) => row.parent_version_id)).toEqual([null, id, fourth]);
  }
});

test('an edit records nothing, a move its place, and a discarded blank SOP its end', async () => {
  const ann = await loggedComputer({ isShared: () => true });
  const id = await newSop(ann, 'Drain');
  await ann.edit(id, { title: 'Drain the vat' });
  await ann.ask('folder-create', { parentRel: '', name: 'Hall' });
  done(await ann.ask('doc-move', { slug: id, destRel: 'Hall' }));
  // Records are not taken to come in order, so they are sorted by their counter, which rises with
  // each record that a computer issues.
  const records = (await ann.eventLog.records()).sort((a, b) => a.lc - b.lc);
  expect(records.map(({ type }) => type)).toEqual(['device.hello', 'version', 'placement', 'placement']);
  // The stem is still 'drain' after the title became 'Drain the vat': the edit did not rename the
  // file.
  expect(records.at(-1)?.subject).toEqual({ lineage_id: id, folder: 'Hall', stem: 'drain' });

  done(await ann.ask('document-discard-blank', done(await ann.ask('document-create-blank', {})).id));
  expect(await ann.verdict()).toEqual(['1 agree']);
});

/** Until the test ends, every file of the log is opened by `instead`. */
function troubleTheLog(instead: (open: () => Promise<fs.FileHandle>) => Promise<fs.FileHandle>) {
  // The real function is taken before the spy replaces it. Looked up later, `open` would be the
  // spy itself and call itself without end.
  const { open } = fs;
  const spy = vi.spyOn(fs, 'open').mockImplementation((file, ...rest) => {
    // Nothing is opened until `instead` calls this, so it can refuse, delay or allow each call.
    const real = () => open(file, ...rest);
    return String(file).includes(path.join('.ostrel_library', 'log')) ? instead(real) : real();
  });
  onTestFinished(() => spy.mockRestore());
}

test.each(['ENOSPC', 'EROFS'])('a log that fails with %s changes no reply', async (code) => {
  const ann = await loggedComputer();
  troubleTheLog(() => Promise.reject(Object.assign(new Error(code), { code })));
  const [keeperId, otherId] = [await ann.commit(await newSop(ann, 'A')), await newSop(ann, 'B')];
  // The merge must succeed as if the log had been written. The failure shows only in the program's
  // own lines, checked next.
  done(await ann.ask('lineage-merge', { keeperId, otherId }));
  expect(ann.lines.join('\n')).toContain('[engine] merge not written: write-failed:');
  expect(ann.stored('log')).toEqual([]);
});

test('a log that stands still holds a merge up for a second at most, and a late record stays with its library', async () => {
  const [clock, disk, waits] = [fakeClock(), Promise.withResolvers<void>(), [0]];
  let root = '';
  // Notes how long each wait may last but still uses real timers, so that the patience really runs
  // out.
  const after: typeof clock.after = (ms, run) => {
    waits.push(ms);
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  };
  const ann = await loggedComputer({ clock: { after }, root: () => root });
  root = ann.root;
  troubleTheLog((open) => disk.promise.then(open));
  const [keeperId, otherId] = [await newSop(ann, 'A'), await newSop(ann, 'B')];
  // Only the waits of the merge count, not those of the two new SOPs.
  waits.length = 0;
  done(await ann.ask('lineage-merge', { keeperId, otherId }));
  // One mint of 600 ms and two appends of 200 ms make exactly 1000. The sum has no start value and
  // throws on an empty list, so a merge that never waited would fail the test as well.
  expect(waits.reduce((sum, ms) => sum + ms)).toBeLessThanOrEqual(1000);

  // The library is changed while the records still hang. Only then is the disk released, so the
  // late writes must go to the folder they began with and leave the new one untouched.
  root = tempFolder();
  disk.resolve();
  await vi.waitUntil(() => ann.stored('log').filter((file) => file.endsWith('.json')).length >= 6);
  await ann.eventLog.leaveLibrary();
  expect(existsSync(path.join(root, '.ostrel_library'))).toBe(false);
});

test('an older library is backfilled past a broken file, and nothing is said twice', async () => {
  const ann = await loggedComputer();
  const file = (name: string) => path.join(ann.root, 'Hall', `${name}.ostrel`);
  await writeSop(file('a'), { id: 'a', merge_layers: [{ consumed_lineage_id: 'z' }], prior_lineage_id: 'a' } as object);
  for (const id of ['b', 'cut']) await writeSop(file(id), { id });
  await writeSop(path.join(ann.root, '.ostrel_library/versions/b/b0.ostrel'), {
    id: 'b0',
    lineage_id: 'b',
    version_seq: 0,
  });
  // What is left of the archive is too short to be read, so this package can never be covered.
  truncateSync(file('cut'), 50);
  expect([await ann.sweep(), await ann.sweep()]).toEqual([2, 1]);
  expect(await ann.verdict()).toEqual(['2 agree']);

  const restarted = await loggedComputer({ home: ann.home });
  await restarted.sweep();
  const types = (await restarted.eventLog.records()).map(({ type }) => type).filter((type) => type !== 'device.hello');
  // Three versions stand for a, b and the archived b0, and two placements for a and b. Further
  // sweeps and a restart have added no second record of any of them.
  expect(types.sort()).toEqual(['folder.create', 'merge', 'placement', 'placement', 'version', 'version', 'version']);

  // New times make the broken file look changed, though its bytes are the same. It must not keep
  // the backfill from being caught up: the two readable lineages count as 2/2 and the broken one
  // apart.
  await fs.utimes(file('cut'), 1, 1);
  await (await loggedComputer({ home: ann.home })).sweep();
  const covered = await loggedComputer({ home: ann.home });
  await covered.sweep();
  expect(covered.lines).toContain('[backfill] test: caught up (2/2 lineages, 1 without a stable id)');
});

test('a reader’s sweep checks the library and adds nothing to it', async () => {
  const ann = await loggedComputer({ mayWrite: () => false });
  await writeSop(path.join(ann.root, 'a.ostrel'));
  expect([await ann.verdict(), ann.stored('')]).toEqual([['1 engine-has-no-record'], []]);
});

test('the backfill leaves a gibibyte of the disk free', async () => {
  // Only ten bytes lie above the gibibyte, too few for the picture, so the package stays pending.
  const ann = await loggedComputer({ freeBytes: async () => 2 ** 30 + 10 });
  await writeSop(path.join(ann.root, 'a.ostrel'), { steps: [{ picture: pngPicture() }] });
  await ann.sweep();
  expect(ann.stored('blobs')).toEqual([]);
  expect(ann.lines.join('\n')).toContain(' pending=1 (0/1 lineages covered)');
});

test('a package becomes a blob for each picture and a snapshot that names them', async () => {
  const [root, picture] = [tempFolder(), pngPicture()];
  const pkgPath = path.join(root, 'a.ostrel');
  // One reference for each case: the exact name of an entry, a foreign path that matches by its
  // last part `b.png`, a name found nowhere, which becomes null, and an empty one, which is left
  // as it is.
  const steps = [
    { frame_path: 'frames/a.png', edited_path: 'C:\\x\\b.png', annotated_path: 'frames/gone.png' },
    { frame_path: '' },
  ];
  await writeZip(pkgPath, {
    'frames/a.png': picture,
    'frames/b.png': picture,
    'manifest.json': JSON.stringify({ frames_dir: 'x', steps }),
  });
  const packageSha = await digestOf(pkgPath);
  // Both entries hold the same bytes and so share one blob. Storing the package again writes none.
  expect(await ingestPackage(root, pkgPath)).toMatchObject({ packageSha, blobsWritten: 1 });
  expect(await ingestPackage(root, pkgPath)).toMatchObject({ packageSha, blobsWritten: 0 });
  const blob = `blob:${sha256(picture)}`;
  const snapshot = path.join(root, '.ostrel_library/snapshots', packageSha.slice(0, 2), `${packageSha}.json`);
  expect(JSON.parse(readFileSync(snapshot, 'utf8'))).toEqual({
    steps: [{ frame_path: blob, edited_path: blob, annotated_path: null }, { frame_path: '' }],
  });

  writeFileSync(pkgPath, 'no archive');
  await expect(ingestPackage(root, pkgPath)).rejects.toThrow();
});

test.each(['sweep', 'sweep where the backfill is off', 'quit'])(
  'what was replaced or deleted is gone after the next %s',
  async (when) => {
    let isShared = false;
    const ann = await loggedComputer({ isShared: () => isShared });
    // Each package holds its own picture and the one of `kept`, which makes three distinct blobs,
    // not six.
    const pictures = { replaced: pngPicture(8, 8), deleted: pngPicture(9, 9), kept: pngPicture(10, 10) };
    for (const [id, picture] of Object.entries(pictures)) {
      await writeSop(path.join(ann.root, `${id}.ostrel`), { id, steps: [{ picture }, { picture: pictures.kept }] });
    }
    await ann.sweep();
    expect(ann.stored('blobs')).toHaveLength(3);
    const [anyBlob = ''] = ann.stored('blobs');
    // A copy under a temporary name holds the same picture, so it has to go with the blob.
    cpSync(anyBlob, `${anyBlob}.tmp.1.0123abcd`);

    const image_data = `data:image/png;base64,${pngPicture(11, 11).toString('base64')}`;
    await ann.edit('replaced', { steps: [{ id: 'step-1', instruction: '', image_data, replaces_photo: true }] });
    done(await ann.ask('document-delete', 'deleted'));
    await ann.commit('kept');
    // The first sweep needed false to fill the stores. From here on only the plain sweep may
    // backfill, so the other two cases show that tidying does not depend on it.
    isShared = when !== 'sweep';
    await (when === 'quit' ? ann.eventLog.leaveLibrary() : ann.sweep());
    // The package that went to the archive has not been hashed there, and none is read for tidying.
    expect([ann.stored('blobs'), ann.stored('snapshots')]).toEqual([[], []]);
  },
);

test('a report holds no text from a file, and no more lines than fit', async () => {
  const place = { stateDir: tempFolder(), root: '/library' };
  const line = {
    lineage_id: '/home/ann/Secret plan',
    reason: 'different-version',
    resolver: 'x'.repeat(200),
    engine: null,
    engine_nodes: 1,
    engine_leaves: 1,
    engine_pending: 0,
  } as const;
  const { counts } = atOnce(compare(new Map(), fold([])));
  const report = { total: 9, agreed: 0, disagreed: 9, counts, lines: Array(9).fill(line) };
  // Two of the nine lines fit into 1600, so seven are counted as left out. The known report below
  // writes none of its nine, which is why two disagreements are found in all.
  appendReport({ ...place, report, context: { reason: 'startup+backfill' }, limits: { max: 1600 } });
  appendReport({ ...place, report, isKnown: true });
  const { comparisons, disagreements } = readReports(place.stateDir, place.root);
  expect(comparisons).toMatchObject([{ reason: 'startup+backfill', lines_left_out: 7 }, { lines_left_out: 9 }]);
  expect(disagreements).toHaveLength(2);
  expect(disagreements[0]).toMatchObject({ lineage_id: '(left out)', resolver: 'x'.repeat(128) });
});
