/*
 * Runs version commits against real package files in a library set up for each test, and checks
 * both the reply and what lies on disk afterwards. A commit writes the archive slot first and
 * stamps the visible file second, so several tests break or occupy one of these two places and
 * look at the other. Others let a save fail or a second user commit over ours, then restart the
 * library to see which texts come back as documents.
 */
import { copyFileSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startRoom, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { placesPackage, startsPackage } from '../../../../test/support/sop-in-room.ts';
import { readSop, writeSop } from '../../../../test/support/sop-package.ts';
import { commandsIn, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';

/**
 * Raises the minor number and keeps the content: 1.0 becomes 1.1.
 */
const MINOR = { version_kind: 'incremental', origin: 'existing' };

test('a commit archives the very bytes, and the file goes on as a pending version under a new id', async () => {
  const { add, commit, visible, slot, room, history } = await versionedLibrary();
  const first = await add('guide', 'a', { version: '1.4', overview: 'Why' });
  // Read before the commit, which stamps the new identity into this same file.
  const bytes = readFileSync(visible('guide'));
  // A replacement raises the major number, so 1.4 becomes 2.0, and scratch empties the steps while
  // the overview stays.
  const id = await commit(first, 'replacement', 'scratch');

  expect(readFileSync(slot(first, first)).equals(bytes)).toBe(true);
  expect((await readSop(visible('guide'))).manifest).toMatchObject({
    id,
    parent_version_id: first,
    version: '2.0',
    version_seq: 2,
    version_pending: true,
    manifest_rev: 1,
    overview: 'Why',
    steps: [],
    author: 'Ann',
    changelog: [{ version_id: id, change: 'Started v2.0 from a blank document', modified_by: 'Ann' }],
    version_history: [{ version_id: first, version: '1.4' }],
  });
  // The old id still opens the document, but leads to the new tip.
  expect(await room.ask('document-load', first, { allowStale: true })).toMatchObject({ id, redirectedFrom: first });
  expect(await history(first)).toMatchObject({ tipId: id });
});

test('what may not be versioned is refused, and nothing is archived', async () => {
  const { add, ask, room, visible, rows, chain } = await versionedLibrary();
  const token = await add('guide', 'a');
  const commit = (more: object) => ask('document-commit-version', { token, ...MINOR, ...more });
  // A known kind elsewhere is no commit kind; readChoice refuses it before the request can become
  // a proposal.
  expect(await commit({ version_kind: 'merge' })).toMatchObject({ why: 'kind' });
  expect(await commit({ token: '../guide' })).toMatchObject({ ok: false });

  copyFileSync(visible('guide'), visible('guide (1)'));
  await room.library.index.refresh();
  expect(await commit({ token: (await rows()).find((row) => row.copy)?.id })).toMatchObject({ copy: true });
  room.set.role = 'contributor';
  // The request declines a proposal, and the contributor's role turns it into one all the same.
  expect(await commit({ asProposal: false })).toMatchObject({ proposed: true });
  // The role goes back to editor, so that the hold which follows comes from the policy alone.
  Object.assign(room.set, { role: 'editor', policy: 'two-lane' });
  expect(await commit({})).toMatchObject({ heldForReview: true });
  expect(await chain(token)).toEqual(['1.0 a']);
});

test.each(['slot-link', 'slot-taken'])('a slot that is not ours stops the commit: %s', async (why) => {
  const { add, ask, slot, home } = await versionedLibrary();
  const token = await add('guide', 'a');
  const outside = path.join(home, 'outside.ostrel');
  await writeSop(outside, { steps: ['foreign'] });
  mkdirSync(path.dirname(slot(token, token)), { recursive: true });
  // Either a link to the foreign package or a plain copy of it occupies the slot before the commit
  // gets there.
  (why === 'slot-link' ? symlinkSync : copyFileSync)(outside, slot(token, token));
  expect(await ask('document-commit-version', { token, ...MINOR })).toMatchObject({ why });
  // For the link this reads through to the outside file, so it shows that the target was not
  // overwritten either.
  expect((await readSop(slot(token, token))).manifest.steps).toMatchObject([{ instruction: 'foreign' }]);
});

test('a slot that a failed commit left is kept as a version of its own once the SOP was edited', async () => {
  const { add, ask, room, edit, commit, chain, rows, visible } = await versionedLibrary();
  const token = await add('guide', 'a');
  // Fails only the placing of the visible file; the archive's own placing goes through, which
  // leaves a filled slot behind.
  room.set.onFileCall = failWith('EIO', (call) => placesPackage(call) && call.to === visible('guide'));
  expect(await ask('document-commit-version', { token, ...MINOR })).toMatchObject({ ok: false });
  room.set.onFileCall = undefined;
  await edit(token, { steps: stepsSaying('b') });

  const id = await commit(token);
  // The failed commit archived "a", the next one archives "b" under the same label 1.0, and the
  // tip moves on to 1.1.
  expect(await chain(id)).toEqual(['1.0 a', '1.0 b', '1.1 b']);
  expect([(await rows())[0]?.version, (await room.open(id)).version]).toEqual(['1.1', '1.1']);
});

test('edits that never reached the package outlive the commit, and come back as a copy', async () => {
  const { add, room, commit, restart } = await versionedLibrary();
  const token = await add('guide', 'a');
  // The save cannot start its package, so "unsaved" never reaches the guide and the commit
  // archives "a".
  room.set.onFileCall = failWith('ENOSPC', startsPackage);
  await room.save(await room.open(token), { steps: stepsSaying('unsaved') });
  room.set.onFileCall = undefined;
  await commit(token);
  expect(Object.values(await textsIn((await restart()).room.root))).toEqual([['a'], ['unsaved']]);
});

test.each([
  ['was made without our save', 'old', 'a', true],
  ['was made from our save', 'saved', 'mine', false],
  ['stands where our own new version stood', 'rival', 'a', true],
])('a colleague’s new version that %s', async (_name, from, theirs, isLost) => {
  // In each case Bob commits whatever package is visible at that moment. Only when that is our
  // save does "mine" live on in his version; otherwise the restart must bring it back as a second
  // document.
  const { add, edit, commit, visible, slot, home, clock, restart } = await versionedLibrary();
  const first = await add('guide', 'a');
  const before = path.join(home, 'before');
  copyFileSync(visible('guide'), before);
  // The rival case commits first, so that "mine" belongs to a new version of our own and not to
  // the first one.
  await edit(from === 'rival' ? await commit(first) : first, { steps: stepsSaying('mine') });
  // Puts the earlier bytes back over our save, as if the colleague's side had never received it.
  if (from !== 'saved') copyFileSync(before, visible('guide'));
  await commandsIn(await startRoom({ home, clock, user: 'Bob' })).commit(first);

  expect((await readSop(slot(first, first))).manifest.steps).toMatchObject([{ instruction: theirs }]);
  expect(Object.values(await textsIn((await restart()).room.root))).toEqual([[theirs], ...(isLost ? [['mine']] : [])]);
});
