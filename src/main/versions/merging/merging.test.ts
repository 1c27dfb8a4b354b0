/*
 * Merges and parts SOPs through the same requests that the app answers, on package files in a room
 * of their own, and compares chains, labels, logs and files before and after. All tests but the
 * last start from `twoSops`, whose other SOP is the newer, so the merged chain ends in a version
 * of the consumed side unless a test adds to the keeper. File errors and a colleague's writes are
 * staged through `onFileCall`. The hook goes on acting until it is replaced, so tests that expect
 * a later success clear it first where it would get in the way.
 */
import { copyFileSync, existsSync, readdirSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopsIn, startRoom, stepsSaying } from '../../../../test/support/documents-room.ts';
import { startsPackage } from '../../../../test/support/sop-in-room.ts';
import { readSop, writeSop } from '../../../../test/support/sop-package.ts';
import { putFiles } from '../../../../test/support/temp-folder.ts';
import { commandsIn, done, textsBelow, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith, systemError } from '../../../../test/support/watched-files.ts';

/**
 * The entry has no `version_id`, so the merged log keys it by label and text. The same entry in
 * both SOPs therefore counts as one.
 */
const FIRST_LOG = { changelog: [{ version: '1.0', date: '2026-03-01', change: 'Initial document creation.' }] };

/** Made in the order k0, o0, k1, o1, o2: the other SOP is the newer one. */
async function twoSops() {
  // The adds and grows are awaited one after the other, since the dates that order the merged
  // chain come from this sequence. By default `merge` takes the two current versions, k1 as keeper
  // and o2 as other.
  const library = await versionedLibrary();
  const { add, grow, ask } = library;
  const [k0, o0] = [await add('keeper', 'k0', FIRST_LOG), await add('other', 'o0', FIRST_LOG)];
  const [k1 = ''] = await grow(k0, 'k1');
  const [o1 = '', o2 = ''] = await grow(o0, 'o1', 'o2');
  const merge = (keeperId = k1, otherId = o2) => ask('lineage-merge', { keeperId, otherId });
  return { ...library, k0, k1, o0, o1, o2, merge };
}

/**
 * The two chains before a merge, the keeper's first. A complete unmerge must bring back exactly
 * these labels and this order.
 */
const APART = [
  ['1.0 k0', '1.1 k1'],
  ['1.0 o0', '1.1 o1', '1.2 o2'],
];

test('a merge chains both by date under the newer file, and an unmerge gives both back as they were', async () => {
  const { merge, ask, chains, history, rows, room, slot, k0, o0, o2 } = await twoSops();
  // `manifest_rev` and `placed_by` are left out, so the comparison covers every other field of the
  // manifests.
  const told = async () =>
    (await sopsIn(room.root)).map(({ name, manifest: { manifest_rev, placed_by, ...rest } }) => [name, rest]);
  const before = await told();

  // All five versions are in the chain. Three of them move into the keeper's archive: o0, o1 and
  // k1, whose visible file is the older. k0 already lies there, and o2 stays visible.
  expect(await merge()).toMatchObject({ lineageId: k0, tipId: o2, mergedCount: 5, archivedOther: 3 });
  // The last version of the keeper is third, so the run that gets new labels is o1 and o2. They go
  // on from 1.1 and 1.2 to 2.0 and 2.1, past the highest major before them.
  expect(await chains()).toEqual([['1.0 k0', '1.1 o0', '1.2 k1', '2.0 o1', '2.1 o2']]);
  expect(await rows()).toMatchObject([{ title: 'other', merged: true, version: '2.1', versionCount: 5 }]);
  // The note names the consumed SOP even though the file that stayed is that SOP's own.
  expect((await history(o2)).versions.at(-1)).toMatchObject({
    change: 'Merged with “other”.',
    mergedIn: true,
    unmergeLineageId: o0,
  });
  // The consumed lineage's archive folder itself must be gone, not just its packages.
  expect(existsSync(path.dirname(slot(o0, o0)))).toBe(false);

  expect(await ask('lineage-unmerge', { token: o2 })).toMatchObject({ poppedTitle: 'other', remainingLayers: 0 });
  expect([await chains(), await told()]).toEqual([APART, before]);
});

test('what somebody noted on the current version stands through a merge and an unmerge', async () => {
  const { merge, ask, note, history, o2 } = await twoSops();
  // A note by a person is kept as the entry's `change`; the sentence about the merge goes to
  // `change_generated` instead.
  await note(o2, o2, '1.2', 'Released for line 4');
  const told = async () => (await history(o2)).versions.at(-1)?.change;
  done(await merge());
  expect(await told()).toBe('Released for line 4');
  done(await ask('lineage-unmerge', { token: o2 }));
  expect(await told()).toBe('Released for line 4');
});

test('a merge from the middle of the stack is taken out, and the others stay', async () => {
  const { merge, ask, add, chains, history, o0, o2 } = await twoSops();
  done(await merge());
  const third = await add('third', 't0');
  // The merged SOP may not be consumed by another, but the next merge shows that it may be the
  // keeper.
  expect(await merge(third, o2)).toMatchObject({ why: 'other-stack' });
  done(await merge(o2, third));
  // The third SOP is the newest, so its token is the current one. The target names the first
  // merge, which lies beneath the second, and one layer remains.
  expect(await ask('lineage-unmerge', { token: third, consumedLineageId: o0 })).toMatchObject({ remainingLayers: 1 });
  expect(await history(third)).toMatchObject({ mergeDepth: 1, nextUnmergeTitle: 'third' });
  done(await ask('lineage-unmerge', { token: third }));
  expect(await chains()).toEqual([...APART, ['1.0 t0']]);
});

test('an edited date, a note and a deleted version between merge and unmerge cost nothing else', async () => {
  const { merge, ask, edit, note, chains, history, k1, o1, o2 } = await twoSops();
  done(await merge());
  // This puts the current version's date far before the versions that precede it in the chain. The
  // unmerge must not depend on that order.
  await edit(o2, { meta: { date: '2001-01-01' } });
  await note(o2, k1, '1.1', 'Written while merged');
  done(await ask('version-delete', { token: o2, versionId: o1 }));
  done(await ask('lineage-unmerge', { token: o2 }));
  // The deleted o1 doesn't come back, and the gap in the labels stays: 1.2 is not moved down to
  // 1.1.
  expect(await chains()).toEqual([APART[0], ['1.0 o0', '1.2 o2']]);
  expect((await history(k1)).versions.at(-1)?.change).toBe('Written while merged');
  // With the date from 2001 the current version is no longer the latest of its lineage, so a new
  // merge is refused.
  expect(await merge()).toMatchObject({ why: 'order' });
});

test('a version made after the merge holds the unmerge back until it is deleted', async () => {
  const { merge, ask, commit, chains, o2 } = await twoSops();
  done(await merge());
  const token = await commit(o2);
  // The new version belongs to neither SOP alone, so the unmerge is refused rather than giving it
  // to one of them. Once it is deleted, o2 is current again and serves as the token.
  expect(await ask('lineage-unmerge', { token })).toMatchObject({ reason: 'post-merge-versions' });
  done(await ask('version-delete-current', { token }));
  done(await ask('lineage-unmerge', { token: o2 }));
  expect(await chains()).toEqual(APART);
});

test('the merge is remembered when the merged tip is deleted, and forgotten with its last version', async () => {
  const { merge, ask, rows, history, k1, o0, o1, o2 } = await twoSops();
  done(await merge());
  // One after the other, because o1 can only be deleted as current after o2 is gone. That leaves
  // k1 as the current version, which must still know of the merge.
  for (const token of [o2, o1]) done(await ask('version-delete-current', { token }));
  expect(await history(k1)).toMatchObject({ isMerged: true });
  // o0 is the last version that came from the other SOP. Without it there is nothing left to take
  // out, so neither the history nor the list may call this a merge.
  done(await ask('version-delete', { token: k1, versionId: o0 }));
  expect([(await history(k1)).isMerged, (await rows())[0]?.merged]).toEqual([false, false]);
});

test('a merge takes along what a commit that was cut off and a sync client have left', async () => {
  const { merge, edit, slot, visible, room, history, k0, k1, o0, o1, o2 } = await twoSops();
  // A second package with o1's id but other steps, under the kind of name that a sync client
  // gives.
  await writeSop(slot(o0, `${o1} (conflicted copy)`), { id: o1, lineage_id: o0, steps: ['conflict'] });
  // Copying the visible file into its own slot and then editing the visible one leaves what a
  // cut-off commit would: the earlier state archived, the new one in view.
  copyFileSync(visible('keeper'), slot(k0, k1));
  await edit(k1, { steps: stepsSaying('k1 edited') });
  done(await merge());
  expect(await textsBelow(room.root)).toEqual(['conflict', 'k0', 'k1', 'k1 edited', 'o0', 'o1', 'o2']);
  // The five versions, the conflicted copy and the earlier state of k1.
  expect((await history(o2)).versions).toHaveLength(7);
});

test('an earlier state that was kept while two SOPs were merged goes back to the numbers from before', async () => {
  const { merge, ask, edit, visible, slot, chains, k0, o2 } = await twoSops();
  done(await merge());
  // A commit that was cut off has left the state before the edit.
  copyFileSync(visible('other'), slot(k0, o2));
  await edit(o2, { steps: stepsSaying('o2 edited') });
  done(await ask('lineage-unmerge', { token: o2 }));
  // The kept state takes back o2's 1.2, and the edited one, which comes after it, gets the next
  // label.
  expect(await chains()).toEqual([APART[0], ['1.0 o0', '1.1 o1', '1.2 o2', '1.3 o2 edited']]);
});

test('when the older file cannot be removed, it keeps its archive and the answer says so', async () => {
  const { merge, grow, room, visible, chain, k1, o2 } = await twoSops();
  // With k2 the keeper is the newer one, so this time the other's visible file is the one to be
  // removed, and that removal is made to fail.
  const [k2 = ''] = await grow(k1, 'k2');
  room.set.onFileCall = failWith('EIO', ({ name, file }) => name === 'unlink' && file === visible('other'));
  expect(await merge(k2)).toMatchObject({ ok: true, warning: expect.stringContaining('still in the library') });
  // The other's file is still in view, so its own chain must be whole, or it would be an SOP
  // without its history.
  expect(await chain(o2)).toEqual(APART[1]);
});

test('a merge that a colleague’s change made us give up can be made again', async () => {
  const { merge, room, restart, slot, k0, k1, o2 } = await twoSops();
  // Fails when k1 is written to the archive slot that it gets because its visible file is the
  // older one.
  room.set.onFileCall = failWith('EIO', ({ to }) => to === slot(k0, k1));
  expect(await merge()).toMatchObject({ why: 'interrupted' });
  // True means that nothing of the plan is left to take back. Only then does the colleague's
  // change come, to a file that the second merge must read afresh.
  expect(await room.versions.finishLeftPlans()).toBe(true);
  await room.packages.stampManifest(path.join(room.root, 'other.ostrel'), () => ({ overview: 'Theirs' }));

  const after = await restart();
  expect(await after.rows()).toHaveLength(2);
  done(await after.ask('lineage-merge', { keeperId: k1, otherId: o2 }));
  expect(await after.chain(o2)).toHaveLength(5);
  // The repeated merge must carry the colleague's text, not what the file said at the first
  // attempt.
  expect(await after.room.open(o2)).toMatchObject({ overview: 'Theirs' });
});

test('what cannot be taken back yet is told, for until then the library must stay where it is', async () => {
  const { merge, chains, room, slot, k0, k1, o0 } = await twoSops();
  // Two faults: the write of k1 stops the merge, and the removal of the copy of o0 already placed
  // under the keeper stops the taking back.
  room.set.onFileCall = ({ name, file, to }) => {
    if (to === slot(k0, k1) || (name === 'unlink' && file === slot(k0, o0))) throw systemError('EIO');
  };
  expect(await merge()).toMatchObject({ left: true });
  // Still false while the fault lasts. When the hook is gone the same call finishes, and the
  // chains are as before the merge.
  expect(await room.versions.finishLeftPlans()).toBe(false);
  room.set.onFileCall = undefined;
  expect(await room.versions.finishLeftPlans()).toBe(true);
  expect(await chains()).toEqual(APART);
});

test.each(['document-delete', 'version-delete-current'] as const)(
  'an unmerge stands once it was answered, although an old file is in use, and %s follows',
  async (then) => {
    const { merge, ask, room, rows, o2 } = await twoSops();
    done(await merge());
    let inUse = '';
    // The first file under `versions` that is to be removed is the one in use, and each further
    // attempt on it fails. All other removals go through.
    room.set.onFileCall = ({ name, file }) => {
      if (name !== 'unlink' || !file.includes('versions')) return;
      inUse ||= file;
      if (file === inUse) throw systemError('EBUSY');
    };
    done(await ask('lineage-unmerge', { token: o2 }));
    done(await (then === 'document-delete' ? ask(then, o2) : ask(then, { token: o2 })));
    room.set.onFileCall = undefined;
    // What was left over is settled before the index is read again, so a leftover that brought
    // back a deleted SOP or added a stray one would show in the rows.
    await room.versions.settleLateSync();
    await room.library.index.refresh();
    expect((await rows()).map(({ title }) => title)).toEqual(
      then === 'document-delete' ? ['keeper'] : ['other', 'keeper'],
    );
  },
);

test.each(['merge', 'unmerge'])(
  'a colleague’s new version in the middle of a merge leaves no trace of it (%s)',
  async (operation) => {
    // Each round lets Bob commit at a later package write: the first, the second and so on. The
    // rounds end early once the operation finishes with fewer writes than that.
    for (let at = 1; at < 12; at++) {
      const { merge, ask, chains, rows, room, home, clock, k1, o2 } = await twoSops();
      if (operation === 'unmerge') done(await merge());
      const [before, texts] = [await chains(), await textsBelow(room.root)];
      const bob = commandsIn(await startRoom({ home, clock, user: 'Bob' }));
      // A merge is disturbed on the keeper's side in odd rounds and on the other's in even ones.
      // After a merge only o2 is current, so an unmerge has just that one.
      const token = operation === 'merge' && at % 2 ? k1 : o2;
      let writes = 0;
      room.set.onFileCall = async (call) => {
        // `writes` goes up only for calls that start a package, and the equality lets Bob commit
        // once per round.
        if (startsPackage(call) && ++writes === at) await bob.commit(token);
      };
      const reply = operation === 'merge' ? await merge() : await ask('lineage-unmerge', { token });
      if (writes < at) break;
      room.set.onFileCall = undefined;
      await room.library.index.refresh();
      // If the operation went through despite the commit, there is no taking back to examine.
      if (reply.ok) continue;

      // Theirs, which says the same as the version before it, is all that is new.
      const theirs = (await chains()).map((chain) => chain.filter((row, n) => row.slice(4) !== chain[n - 1]?.slice(4)));
      // The filter cuts four characters, so '1.1 k1' becomes 'k1', and drops a row whose text
      // repeats the one before it. Bob's commit repeats such a text, hence also the sets.
      expect([theirs, new Set(await textsBelow(room.root))], `at write ${at}`).toEqual([before, new Set(texts)]);
      // Sets would hide a package left behind twice, so the count is checked as well: one more
      // than before, which is Bob's.
      expect(await textsBelow(room.root, room.bin)).toHaveLength(texts.length + 1);
      const ids = (await rows()).map(({ id }) => id);
      // The ids come from the fresh rows, because Bob's commit has given one of the SOPs a new
      // current version.
      if (operation === 'merge') done(await merge(ids[0], ids[1]));
    }
  },
);

test('a plan that an earlier release has left touches nothing, and is gone after the start', async () => {
  const { room, home, restart, visible, k0, o0, o2 } = await twoSops();
  // The signature is that of the file as it stands, so a changed file can't be the reason why the
  // plan does nothing.
  const { signature } = await room.packages.seePackage(visible('other'));
  const rewrite = {
    id: o2,
    from: { file: visible('other'), signature },
    to: null,
    rev: 0,
    set: {},
    unset: [],
    was: {},
  };
  const folder = path.join(home, 'Ann', 'lineage-plans');
  putFiles(folder, {
    [`${k0}+${o0}.json`]: JSON.stringify({ root: room.root, lineageIds: [k0, o0], rewrites: [rewrite] }),
  });
  const after = await restart();
  // Both are checked: the chains are as they were, and the plan's folder is empty.
  expect([await after.chains(), readdirSync(folder)]).toEqual([APART, []]);
});

test('the copies of an SOP follow it into a merge and out again', async () => {
  const { merge, ask, add, rows, history, k1, o0, o2 } = await twoSops();
  // The first copy already has this marker and the second has none, which covers both cases of
  // `copiesJoin`: a marker that stays and one that is added.
  const kept_copy = { of: o2, from: 'Bob', at: '2026-03-02T00:00:00.000Z' };
  const ids = [
    await add('kept', 'kept', { lineage_id: o0, parent_version_id: o2, kept_copy }),
    await add('newer', 'newer', { lineage_id: o0, parent_version_id: o2, version_seq: 4 }),
  ];
  const copiesOf = async (id: string) => (await rows()).filter(({ copyOf }) => copyOf === id).map((row) => row.id);
  // Which of the other's visible packages counts as current is read from the rows and not assumed
  // to be o2.
  const current = (await rows()).find(({ copies, copy }) => copies && !copy)?.id ?? '';
  done(await merge(k1, current));
  expect((await rows()).filter(({ copy }) => !copy)).toMatchObject([{ id: current, copies: 2 }]);
  const { versions, tipId } = await history(current);
  expect([tipId, versions.some(({ missing }) => missing)]).toEqual([current, false]);

  done(await ask('lineage-unmerge', { token: current }));
  // After the unmerge none of the copies may stay with the keeper, and both must be back with
  // their own SOP.
  expect([await copiesOf(k1), (await copiesOf(current)).length]).toEqual([[], ids.length]);
});

test('a version in the cloud stops the merge', async () => {
  const { merge, slot, rows, o0 } = await twoSops();
  // Cut to 40 bytes, the archived o0 can't be read as a whole package. The merge must wait and
  // leave both SOPs listed.
  truncateSync(slot(o0, o0), 40);
  expect([await merge(), await rows()]).toMatchObject([{ why: 'syncing' }, { length: 2 }]);
});

test('a merge from before there were layers is taken apart too', async () => {
  const { add, slot, ask, chains, visible } = await versionedLibrary();
  // Archived under the lineage `k` but first from `o`: its `prior_lineage_id` is what still tells
  // the origin, as the current package has no `merge_layers`.
  await writeSop(slot('k', 'o'), { id: 'o', lineage_id: 'k', prior_lineage_id: 'o', steps: ['o0'], ...FIRST_LOG });
  const merged = { id: 'k', parent_version_id: 'o', version_seq: 2, prior_lineage_id: 'k', pre_merge_changelog: [] };
  done(await ask('lineage-unmerge', { token: await add('keeper', 'k0', merged) }));
  expect(await chains()).toEqual([['1.0 k0'], ['1.0 o0']]);
  // The log put away at the merge is empty, so the restored SOP's entry can only come from its own
  // package.
  expect((await readSop(visible('o'))).manifest).toMatchObject(FIRST_LOG);
});
