/*
 * Checks what the library's listing shows for real packages and process files written to disk.
 * Each test opens a library of its own, puts files into it, asks for the listing through the
 * request or the library's methods, and compares the rows with what the folder holds. The index
 * from ids to files is filled by a separate walk, so a test that depends on duplicates or last
 * known places calls `library.index.refresh()` after its files are written. Files changed after
 * that refresh show what the index remembers, as opposed to what the disk holds now.
 */
import { mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { openLibrary } from '../../../../test/support/open-library.ts';
import { SOP_TIME, type SopDraft, writeZip } from '../../../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import { allDocs, allProcesses } from '../../../shared/listing.ts';
import { createProcess, makeTextStep } from '../../processes/process-format.ts';

/**
 * Takes one digit only, since the zero before it is fixed: `day(2)` is 2 February at 08:00 UTC. A
 * higher number is a later time, and the tests rely on that to say which file is newer.
 */
const day = (number: number) => `2026-02-0${number}T08:00:00.000Z`;
/**
 * The form of a row id that the listing makes up itself, for a file whose own id cannot serve as
 * the row's id.
 */
const token = expect.stringMatching(/^lcopy\.[0-9a-f]{16}$/);
const ARCHIVE = '.ostrel_library/versions';

describe('the tree', () => {
  test('holds every folder, newest rows first, and nothing of what is skipped', async () => {
    const { root, ask, put, at } = openLibrary();
    await put('old', { updated_at: day(1), department: 'Lab', category: 'Safety' });
    // Without `updated_at` the row is expected to show the creation time, and without a version
    // the label 1.0.
    await put('new', { updated_at: undefined, created_at: day(2), version: undefined });
    await put('b/inner');
    // Each of these folders gets a package called `no`, which must turn up nowhere. `Nested` is
    // passed over with all below it because the next step gives it a `.ostrel_library` folder, as
    // a library of its own would have.
    for (const skipped of ['.git', 'library-backup-pre-root-change-1/x', 'Nested', 'Nested/below'])
      await put(`${skipped}/no`);
    // `A/B` shows that empty folders are listed, and `folder.ostrel` that a directory stays a
    // folder even when its name ends like a package.
    for (const folder of ['A/B', 'Nested/.ostrel_library', 'folder.ostrel']) mkdirSync(at(folder), { recursive: true });
    // Two bytes are the start of a zip but not a whole one, so the file counts as still arriving
    // and not as broken.
    putFiles(root, { 'arriving.ostrel': 'PK', 'notes.txt': '' });
    // Neither link may be followed: the first would list `old` twice, the second leads from `A`
    // back to the root and would never end.
    symlinkSync(at('old.ostrel'), at('link.ostrel'));
    symlinkSync(root, at('A/loop'));

    const listing = await ask('library-list');

    expect(listing).toMatchObject({ activeFolder: '', rootName: path.basename(root), idConflicts: [] });
    // `toMatchObject` lets a row have more fields than named here, but an array must match in
    // length and order. One extra row from a skipped folder would therefore fail the test.
    expect(listing.tree.rootDocs).toMatchObject([
      { title: 'new', version: '1.0', updated_at: day(2), filename: 'new.json', drift: null, proposals: [] },
      { title: 'old', syncing: false, versionCount: 1 },
      { title: 'arriving', syncing: true, version: null, lineage_id: null },
    ]);
    expect(listing.tree.folders).toMatchObject([
      { path: 'A', depth: 1, docs: [] },
      { path: 'A/B', name: 'B', depth: 2, docs: [], processes: [] },
      { path: 'b', docs: [{ title: 'inner', folder: 'b' }] },
      { path: 'folder.ostrel' },
    ]);
    // Departments group by what the manifest says, not by folder, so `inner` stands beside the
    // root's rows although it lies in `b`.
    expect(listing.departments).toMatchObject({
      Uncategorized: { General: [{ title: 'new' }, { title: 'arriving' }, { title: 'inner' }] },
      Lab: { Safety: [{ title: 'old', copy: false, copyLabel: null }] },
    });
  });

  test('a walk serves whoever needs none that began later', async () => {
    const { library, ask, put } = openLibrary();
    await put('a');
    await ask('library-list');
    // Lies after the first listing's walk and before `b` is written. A caller who passes this time
    // must not be served from that earlier walk.
    const asked = performance.now();
    await put('b');
    const titles = async (since?: number) => (await library.listedSops(since)).map(({ row }) => row.title);
    // The three calls run in order, and must: 0 accepts the old walk, which knows only `a`.
    // `asked` then forces a new walk, after which `b` would be known to a caller passing 0 too.
    expect([await titles(0), await titles(asked), await titles()]).toEqual([['a'], ['a', 'b'], ['a', 'b']]);
  });

  test('broken and strange packages take nothing else with them', async () => {
    const { ask, put, at, fileOf } = openLibrary();
    await put('sound', { updated_at: day(1) });
    await writeZip(at('no-manifest.ostrel'), { 'a.txt': '' });
    for (const [name, text] of Object.entries({ cut: '{"id":', nothing: 'null' })) {
      await writeZip(at(`${name}.ostrel`), { 'manifest.json': text });
    }
    // Nearly every field has the wrong type, and the id would climb out of a folder if it were
    // used as a file name. Fields fall back one by one: of the tags only the two strings stay, and
    // the number 2 as a version gives 1.0.
    const strange = {
      id: '../x',
      title: 5,
      updated_at: {},
      created_at: [],
      version: 2,
      tags: [1, 'lab', 'safety'],
      changelog: [null],
    };
    // Used as plain object keys, this department and category would write `polluted` onto the
    // prototype that all objects share. The two history entries count though they are no objects,
    // which with the file itself makes 3 versions.
    const names = { department: '__proto__', category: 'polluted', version_history: [null, 7], kept_copy: 'yes' };
    const author = 'x'.repeat(2 ** 20);
    await writeZip(at('strange.ostrel'), { 'manifest.json': JSON.stringify({ ...strange, ...names, author }) });

    const { tree, departments } = await ask('library-list');

    const titles = (unreadable?: true) =>
      tree.rootDocs
        .filter((row) => row.unreadable === unreadable)
        .map((row) => row.title)
        .sort();
    expect([titles(), titles(true)]).toEqual([
      ['sound', 'strange'],
      ['cut', 'no-manifest', 'nothing'],
    ]);
    const row = tree.rootDocs.find(({ title }) => title === 'strange');
    expect(row).toMatchObject({ id: token, created_at: '', version: '1.0', tags: ['lab', 'safety'], versionCount: 3 });
    expect(row?.author).toHaveLength(500);
    expect(Date.parse(row?.updated_at ?? '')).toBeGreaterThan(0);
    expect(await fileOf(row?.id ?? '')).toBe(at('strange.ostrel'));
    // `JSON.parse` makes `__proto__` an ordinary own key, so finding it here shows that the
    // department was a real entry and survives being sent.
    expect(Object.keys(JSON.parse(JSON.stringify(departments)))).toContain('__proto__');
    expect({}).not.toHaveProperty('polluted');
  });

  test('files that are still in the cloud are never read, and each id leads to its own file', async () => {
    const { root, library, put, at, rows, fileOf, manifestsRead } = openLibrary({ platform: 'darwin' });
    await put('Sales/checklist');
    await put('Lab/checklist');
    // The placeholder is how macOS marks a file that iCloud has taken off the disk. With it
    // present, `Lab/checklist` must count as syncing although a package was put there too.
    putFiles(root, { 'Lab/.checklist.ostrel.icloud': '', 'Support/checklist.ostrel': '' });
    // Gives the empty file a length without writing any data, as with a file whose contents are
    // not on this disk.
    truncateSync(at('Support/checklist.ostrel'), 100_000);
    await library.index.refresh();

    const listed = await rows();

    // Two walks have run, the index's and the listing's, but they share one probe, so even the
    // readable manifest is read just once.
    expect(manifestsRead).toEqual(['Sales/checklist.ostrel']);
    for (const [name, row] of Object.entries(listed)) {
      expect([row.syncing, row.copy, await fileOf(row.id)]).toEqual([
        !/Sales/.test(name),
        undefined,
        at(`${name}.ostrel`),
      ]);
    }
    // Without this count, the loop above would also pass if rows were absent.
    expect(Object.keys(listed)).toHaveLength(3);
  });

  test('a manifest is read again only when its file changed, archived ones too', async () => {
    const { library, put, rows, manifestsRead } = openLibrary();
    await put('a', { id: 'a2', lineage_id: 'a', parent_version_id: 'a1' });
    await put(`${ARCHIVE}/a/a1`, { id: 'a1', lineage_id: 'a' });
    await put('b');
    await rows();
    await library.index.refresh();
    // Two packages and one archived version make three reads, and the refresh after the listing
    // adds none. `splice(0)` also empties the record, so the last check sees only what was read
    // after the change.
    expect(manifestsRead.splice(0)).toHaveLength(3);

    await put('b', { title: 'Changed' });
    expect((await rows()).b?.title).toBe('Changed');
    expect(manifestsRead).toEqual(['b.ostrel']);
  });

  test('process files are listed in any state, and files with one id as copies', async () => {
    const { root, ask, lines } = openLibrary();
    const plan = JSON.stringify(
      createProcess({ title: 'Plan', steps: [makeTextStep({ text_body: 'Go' })] }, { id: 'p' }),
    );
    // Turns the plan into a second process, `w`, in two states that differ only in `updated_at`.
    const [earlier, later] = [1, 2].map((n) =>
      plan.replaceAll('"p"', '"w"').replace(/("updated_at":)"[^"]*"/, `$1"${day(n)}"`),
    );
    // The later file has the numbered name, so the test shows that time outweighs the name. The
    // two plans below are equal in time, and there the plain name wins.
    putFiles(root, { 'A/week.osproc': `${earlier}`, 'Z/week_1.osproc': `${later}` });
    putFiles(root, { 'plan (1).osproc': plan, 'Z/plan.osproc': plan, 'bad.osproc': 'secret', 'empty.osproc': '' });

    const rows = Object.fromEntries(allProcesses((await ask('library-list')).tree).map((row) => [row.slug, row]));

    expect(rows).toMatchObject({
      plan: { id: 'p', title: 'Plan', step_count: 1, folder: 'Z', syncing: false },
      'plan (1)': { id: 'p', copy: true, copyLabel: 'Copy' },
      week: { id: 'w', copy: true },
      bad: { id: null, title: 'bad', step_count: null, unreadable: true, syncing: false },
      empty: { id: null, syncing: true },
    });
    // Main files must have no `copy` flag at all.
    expect([rows.plan?.copy, rows.week_1?.copy, rows.empty?.copy]).toEqual([undefined, undefined, undefined]);
    expect(lines.join()).toContain('[walk] bad.osproc: materialized but unparseable');
    // A broken file is logged by name and reason; its contents must stay out of the log.
    expect(lines.join()).not.toContain('secret');
  });
});

describe('several files of one SOP', () => {
  const first = { id: 'a', lineage_id: 'L', title: 'Report', manifest_rev: 2, created_at: day(1) };
  // Names revision 2 and the time of `first`, so `second` was made from exactly the state in which
  // `first` lies there.
  const madeFromFirst = { parent_version_id: 'a', parent_manifest_rev: 2, parent_opened_updated_at: SOP_TIME };
  const second = { ...first, ...madeFromFirst, id: 'b', created_at: day(2) };
  // The label made from this name drops `.local` and the apostrophe: “Copy from Zoë ONeil”.
  const kept = { ...second, kept_copy: { of: 'a', from: 'Zoë O’Neil.local', at: day(2) } };
  const conflict = "report (Laptop's conflicted copy 2026-05-01)";

  // Each case gives the files by name, then what each row should show as `id: label`. `place`
  // stands for a row whose id is made for its file because another row already has the document's
  // id. So `A/report (1)` becomes `place: Copy` while `B/report` keeps `a`.
  test.each<[string, Record<string, SopDraft>, Record<string, string>]>([
    [
      'an earlier version that was put away is a copy',
      { report: first, next: second },
      { next: 'b', report: 'a: Copy' },
    ],
    [
      'of files with one id, the one named after its title is main',
      { 'A/report (1)': first, [conflict]: first, 'B/report': first },
      { 'B/report': 'a', 'A/report (1)': 'place: Copy', [conflict]: 'place: Copy from Laptop' },
    ],
    [
      'of files from an earlier release, those that were put away are copies',
      { 'Archive/report': first, 'Line 3/report': first, 'Line 3 - Copy/report': first },
      { 'Line 3/report': 'a', 'Archive/report': 'place: Copy', 'Line 3 - Copy/report': 'place: Copy' },
    ],
    [
      'a kept copy gives way although it is newer',
      { report: first, report_01: kept },
      { report: 'a', report_01: 'b: Copy from Zoë ONeil' },
    ],
    ['a kept copy alone is the SOP', { report_01: kept }, { report_01: 'b' }],
    [
      'of two branches the later is main',
      { x: second, y: { ...second, id: 'c', created_at: day(3) } },
      { y: 'c', x: 'b: Copy' },
    ],
    [
      'copies that share an id among themselves are told apart',
      { report: first, report_01: kept, 'report_01 (1)': kept },
      { report: 'a', report_01: 'b: Copy from Zoë ONeil', 'report_01 (1)': 'place: Copy from Zoë ONeil' },
    ],
    [
      'without a lineage, the id makes the family',
      { report: { ...first, lineage_id: undefined }, other: { ...first, lineage_id: undefined } },
      { report: 'a', other: 'place: Copy' },
    ],
  ])('%s', async (_what, files, expected) => {
    const { library, put, at, rows, fileOf } = openLibrary();
    for (const [name, draft] of Object.entries(files)) await put(name, draft);
    // The lister asks the index where an id lies, so the rows are taken before and after a
    // refresh. Which file is main must not depend on that.
    const beforeIndex = await rows();
    await library.index.refresh();
    const listed = await rows();

    const told = Object.entries(listed).map(([name, { id, docId, copyLabel }]) => [
      name,
      (docId ? 'place' : id) + (copyLabel ? `: ${copyLabel}` : ''),
    ]);
    expect(Object.fromEntries(told)).toEqual(expected);
    expect(listed).toEqual(beforeIndex);

    const paths = Object.keys(files).map((name) => at(`${name}.ostrel`));
    const main = Object.values(listed).find((row) => !row.copy);
    // For a lone file both are undefined, as `false` and 0 fall through to it. Three files give
    // `true` and 2.
    expect([main?.altVersionExists, main?.copies]).toEqual([
      paths.length > 1 || undefined,
      told.length - 1 || undefined,
    ]);
    for (const [name, row] of Object.entries(listed)) {
      // `row.copy && main?.id` leaves the main row without `copyOf` and points every copy at the
      // main row's id.
      expect([await fileOf(row.id), row.copyOf]).toEqual([at(`${name}.ostrel`), row.copy && main?.id]);
      expect(await library.listedRoleOf(at(`${name}.ostrel`), paths)).toBe(row.copy ? 'copy' : 'main');
    }
  });

  test('one id in two lineages is a conflict, and still each row leads to its own file', async () => {
    const { library, ask, put, at, fileOf } = openLibrary();
    await put('A/x', { id: 'same', lineage_id: 'one' });
    await put('B/x', { id: 'same', lineage_id: 'two' });
    // Conflicts come from the index's duplicates, not from the listing's own walk, so they show
    // only once the index has seen both files.
    await library.index.refresh();

    const listing = await ask('library-list');

    const rows = allDocs(listing.tree);
    expect(listing).toMatchObject({ idConflicts: ['same'] });
    expect(rows.map((row) => row.idConflict)).toEqual([true, true]);
    expect(await Promise.all(rows.map((row) => fileOf(row.id)))).toEqual([at('A/x.ostrel'), at('B/x.ostrel')]);
  });

  test('versions are counted, and a label that repeats its parent’s moves on', async () => {
    const { ask, put } = openLibrary();
    const version = (seq: number) => ({
      id: `v${seq}`,
      lineage_id: 'L',
      version_seq: seq,
      parent_version_id: `v${seq - 1}`,
    });
    // Two archived versions and the file make 3, although the history below has a single entry.
    // `told` has no archive, so its five entries and the file make 6, and the prior lineage in the
    // last one marks it as merged.
    await put(`${ARCHIVE}/L/v1`, version(1));
    await put(`${ARCHIVE}/L/v2`, version(2));
    const changelog = [{ version: '1.0', change: '', version_id: 'v2', version_kind: 'replacement' as const }];
    await put('report', { ...version(3), changelog, version_history: [{}], updated_at: day(2) });
    await put('told', { version_history: [{}, {}, {}, {}, { prior_lineage_id: 'other' }], updated_at: day(1) });

    const { tree, departments } = await ask('library-list');

    expect(tree.rootDocs).toMatchObject([
      { versionCount: 3, version: '2.1', merged: false },
      { versionCount: 6, version: '1.0', merged: true },
    ]);
    expect(departments.Uncategorized?.General?.[0]?.version).toBe('1.0');
  });

  test('a file that is online only may belong to the lineage, unless it is known to belong to another', async () => {
    const { library, put, at } = openLibrary();
    await put('report', first);
    await put('other');
    await put('twin', first);
    await library.index.refresh();
    const arrived = readFileSync(at('twin.ostrel'));
    // Emptying a file makes it look online only. The index is not refreshed afterwards, so it
    // still knows which lineage lay at that path.
    const maybeSyncingWithout = async (name: string) => {
      writeFileSync(at(name), '');
      return (await library.lineageFiles('L')).maybeSyncing;
    };

    expect(await maybeSyncingWithout('other.ostrel')).toBe(false);
    expect(await maybeSyncingWithout('twin.ostrel')).toBe(true);
    // Must be put back before the next check: a `twin` that is still empty would give true
    // whatever `never-seen` did. A path the index never saw may belong to any lineage, hence true.
    writeFileSync(at('twin.ostrel'), arrived);
    expect(await maybeSyncingWithout('never-seen.ostrel')).toBe(true);
    expect((await library.lineageFiles('L')).rows).toEqual([
      { abs: at('report.ostrel'), copy: false },
      { abs: at('twin.ostrel'), copy: true },
    ]);
  });
});

test('a proposal made on another version than the listed one is stale', async () => {
  const proposal = {
    id: 'p',
    lineage_id: 'L',
    version: '',
    title: '',
    proposed_by: '',
    created_at: '',
    updated_at: '',
  };
  // The listed file is `v2`, so the proposal made on `v1` is stale and the other is not.
  const waiting = ['v1', 'v2'].map((parent_version_id) => ({ ...proposal, parent_version_id }));
  const { put, rows } = openLibrary({ waitingProposals: async () => new Map([['L', waiting]]) });
  await put('report', { id: 'v2', lineage_id: 'L' });
  expect((await rows()).report?.proposals?.map(({ stale }) => stale)).toEqual([true, false]);
});

test('the advice to keep a synced library downloaded comes once, and only on macOS', async () => {
  const root = path.join(tempFolder(), 'Dropbox', 'SOPs');
  const note = (library: ReturnType<typeof openLibrary>) => library.ask('library-keep-downloaded-note');
  const mac = openLibrary({ platform: 'darwin', root: () => root });
  // The first request records the root in the user data folder, and the second finds it there.
  expect([await note(mac), await note(mac)]).toEqual([{ show: true, folder: 'SOPs' }, { show: false }]);
  expect(await note(openLibrary({ platform: 'linux', root: () => root }))).toEqual({ show: false });
  expect(await note(openLibrary({ platform: 'darwin' }))).toEqual({ show: false });
});

test('a listing that fails is empty, and says so without the system’s words', async () => {
  const { ask, put, lines } = openLibrary({
    // Thrown while the rows are being completed, so the whole listing fails. The error has no code
    // for a missing folder, which leads to the general sentence; its own words go to the log
    // alone.
    driftOf() {
      throw new Error('EIO: /some/path');
    },
  });
  await put('report');
  const error = 'The library couldn’t be read. Try again in a moment.';
  expect(await ask('library-list')).toMatchObject({ ok: false, error, tree: { rootDocs: [] } });
  expect(lines).toEqual([expect.stringContaining('EIO')]);
});
