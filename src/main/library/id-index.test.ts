/*
 * Checks which file an id leads to, and how that answer keeps up with saves, moves, copies and
 * walks of the library. The first tests write packages to a disk and go through `openLibrary`;
 * since `put` alone doesn't tell the index, they call `refresh` or `follow` before they ask. The
 * last group builds the index over walks that the test ends by hand, which makes it possible to
 * act while one is still running.
 */
import { cpSync, mkdirSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { openLibrary } from '../../../test/support/open-library.ts';
import { createPackages } from '../packages/packages.ts';
import { signOfPlace } from '../packages/place.ts';
import { createIdIndex } from './id-index.ts';
import type { ReadPackage } from './listing/library-walk.ts';
import { factsOf } from './listing/package-facts.ts';

// `Alpha/x` comes first by path, yet `Beta/report` wins because its name fits the title "Report".
test('an id in two files goes to the one named after its title, and saving the other does not draw it away', async () => {
  const { library, put, at, lines } = openLibrary();
  const paths = [at('Alpha/x.ostrel'), at('Beta/report.ostrel')] as const;
  for (const name of ['Alpha/x', 'Beta/report']) await put(name, { id: 'same', title: 'Report' });
  await library.index.refresh();
  // The second walk meets the same duplicate, and the log must still hold a single line about it.
  await library.index.refresh();

  expect(library.index.pathOf('same')).toBe(paths[1]);
  expect(library.index.duplicates()).toEqual([{ id: 'same', paths }]);
  // The losing file may not claim the id, so a save there leaves the id with the winner.
  expect(paths.map((file) => library.index.mayIndexAt('same', file))).toEqual([false, true]);
  expect(lines).toEqual(['[id-index] 1 duplicate id(s) — deterministic winner chosen: same']);
});

test('a folder that somebody copies holds copies for everybody, also after the SOP has moved', async () => {
  const { root, library, ask, put, at, stamp } = openLibrary();
  await put('Plant/vat', { id: 'v', lineage_id: 'L', title: 'Vat' });
  // Stamped before the copying, so both folders hold the same bytes and the packages themselves
  // can't say which is the copy.
  await stamp('Plant/vat');
  cpSync(at('Plant'), at('Old'), { recursive: true });
  const seen = async () => {
    // A library opened anew on the same root at each look, standing for somebody who saw none of
    // the earlier moves. What it finds must follow from the files.
    const colleague = openLibrary({ root: () => root }).library;
    for (const { index } of [library, colleague]) await index.refresh();
    return [library, colleague].map(({ index }) => path.relative(root, index.pathOf('v') ?? ''));
  };
  // Polled, as both views need to agree only after a while, not at the moment of the reply.
  const everybodySees = (place: string) => expect.poll(seen).toEqual([place, place]);
  await everybodySees('Plant/vat.ostrel');
  await ask('folder-rename', { rel: 'Plant', newName: 'Plant Works' });
  await everybodySees('Plant Works/vat.ostrel');
  mkdirSync(at('Plant Yard'));
  await ask('doc-move', { slug: 'v', destRel: 'Plant Yard' });
  await everybodySees('Plant Yard/vat.ostrel');
});

test('a moved SOP is written anew only where a copy could pass for it, and has moved also when that fails', async () => {
  // Writing the manifest always fails here, so `EIO` in the log betrays each attempt to do so.
  const stampManifest = () => Promise.reject(new Error('EIO'));
  const { library, ask, put, at, lines } = openLibrary({ packages: { ...createPackages(), stampManifest } });
  await put('lone', { id: 'l', lineage_id: 'M', title: 'Lone' });
  // Both files carry the sign of the place `vat`, which makes the one in the root the SOP and
  // `A/vat` its copy. Once the SOP has left that place, the sign no longer speaks for it, so it
  // has to be written anew.
  for (const name of ['vat', 'A/vat']) await put(name, { id: 'v', lineage_id: 'L', place: signOfPlace('vat') });
  await library.index.refresh();
  mkdirSync(at('Plant'));
  expect(await ask('doc-move', { slug: 'l', destRel: 'Plant' })).toEqual({ ok: true, rel: 'Plant', slug: 'lone' });
  // Checked before the second move, because the log keeps growing. The lone SOP has no rival, so
  // nothing was written for it.
  expect(lines.join()).not.toContain('EIO');
  expect(await ask('doc-move', { slug: 'v', destRel: 'Plant' })).toEqual({ ok: true, rel: 'Plant', slug: 'vat' });
  // The failed writing reaches the log only: the reply was a success and the index knows the new
  // path.
  expect([library.index.pathOf('v'), lines.join()]).toEqual([at('Plant/vat.ostrel'), expect.stringContaining('EIO')]);
});

test('an id in two files goes to the one that was written from the other, whatever their names', async () => {
  const { library, put, at } = openLibrary();
  // Despite its name, `before` is the later hour, 10:00 against 09:00. This way the times speak
  // for the wrong file in the first pair.
  const [before, after] = ['2026-05-01T10:00:00.000Z', '2026-05-01T09:00:00.000Z'];
  await put('Alpha/report', { id: 'same', title: 'Report', updated_at: before });
  // `edit_sessions` names the time at which `Alpha/report` was last updated, so this file was
  // written from that one. It wins over both the later time and the better name of the other.
  await put('Beta/x', { id: 'same', title: 'Report', updated_at: after, edit_sessions: [before] });
  // For `p` neither file mentions the other and both names fit the title, so the later
  // `updated_at` decides: 10:00 in `Beta`.
  await put('Alpha/plan', { id: 'p', title: 'Plan', updated_at: after });
  await put('Beta/plan', { id: 'p', title: 'Plan', updated_at: before });
  await library.index.refresh();
  expect(['same', 'p'].map(library.index.pathOf)).toEqual([at('Beta/x.ostrel'), at('Beta/plan.ostrel')]);
});

test('what was merged into an SOP is told by its current version, not by a copy from before the last merge', async () => {
  const { library, put } = openLibrary();
  const merge_layers = ['M', 'N'].map((consumed_lineage_id, at) => ({ seq: at + 1, consumed_lineage_id }));
  const kept_copy = { of: 'v1', from: null, at: null };
  await put('report', { id: 'v1', lineage_id: 'L', merge_layers });
  // The copy knows only the first layer, `M`. Were it asked instead of the current version, `N`
  // would be missing from the answer.
  await put('report_01', { id: 'k', lineage_id: 'L', merge_layers: merge_layers.slice(0, 1), kept_copy });
  await library.index.refresh();
  expect(library.index.lineagesMeaning('L')).toEqual(['L', 'M', 'N']);
});

test('an id that went to the archive leads on to the visible version; one that was deleted does not', async () => {
  const { library, put, at } = openLibrary();
  await put('report', { id: 'v1', lineage_id: 'L' });
  await put('stray', { id: 'v0', lineage_id: 'L' });
  await library.index.refresh();
  mkdirSync(at('.ostrel_library/versions/L'), { recursive: true });
  // Archived by hand under its lineage's folder, where a walk can still tell what became of `v1`.
  // `v0` is deleted outright and leaves no such trace.
  renameSync(at('report.ostrel'), at('.ostrel_library/versions/L/v1.ostrel'));
  await rm(at('stray.ostrel'));
  await put('report', { id: 'v2', lineage_id: 'L' });
  // By its date the newest of the lineage, but marked as a kept copy, so `v1` must lead to `v2`
  // and not to `k`.
  await put('copy', { id: 'k', lineage_id: 'L', created_at: '2030', kept_copy: { of: 'v2', from: null, at: null } });
  await library.index.refresh();

  // `v2` gives null for another reason than `v0`: it is the current version itself, so there is
  // nothing to lead on to.
  expect(['v1', 'v0', 'v2', 'unseen'].map(library.index.currentIdForStaleToken)).toEqual(['v2', null, null, null]);
  // The last known path is a memory and not a claim: `v2` now lies at that very place.
  expect([library.index.pathOf('v1'), library.index.lastKnownPathOf('v1')]).toEqual([null, at('report.ostrel')]);
});

test('a saved file is read again by itself; anything else that a change brings takes a walk', async () => {
  const { library, put, at } = openLibrary();
  const { index } = library;
  // `onlyThese` promises that nothing but the named files has changed, which lets the index read
  // them alone.
  const changed = (name: string, onlyThese = true) => index.follow({ files: [at(`${name}.ostrel`)], onlyThese });
  await put('report', { id: 'v1', lineage_id: 'L', title: 'Report' });
  await index.refresh();
  // Written without telling the index. As long as its title is missing, no walk has taken place.
  await put('unannounced', { id: 'other', title: 'Other' });

  await put('report', {
    id: 'v1',
    lineage_id: 'L',
    title: 'Renamed',
    merge_layers: [{ seq: 1, consumed_lineage_id: 'M' }],
  });
  await changed('report');
  expect([index.titles(), index.lineagesMeaning('L')]).toEqual([['Renamed'], ['L', 'M']]);
  await changed('report', false);
  expect(index.titles()).toEqual(['Renamed', 'Other']);

  // The same file now holds another id. The old one must be let go, or two ids would lead to one
  // path.
  await put('report', { id: 'v2', lineage_id: 'L' });
  await changed('report');
  expect(['v1', 'v2'].map(index.pathOf)).toEqual([null, at('report.ostrel')]);
});

describe('while a walk is under way', () => {
  /** An index whose walks end when the test says what they found. */
  function slowIndex() {
    const state = { root: '/lib', lines: [] as string[] };
    // In the order in which the walks began, so `find(1, …)` can end the second before the first.
    const walks: PromiseWithResolvers<ReadPackage[]>[] = [];
    const index = createIdIndex({
      root: () => state.root,
      log: (line) => state.lines.push(line),
      readPackage: async () => null,
      readPackages() {
        const walk = Promise.withResolvers<ReadPackage[]>();
        walks.push(walk);
        return walk.promise;
      },
    });
    async function find(nth: number, paths: Record<string, string>) {
      const found = Object.entries(paths).map(([id, abs]) => ({ abs, facts: factsOf({ id }) }));
      walks[nth]?.resolve(found.map((file) => ({ ...file, folder: '', stem: '', fileTimeMs: 0 })));
      // Lets the promise callbacks that are already waiting run first, so the index has taken in
      // the result when `find` returns.
      await new Promise(setImmediate);
    }
    return { state, index, walks, find };
  }

  test('a stream of changes neither starves the index nor piles up walks', async () => {
    const { index, walks, find } = slowIndex();
    const ended: number[] = [];
    // The first call starts a walk; the three that come during it share one more, as the first may
    // have passed their changes by. Four requests thus make two walks.
    for (let change = 0; change < 4; change++) void index.refresh().then(() => ended.push(change));

    await find(0, { a: '/lib/a' });
    // The first result counts at once, although newer changes are waiting. Otherwise steady saving
    // could keep the index empty for good.
    expect([index.pathOf('a'), ended]).toEqual(['/lib/a', [0]]);
    await find(1, { b: '/lib/b' });
    expect([index.pathOf('a'), index.pathOf('b'), ended, walks.length]).toEqual([null, '/lib/b', [0, 1, 2, 3], 2]);
  });

  test('requests wait for the first one, and for no later one', async () => {
    const { index, find } = slowIndex();
    void index.build();
    const early = index.whenBuilt(() => index.pathOf('a'));
    await find(0, { a: '/lib/a' });
    void index.refresh();
    // The second `whenBuilt` isn't awaited: once the first build is done it must hand back the
    // plain value, even with another walk under way.
    expect([await early, index.whenBuilt(() => index.pathOf('a'))]).toEqual(['/lib/a', '/lib/a']);
  });

  test('what the program did meanwhile is not undone by it', async () => {
    const { index, find } = slowIndex();
    void index.refresh();
    // The walk began before these two calls, so its findings are older than they are: it lacks
    // `new` and still lists `deleted`. What was done later has to win on both counts.
    index.record('new', '/lib/new');
    index.forgetPath('/lib/deleted');
    await find(0, { deleted: '/lib/deleted', a: '/lib/Team/a' });
    expect(['new', 'deleted'].map(index.pathOf)).toEqual(['/lib/new', null]);

    void index.refresh();
    index.moved('/lib/Team', '/lib/Staff');
    // This walk finds nothing, as if it had passed `Staff` before the move and `Team` after it.
    // The moved file must not drop out of the index for that.
    await find(1, {});
    expect(index.pathOf('a')).toBe('/lib/Staff/a');
  });

  test('a new root does not wait for it, and its late result is dropped', async () => {
    const { state, index, find } = slowIndex();
    void index.refresh();
    state.root = '/other';
    void index.refresh();
    // The second walk can be ended while the first is pending, which shows that it didn't queue
    // behind it. The first then reports for a root that is no longer open.
    await find(1, { a: '/other/a' });
    await find(0, { a: '/lib/a' });
    expect(index.pathOf('a')).toBe('/other/a');
  });

  test('a walk that fails leaves the index as it was', async () => {
    const { state, index, walks } = slowIndex();
    index.record('a', '/lib/a');
    const refreshing = index.refresh();
    walks[0]?.reject(new Error('no luck'));
    // The refresh ends normally even though its walk failed; a rejection would fail the test here.
    // The error shows only in the log.
    await refreshing;
    expect([index.pathOf('a'), state.lines]).toEqual(['/lib/a', ['[id-index] refresh failed: no luck']]);
  });
});
