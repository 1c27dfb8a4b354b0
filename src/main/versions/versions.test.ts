// What must hold for every operation on versions, whatever happens in the middle of it.

import { cpSync, existsSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopsIn, stepsSaying } from '../../../test/support/documents-room.ts';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import {
  done,
  runningClock,
  textsBelow,
  type VersionedLibrary,
  versionedLibrary,
} from '../../../test/support/versioned-library.ts';
import { type FileCall, systemError } from '../../../test/support/watched-files.ts';

/**
 * All three are version ids that `setUp` fills in: `b` is the second of the guide's four versions,
 * `token` its current one, and `other` the current version of the second SOP.
 */
type Ids = Record<'b' | 'token' | 'other', string>;
type Command = (library: VersionedLibrary, ids: Ids) => Promise<{ ok: boolean }>;

/**
 * Stands apart because it serves twice, as an operation of its own and as the preparation of
 * unmerge. `token` is the keeper, so unmerge can be asked for with the same id afterwards.
 */
const merge: Command = ({ ask }, { token, other }) => ask('lineage-merge', { keeperId: token, otherId: other });

/**
 * The optional third entry runs once, before any copy is made. Each copy therefore starts from its
 * result, and only the second entry is stopped or disturbed: unmerge, for example, needs a
 * finished merge behind it.
 */
const OPERATIONS: [name: string, run: Command, prepare?: Command][] = [
  [
    'commit',
    ({ ask }, { token }) => ask('document-commit-version', { token, version_kind: 'incremental', origin: 'scratch' }),
  ],
  ['restore', ({ ask }, { token, b }) => ask('document-revert-to-version', { token, versionId: b })],
  ['delete', ({ ask }, { token, b }) => ask('version-delete', { token, versionId: b })],
  [
    'delete current',
    ({ ask }, { token }) => ask('version-delete-current', { token }),
    ({ note }, { token, b }) => note(token, b, '1.1', 'Noted'),
  ],
  ['split', ({ ask }, { token, b }) => ask('lineage-split', { token, versionId: b, title: 'Taken out' })],
  ['merge', merge],
  ['unmerge', ({ ask }, { token }) => ask('lineage-unmerge', { token }), merge],
];

/** A change that somebody could see. What is written to a temporary or into a working folder is none. */
const changesLibrary = ({ name, file, to }: FileCall) =>
  name === 'trash' ||
  (['rename', 'link', 'unlink', 'rm'].includes(name) &&
    /\.(ostrel|json)$/.test(to || file) &&
    !file.includes('working'));

/** Makes the library once, and answers a function that gives a fresh copy of it. */
async function setUp([operation, run, prepare]: (typeof OPERATIONS)[number]) {
  // This library is only prepared and copied; the operation itself runs on the copies. The chains
  // are a, b, c, d for the guide and x, y for the other SOP, and these six texts are what each
  // stop is checked against.
  const made = await versionedLibrary();
  const [a, x] = [await made.add('guide', 'a'), await made.add('other', 'x')];
  const [other = ''] = await made.grow(x, 'y');
  const [b = '', , token = ''] = await made.grow(a, 'b', 'c', 'd');
  const ids = { b, token, other };
  if (prepare) done(await prepare(made, ids));
  function fresh() {
    const home = tempFolder();
    cpSync(made.room.root, path.join(home, 'library'), { recursive: true });
    // The copy takes its time from the first library's clock, so that it does not date its work
    // from a clock that has started afresh.
    return versionedLibrary(home, { ...runningClock(), now: made.clock.now });
  }
  // An undisturbed run records its file calls. The sweeps count in this list how many places there
  // are to hit, and `after` is how the chains look when nothing went wrong.
  const trial = await fresh();
  const calls: FileCall[] = [];
  trial.room.set.onFileCall = (call) => calls.push(call);
  done(await run(trial, ids));
  trial.room.set.onFileCall = undefined;
  return { operation, run, ids, fresh, calls, before: await made.chains(), after: await trial.chains() };
}

type Trial = Awaited<ReturnType<typeof setUp>>;

/** Stopped at any change, it is done or undone: by itself when it fails, and by the next start when it was killed. */
async function stopAtEveryChange(
  { operation, run, ids, fresh, calls, before, after }: Trial,
  fate: 'killed' | 'failing',
) {
  for (let at = 1; at <= calls.filter(changesLibrary).length; at++) {
    let library = await fresh();
    const killed = Promise.withResolvers<null>();
    let seen = 0;
    library.room.set.onFileCall = (call) => {
      // With `at` at 3, two changes go through and the third is hit. Later ones pass as well,
      // because `seen` has moved on, so a failing run can still take itself back and be repeated
      // with this handler in place.
      if (!changesLibrary(call) || ++seen !== at) return;
      if (fate === 'failing') throw systemError('EIO');
      // It never takes another step, and tidies nothing.
      killed.resolve(null);
      return new Promise(() => {});
    };
    // A killed run stays pending for good, so the race is what lets the test go on; `reply` is
    // then null.
    const reply = await Promise.race([run(library, ids), killed.promise]);
    // A run that was refused gets no restart: it must have put things right by itself.
    if (fate === 'killed' || reply?.ok) library = await library.restart();
    // The bin counts as kept. The set drops repeats, so a text may lie in several files, but each
    // must be found at least once.
    const kept = new Set(await textsBelow(library.room.root, library.room.bin));
    expect([...kept], `${fate} at change ${at}`).toEqual(['a', 'b', 'c', 'd', 'x', 'y']);
    if (reply?.ok) continue;

    // Cuts the number off, '1.1 b' to 'b', and counts equal neighbours once, so a, b, b reads as
    // a, b. A command that is repeated after a stop is held to the order of the texts, not to the
    // numbers.
    const texts = (chains: string[][]) =>
      JSON.stringify(
        chains.map((chain) => chain.map((row) => row.slice(4)).filter((text, n, all) => text !== all[n - 1])),
      );
    const now = await library.chains();
    if (fate === 'failing') expect(now, `${fate} at change ${at}`).toEqual(before);
    // A restored version may also be there twice, in its old place and in the new one.
    else if (operation !== 'restore') expect([before, after], `${fate} at change ${at}`).toContainEqual(now);
    if (JSON.stringify(now) === JSON.stringify(after)) continue;
    // The stop may have left another version as the current one. When the index no longer knows
    // the old id, the guide's visible file tells which id to repeat the command with.
    const current = library.room.library.index.pathOf(ids.token)
      ? ids.token
      : (await readSop(library.visible('guide'))).manifest.id;
    done(await run(library, { ...ids, token: current }));
    expect(texts(await library.chains()), `${fate} at change ${at}`).toEqual(texts(after));
  }
}

/**
 * Puts a colleague's file in place of the visible one just when the operation trashes, writes or
 * removes a package. The operation's reply is not looked at, since refusing is as good as
 * finishing; only the colleague's text must survive, also through the next start.
 */
async function landAtEveryMoment({ operation, run, ids, fresh, calls }: Trial, what: 'save' | 'new version') {
  // Between the last look at a file and its replacement nobody can be held back.
  const isMoment = (call: FileCall) =>
    call.file.includes('.ostrel') &&
    !call.file.includes('working') &&
    (call.name === 'trash' || (call.name === 'open' && call.writes) || call.name === 'rm');
  for (const name of ['guide', 'other']) {
    for (let at = 1; at <= calls.filter(isMoment).length; at++) {
      const library = await fresh();
      const file = library.visible(name);
      // Merge is the one command that takes the second SOP's id, so the others are disturbed at
      // the guide alone.
      if (!existsSync(file) || (name === 'other' && operation !== 'merge')) break;
      const { manifest } = await readSop(file);
      // A save keeps the version's id and changes what it says; a new version has its own id and
      // names the one it replaces as its parent.
      const id = what === 'save' ? manifest.id : 'theirs';
      const theirs = {
        ...manifest,
        id,
        ...(id === 'theirs' && { parent_version_id: manifest.id }),
        updated_at: '2030-01-01T00:00:00.000Z',
        steps: ['theirs'],
      };
      let seen = 0;
      library.room.set.onFileCall = (call) => isMoment(call) && ++seen === at && writeSop(file, theirs);
      await run(library, ids);
      const { room } = await library.restart();
      expect(await textsBelow(room.root, room.bin), `${what} of ${name}, moment ${at}`).toContain('theirs');
    }
  }
}

test.each(OPERATIONS)('%s loses nothing to a kill, a failing disk or a colleague', async (...operation) => {
  const trial = await setUp(operation);
  await stopAtEveryChange(trial, 'killed');
  await stopAtEveryChange(trial, 'failing');
  await landAtEveryMoment(trial, 'save');
  await landAtEveryMoment(trial, 'new version');
});

/** The same numbers on every run. */
function dice(seed: number) {
  let state = seed;
  return <T>(choices: readonly T[]): T => {
    // The product stays below 2^53, so it is exact. Seed 11 gives 530981 first, which picks index
    // 2 of three choices. A seed of 0 would stay 0 and pick the first choice for ever.
    state = (state * 48_271) % 2_147_483_647;
    return choices[state % choices.length] as T;
  };
}

test.each([11, 2027])(
  'after any sequence of commands each lineage is one file and one chain (seed %i)',
  async (seed) => {
    const library = await versionedLibrary();
    const { ask, add, edit, rows, history, chain, room } = library;
    const pick = dice(seed);
    /** The texts that each SOP's versions say, by the id of its current one. */
    const textsOf = async (token: string) => (await chain(token)).map((row) => row.replace(/^\S+ /, ''));
    for (const name of ['one', 'two', 'three']) await library.grow(await add(name, name), `${name} again`);

    for (let turn = 0; turn < 30; turn++) {
      // Sorted by filename, so that the same dice pick the same SOP whatever order the rows come
      // in.
      const listed = (await rows()).sort((a, b) => a.filename.localeCompare(b.filename));
      // Both picks may be the same SOP, so a lineage is sometimes asked to merge with itself.
      const [{ id: token }, { id: otherId }] = [pick(listed), pick(listed)];
      const { versions } = await history(token);
      const at = pick([...versions.keys()]);
      const versionId = versions[at]?.id;
      const [was, text] = [await textsOf(token), `text ${turn}`];
      const isTip = at === was.length - 1;
      const everything = async () => (await Promise.all((await rows()).map(({ id }) => textsOf(id)))).flat().sort();

      // Repeated names are weights: growing, merging and unmerging have two chances in eleven
      // each, the rest one.
      const command = pick([
        'grow',
        'grow',
        'date',
        'restore',
        'delete',
        'delete current',
        'split',
        'merge',
        'merge',
        'unmerge',
        'unmerge',
      ]);
      if (command === 'grow') expect(await textsOf((await library.grow(token, text))[0] ?? '')).toEqual([...was, text]);
      // The date may lie before or after those of the other versions. Nothing is expected here;
      // the checks at the end of the turn must hold all the same.
      if (command === 'date')
        await edit(token, {
          steps: stepsSaying(text),
          meta: { date: pick(['2020-01-01', '2026-03-01', '2031-01-01']) },
        });
      if (command === 'restore' && !isTip) {
        const { id } = done(await ask('document-revert-to-version', { token, versionId }));
        // With a, b, c, d and `at` 1, a new id means a, c, d, b. If the answer is still `token`,
        // the text that was current drops out: a, c, b. The first version also keeps its old
        // place, so `at` 0 gives a, b, c, d, a.
        const kept = (id === token ? was.slice(0, -1) : was).filter((_text, n) => n !== at || at === 0);
        expect(await textsOf(id)).toEqual([...kept, was[at]]);
      }
      if ((command === 'delete' || command === 'split') && !isTip) {
        done(
          await (command === 'split'
            ? ask('lineage-split', { token, versionId, title: text })
            : ask('version-delete', { token, versionId })),
        );
        expect(await textsOf(token)).toEqual(was.toSpliced(at, 1));
      }
      if (command === 'delete current' && was.length > 1) {
        expect(await textsOf(done(await ask('version-delete-current', { token })).newTipId)).toEqual(was.slice(0, -1));
      }
      if (command === 'merge' || command === 'unmerge') {
        const all = await everything();
        // The reply is not checked, so a refusal passes too. Either way the sorted texts of all
        // lineages must be the same, none lost and none doubled.
        await (command === 'merge'
          ? ask('lineage-merge', { keeperId: token, otherId })
          : ask('lineage-unmerge', { token }));
        expect(await everything()).toEqual(all);
      }

      const lineages = (await sopsIn(room.root)).map(({ manifest }) => manifest.lineage_id);
      expect(new Set(lineages).size).toBe(lineages.length);
      for (const row of await rows()) {
        const shown = await history(row.id);
        // The figures in the list must agree with the history as it is read, and that reading may
        // not have dropped a version.
        expect([row.version, row.versionCount, shown.dropped, row.merged], `${command} in turn ${turn}`).toEqual([
          shown.versions.at(-1)?.version,
          shown.versions.length,
          0,
          shown.isMerged,
        ]);
      }
    }
  },
);
