/*
 * Runs the commands on versions against a started app whose main process gives scripted answers,
 * and checks the stores, the toast and the calls that were sent. The commit tests differ in how
 * the SOP is open: `openSop` puts it in the editor, so a save comes before the commit, while
 * `selectSop` only reads it, so the commit goes out directly. Where timing matters, the test holds
 * a call, acts in between, then releases it. The last two tests cover viewing old versions and
 * naming an extracted one.
 */
import { expect, test } from 'vitest';
import { NO_HISTORY } from '../../../../test/support/pages/fake-library.ts';
import { fakeSop } from '../../../../test/support/pages/sample-library.ts';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import { failure } from '../../../shared/reply.ts';
import type { HistoryRow } from '../../../shared/requests/versions.ts';
import { navTop } from '../../rules/nav-stack.ts';
import { defaultNewSopName } from '../../rules/versions.ts';
import { openSop, selectSop } from '../open.ts';
import { loadHistory, viewVersion } from './history.ts';
import { createSopVersion, requestNewVersion } from './new-version.ts';

const MINOR = { versionKind: 'incremental', origin: 'existing' } as const;

/**
 * The commit's answer is fixed and makes nothing, so the SOP `new` must lie in the library
 * beforehand: the reload after a commit looks for that id.
 */
async function withVersions() {
  const started = await startedApp();
  const { app, main } = started;
  main.library.sops.push(fakeSop('old', 'Vat'), fakeSop('new', 'Vat'), fakeSop('other', 'Labels'));
  const made = { id: 'new', lineageId: 'old', parentId: 'old', versionSeq: 2, version: '1.1', change: '' };
  main.answer('document-commit-version', () => ({
    ok: true,
    ...made,
    version_kind: 'incremental',
    origin: 'existing',
  }));
  return {
    ...started,
    top: () => navTop(app.stores.reader.get().nav),
    toast: () => app.stores.dialogs.get().toast.message,
  };
}

/**
 * Works only on an SOP that is open in the editor. With no active document it does nothing, and no
 * save would follow.
 */
function type({ stores: { openSop: sop } }: Awaited<ReturnType<typeof startedApp>>['app']) {
  const { activeDoc } = sop.get();
  if (activeDoc) sop.markDocEdited({ ...activeDoc, overview: 'Typed' });
}

test('a commit from the editor saves first, takes no typing meanwhile, and begins an edit of its own', async () => {
  const { app, main, top } = await withVersions();
  await openSop(app, 'old');
  const process = { id: 'week', slug: 'week', folderRel: '', title: 'Week' };
  app.stores.process.reset({ processNav: { process, steps: [{ docId: 'old', title: 'Vat' }], index: 0 } });
  type(app);
  // Holding the commit keeps the command halfway: the save is done, the answer is still out, and
  // the editor can be looked at in that state.
  const commits = main.hold('document-commit-version');
  const committing = createSopVersion(app, 'old', MINOR);
  const call = await commits.next();
  expect([main.calls('document-save').length, app.stores.openSop.takesEdits()]).toEqual([1, false]);
  // The first command still has `busy` set, so this one answers false at once and sends nothing.
  expect(await createSopVersion(app, 'old', MINOR)).toBe(false);
  call.release();

  expect(await committing).toBe(true);
  expect([top(), app.stores.openSop.get().marker?.id]).toMatchObject([
    { id: 'new', mode: 'edit', promoted: true },
    'new',
  ]);
  // Exactly one edit has ended, that of the old SOP. The new version's own edit stays open.
  expect(main.calls('document-edit-end')).toEqual([[{ slug: 'old' }]]);
  // Whoever works through a process still has the SOPs before and after it.
  expect(app.stores.process.get().processNav?.steps).toMatchObject([{ docId: 'new' }]);
});

test('changes that cannot be saved hold the commit back', async () => {
  const { app, main, toast } = await withVersions();
  await openSop(app, 'old');
  type(app);
  // A refused save makes the command stop before the commit, so the list of commit calls below
  // stays empty.
  main.answer('document-save', () => failure('The disk is full.'));
  expect(await createSopVersion(app, 'old', MINOR)).toBe(false);
  expect([main.calls('document-commit-version'), toast()]).toEqual([
    [],
    expect.stringContaining('no new version was made'),
  ]);
});

test('what the save before a commit had to say is told with the new version', async () => {
  const { app, main, toast } = await withVersions();
  await openSop(app, 'old');
  type(app);
  const saved = { ok: true, id: 'old', step_count: 2, savedUpdatedAt: null } as const;
  // The commit's text has no full stop of its own. One is added before the save's warning is
  // joined to it, which gives the two sentences expected below.
  main.answer('document-save', () => ({ ...saved, warning: 'Its old title stays in a process.' }));
  await createSopVersion(app, 'old', MINOR);
  expect(toast()).toBe('New version 1.1. Its old title stays in a process.');
});

test('a commit that answers after the user has moved on only says so', async () => {
  const { app, main, top, toast } = await withVersions();
  await selectSop(app, 'old');
  const commits = main.hold('document-commit-version');
  const committing = createSopVersion(app, 'old', MINOR);
  const call = await commits.next();
  // The move has to come while the commit is still held. Released earlier, the answer would find
  // the reader still on `old` and open the new version.
  await selectSop(app, 'other');
  call.release();
  await committing;
  expect([top(), app.stores.openSop.get().activeId, toast()]).toMatchObject([
    { id: 'other', mode: 'read' },
    null,
    'New version 1.1',
  ]);
});

test('a new version without its origin is asked about first', async () => {
  const { app, main } = await withVersions();
  requestNewVersion(app, 'old', '1.0', { versionKind: 'replacement' });
  expect([app.stores.versions.get().dialog?.versionKind, main.calls('document-commit-version')]).toEqual([
    'replacement',
    [],
  ]);
});

test('an old version never shows under another SOP, nor once it has left the history', async () => {
  const { app, main } = await withVersions();
  const { versions } = app.stores;
  const row: HistoryRow = {
    id: 'v0',
    parent_version_id: null,
    version_seq: 1,
    created_at: '',
    version: '1.0',
    title: '',
    isTip: false,
  };
  main.answer('document-load-version', () => fakeSop('v0', 'Vat').doc);
  versions.follow('old');
  await viewVersion(app, 'old', row);
  expect(versions.get().viewed?.id).toBe('v0');
  // The history now comes back without `v0`, so loading it must also drop the version on view.
  main.answer('lineage-history', () => NO_HISTORY);
  await loadHistory(app, 'old');
  expect(versions.get().viewed).toBe(null);

  // Not awaited, so that the answer arrives after `follow` has gone to another SOP and must be
  // thrown away.
  const viewing = viewVersion(app, 'old', row);
  versions.follow('other');
  await viewing;
  expect(versions.get().viewed).toBe(null);
});

// Taken names are compared without regard to case, so `report (COPY)` pushes the copy on to number
// 2. The long title is cut by whole characters, not UTF-16 units: 193 emoji and the 7 characters
// of ` (copy)` make 200.
test.each([
  ['Report', 'copy', ['report (COPY)'], 'Report (copy 2)'],
  ['Report', 'split', ['Report (v1.2)'], 'Report (v1.2, 2)'],
  [' ', 'copy', [], 'Untitled (copy)'],
  ['😀'.repeat(300), 'copy', [], `${'😀'.repeat(193)} (copy)`],
] as const)('an extracted version gets a free name: %#', (title, mode, titles, name) => {
  expect(defaultNewSopName(title, mode, '1.2', titles)).toBe(name);
});
