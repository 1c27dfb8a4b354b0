/*
 * Builds one lineage with every kind of leftover that a plan has an action for, and runs the
 * planner, the applier and the drift watch on real files. `drifted` sets up the library and
 * returns the plan with it, so a test can alter files between planning and applying. The tests
 * check that each file is told apart, that one changed in the meantime is refused, and that the
 * sweep tidies only what its tiers allow, once the library is quiet and the lock is free.
 */
import { copyFileSync, renameSync } from 'node:fs';
import { expect, test } from 'vitest';
import { stepsSaying } from '../../../../test/support/documents-room.ts';
import { writeSop } from '../../../../test/support/sop-package.ts';
import { done, textsBelow, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { tierActions } from '../../library/reconcile-gate.ts';
import { applyLineageReconcile } from './apply-reconcile.ts';
import { createDriftWatch } from './drift.ts';
import { planLineageReconcile } from './plan-reconcile.ts';

/** Beside the current version lie a copy of the first, the second unarchived, and a branch; its own slot is stale. */
async function drifted() {
  const library = await versionedLibrary();
  const { add, grow, edit, slot, visible, room } = library;
  const a = await add('guide', 'a');
  const [b = '', tip = ''] = await grow(a, 'b', 'stale');
  // The copy is made before the edit. The slot then holds the text `stale` while the visible file
  // says `c`, which makes the snapshot stale.
  copyFileSync(visible('guide'), slot(a, tip));
  await edit(tip, { steps: stepsSaying('c') });
  // Copied, so that the first version lies both in its slot and in sight: a duplicate.
  copyFileSync(slot(a, a), visible('first'));
  // Moved, so that the slot of the second version is empty and the plan has to archive it again.
  renameSync(slot(a, b), visible('second'));
  // Its parent is the first version, but the line from the tip back through the second never meets
  // it, so it is a branch and no ancestor.
  await add('third', 'branch', { lineage_id: a, parent_version_id: a, created_at: '2020-01-01T00:00:00.000Z' });
  const store = room.versions.store();
  const tipManifest = (await store.packages.readManifest(visible('guide'))) ?? {};
  const plan = done(
    await planLineageReconcile(store, { tipPath: visible('guide'), tipManifest }, room.library.index.siblingsOf(a)),
  );
  return { ...library, a, b, tip, store, plan };
}

test('each visible file is told for what it is, and applying the plan leaves the branch alone', async () => {
  const { plan, store, room, a, b, tip } = await drifted();
  expect(plan.actions.map(({ kind }) => kind).sort()).toEqual([
    'archive',
    'drop-duplicate',
    'drop-stale-prearchive',
    'keep',
  ]);
  expect(await applyLineageReconcile(store, plan)).toMatchObject({
    archived: [b],
    dropped: [a],
    defused: [tip],
    failed: [],
    conflicts: [{ kind: 'divergent-branch' }],
  });
  // `stale` is gone, and `a` is there once instead of twice.
  expect(await textsBelow(room.root)).toEqual(['a', 'b', 'branch', 'c']);
});

test('a file that changed since the plan was made stays', async () => {
  const { plan, store, room, visible, a } = await drifted();
  // This file keeps its id and so still passes as the version, but its bytes no longer match the
  // archive: `not-identical`. The next one no longer holds the version that was planned, which
  // gives `changed`.
  await writeSop(visible('first'), { id: a, steps: ['edited'] });
  await writeSop(visible('second'), { steps: ['another'] });
  expect(
    done(await applyLineageReconcile(store, plan))
      .failed.map(({ why }) => why)
      .sort(),
  ).toEqual(['changed', 'not-identical']);
  expect(await textsBelow(room.root)).toEqual(expect.arrayContaining(['another', 'edited']));
});

test('the sweep only flags; what may be tidied unasked waits for a quiet library and a free lock', async () => {
  const { room, clock, a } = await drifted();
  expect(await room.versions.drift.sweep('startup')).toEqual({ applied: false, reason: 'nothing-to-do' });
  // The three that need a confirmation are the archive, the duplicate and the stale snapshot; the
  // one decision is the branch. With nothing left to fix unasked, the sweep had nothing to do.
  expect(room.versions.drift.driftOf(a)).toEqual({ drifted: true, autoFixable: 0, needsConfirm: 3, needsDecision: 1 });

  // A watch of its own that may drop duplicates unasked. Its quiet time starts now, so the first
  // sweep comes too early.
  const watch = createDriftWatch({ ...room, store: room.versions.store, log() {} }, (plan) => ({
    ...tierActions(plan),
    auto: plan.actions.filter(({ kind }) => kind === 'drop-duplicate'),
  }));
  expect(await watch.sweep('watcher')).toMatchObject({ reason: 'library-not-quiet' });
  await clock.sleep(120_000);
  // The library has been quiet for long enough here, so only the lock held around the sweep stops
  // it.
  expect(await room.documents.lineageLocks.run(a, () => watch.sweep('watcher'))).toMatchObject({
    reason: 'write-in-flight',
  });
  // The same watch succeeds once the lock is free, so a sweep that held off does not block the
  // next. The second version stays unarchived, as its action was not in the allowed tier.
  expect(await watch.sweep('watcher')).toMatchObject({ result: { dropped: [a], archived: [] } });
});
