// The traced operations before the engine as their judge.

import { cpSync, existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type Room, startRoom, stepsSaying } from '../../../../test/support/documents-room.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { done, textsBelow, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { engine, withEngine } from '../../../../test/support/with-engine.ts';
import { MAX_STEPS, note, noted, tidying, traced } from '../../kit/plan-trace.ts';
import { ensureLibraryIdentity } from '../../storage/identity/library-identity.ts';
import { applyLineageReconcile } from '../../versions/reconcile/apply-reconcile.ts';

const askedFor = (ending: string) => engine.asked.filter(({ name }) => name.endsWith(ending));
const trace = <T>(work: () => Promise<T>, input = {}) =>
  traced(
    'deleteTipReplay',
    () => input,
    work,
    () => ({ end: 'done' }),
  );

test('two operations at once never share a trace, and one that is too long is given up', async () => {
  withEngine();
  const operation = (name: string, count: number) =>
    trace(
      async () => {
        // Each step waits for a turn of the event loop, so the three operations run interleaved. A
        // trace that was not bound to its own operation would pick up steps of the others.
        for (let step = 0; step < count; step++) await noted(name, turn);
      },
      { name },
    );
  // The operation b has one step and a has two, so b ends first and is asked about first. The
  // third goes one step past MAX_STEPS, and no question about it may turn up, not even a shortened
  // one.
  await Promise.all([operation('a', 2), operation('b', 1), operation('long', MAX_STEPS + 1)]);
  expect(askedFor('Replay').map(({ args }) => args)).toEqual([
    [{ name: 'b' }, '[{"k":"b","o":"ok"}]'],
    [{ name: 'a' }, '[{"k":"a","o":"ok"},{"k":"a","o":"ok"}]'],
  ]);
});

test('after a refusal only tidying goes on; an early end is counted and changes nothing', async () => {
  const shadow = withEngine({ decide: true });
  const ran: string[] = [];
  // The run that the engine expects. The arguments of its second step are x, y here and y, x in
  // the call below, so the order of keys may not count as a difference.
  const expecting = () =>
    engine.runs.set('deleteTipReplay', [{ k: 'seen' }, { k: 'one', a: { x: 1, y: 2 } }, { k: 'two' }]);
  expecting();
  await trace(async () => {
    note('seen');
    await noted('one', () => ran.push('one'), { y: 2, x: 1 });
    // The engine expects two where other comes, and refuses it. Then two is refused as well,
    // although it was expected, because a refusal holds for the rest of the trace. Neither
    // callback runs.
    for (const k of ['other', 'two'])
      await expect(noted(k, () => ran.push(k))).rejects.toMatchObject({ code: 'ENGINE_REFUSED' });
    await tidying('undo', () => ran.push('undo'));
  });
  // This second trace takes no step although three are expected. It keeps its result, and its
  // early end is counted. The two refusals in the first trace give one mismatch between them.
  expect([ran, await trace(async () => 'result')]).toEqual([['one', 'undo'], 'result']);
  expect(shadow.mismatches().map((line) => JSON.parse(line).cat)).toEqual([
    'decided:other-step',
    'decided:ended-early',
  ]);
});

/** Three versions of one SOP, a proposal, a held edit, a held version, and a group of two held SOPs. */
async function filledHome() {
  const { home, clock, room, add, grow } = await versionedLibrary();
  const first = await add('vat', 'one');
  const [second = '', token = ''] = await grow(first, 'two', 'three');
  const commit = async () =>
    done(await room.ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' })).id;
  // The same commit ends as a proposal or as a held version depending on the role and policy set
  // just before it, so these assignments and calls must keep their order.
  room.set.role = 'contributor';
  const proposal = await commit();
  Object.assign(room.set, { role: 'editor', policy: 'two-lane' });
  const version = await commit();
  const edit = done(await room.save(await room.open(token), { steps: stepsSaying('edited') })).id ?? '';
  room.set.policy = 'current';
  const hold = async (title: string) =>
    (await room.documents.writeNew({ title, steps: stepsSaying(title) }, undefined, { hold: true })).id;
  const held = [await hold('new A'), await hold('new B')];
  const group = done(await room.ask('arrivals-process-group', { ids: held, title: 'Both' })).id;
  return { home, clock, first, second, token, proposal, version, edit, held, group };
}

type Filled = Awaited<ReturnType<typeof filledHome>>;

const admit = async (room: Room, id = '') =>
  room.ask('arrivals-admit', { id, expectUpdatedAt: (await room.open(id)).updated_at });

/**
 * A rule may stand here more than once: approveVersionReplay is tried on a held version, a held
 * edit and a proposal. Every run gets its own copy of the filled library, so none sees what an
 * earlier one did.
 */
const GATED: [rule: string, operation: (room: Room, filled: Filled) => Promise<unknown>][] = [
  ['deleteTipReplay', ({ ask }, { token }) => ask('version-delete-current', { token })],
  ['deletePriorReplay', ({ ask }, { token, first }) => ask('version-delete', { token, versionId: first })],
  ['deleteArchiveReplay', ({ ask }, { token }) => ask('document-delete', token)],
  ['approveReplay', (room, { held }) => admit(room, held[0])],
  ['approveVersionReplay', (room, { version }) => admit(room, version)],
  ['approveVersionReplay', (room, { edit }) => admit(room, edit)],
  [
    'approveVersionReplay',
    async ({ ask, open }, { proposal: token }) =>
      ask('document-publish-version', { token, expectUpdatedAt: (await open(token)).updated_at }),
  ],
  ['approveProcessReplay', ({ ask }, { group }) => ask('arrivals-process-admit', { id: group })],
  ['createLibraryReplay', ({ root, given }) => ensureLibraryIdentity({ ...given, root, stateDir: given.userDataDir })],
];

test('whichever step of a gated operation is refused, every version is still there and nothing is left over', async () => {
  const filled = await filledHome();
  const texts = new Set(await textsBelow(path.join(filled.home, 'library')));
  const shadow = withEngine({ decide: true });

  for (const [rule, operation] of GATED) {
    async function runOnCopy(): Promise<Room> {
      const home = tempFolder();
      cpSync(path.join(filled.home, 'library'), path.join(home, 'library'), { recursive: true });
      const room = await startRoom({ home, clock: filled.clock });
      await operation(room, filled);
      await room.library.index.refresh();
      return room;
    }
    const refusals = () => shadow.status().rules[rule]?.overruled ?? 0;
    // With no run set, the first pass records the steps of the operation. The second pass then has
    // them as its expected run and must cause no refusal.
    engine.runs.clear();
    await runOnCopy();
    const steps = engine.runs.get(rule) ?? [];
    const before = refusals();
    await runOnCopy();
    expect(refusals(), `${rule} as it is expected`).toBe(before);

    const gated = steps.filter(({ k }) => !['read', 'children', 'claimed'].includes(k));
    // One step at a time is swapped for one that cannot match: of three steps, the second round
    // expects the first, another, and the third. Steps are compared by identity, so of two alike
    // just one is swapped.
    for (const refused of gated) {
      engine.runs.clear();
      engine.runs.set(
        rule,
        steps.map((step) => (step === refused ? { k: 'another' } : step)),
      );
      const { root, bin } = await runOnCopy();
      const names = readdirSync(root, { recursive: true, encoding: 'utf8' });
      // Sets are compared, so a text may have moved to bin or lie in several files, but none may
      // be missing and none may be new.
      expect(new Set(await textsBelow(root, bin)), `${rule} at ${refused.k}`).toEqual(texts);
      expect(
        names.filter((name) => /\.tmp\.|\.claim$|tmp[\\/]./.test(name)),
        `${rule} at ${refused.k}`,
      ).toEqual([]);
      expect(existsSync(path.join(root, '.ostrel_library', 'library.json'))).toBe(false);
    }
    // A rule without any step to refuse would pass the loop unchecked, so at least one is
    // demanded. Three such steps must give three refusals, one for each run.
    expect([gated.length > 0, refusals() - before], rule).toEqual([true, gated.length]);
  }
});

test('the operations that are only watched tell their steps and their end in plain values', async () => {
  // This answer stands for every rule and agrees with none of the ends, so onMismatch is called
  // for the watched operations and hands over their ends.
  engine.told.set('*', { lie: null });
  // structuredClone throws on a function or a promise, so an end gets into this map only when it
  // and the arguments could be copied. A later end of the same rule replaces the earlier.
  const ends = new Map<string, unknown>();
  const shadow = withEngine({
    onMismatch: (rule, args, expected) => void ends.set(rule, structuredClone([args, Object(expected).end.end])[1]),
  });
  // Filled with the engine already in place: the ends of commits, saved edits and holds come from
  // here, as the calls below ask for none of these.
  const { home, clock, first, second, token, held } = await filledHome();
  const room = await startRoom({ home, clock });
  done(await room.ask('arrivals-discard', { id: held[0] ?? '' }));
  const { id } = done(await room.ask('document-revert-to-version', { token, versionId: second }));
  const { extractedId } = done(await room.ask('lineage-split', { token: id, versionId: first, title: 'Apart' }));
  done(await room.ask('lineage-split', { token: id, versionId: id, title: 'Copied' }));
  const { tipId } = done(await room.ask('lineage-merge', { keeperId: id, otherId: extractedId }));
  done(await room.ask('lineage-unmerge', { token: tipId }));
  cpSync(path.join(room.root, 'vat.ostrel'), path.join(room.root, 'copy.ostrel'));
  await room.library.index.refresh();
  await room.versions.drift.sweep('test');
  await applyLineageReconcile(room.versions.store(), {
    lineageId: first,
    current: { id, path: '' },
    actions: [],
    conflicts: [],
    drifted: false,
  });
  expect(Object.fromEntries(ends)).toEqual({
    commitReplay: 'committed',
    editSaveReplay: 'forked',
    holdEditReplay: 'held',
    holdVersionReplay: 'held',
    discardReplay: 'discarded',
    restoreReplay: 'restored',
    deletePriorReplay: 'deleted',
    extractReplay: 'extracted',
    splitReplay: 'split',
    mergeReplay: 'merged',
    unmergeReplay: 'unmerged',
    reconcilePlanReplay: 'planned',
    reconcileApplyReplay: 'applied',
  });
  expect(shadow.status().errors).toBe(0);
});
