// One person does whatever they like with a few SOPs, while the computer is switched off, the disk fails or a colleague
// saves in the middle of it. `SEQUENCES=5000 SEED=7000` before the command plays more of them, from another one on.

import { cpSync, readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { anyCommand, type Command, type Dice, pickedBy } from '../../../test/support/any-command.ts';
import { type Room, startRoom, stepsSaying } from '../../../test/support/documents-room.ts';
import { seededDice } from '../../../test/support/seeded.ts';
import { readSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import {
  commandsIn,
  runningClock,
  type VersionedLibrary,
  versionedLibrary,
} from '../../../test/support/versioned-library.ts';
import { type FileCall, type FileWatcher, systemError } from '../../../test/support/watched-files.ts';
import { readLabel } from '../../shared/version-label.ts';
import { sideBySide } from '../kit/side-by-side.ts';

const [SEED, SEQUENCES] = [Number(process.env.SEED ?? 1), Number(process.env.SEQUENCES ?? 100)];
const TURNS = 6;
/**
 * Grows with the number of sequences: 100 of them may take 1,060 seconds.
 */
const PATIENCE_MS = 60_000 + SEQUENCES * 10_000;

/**
 * Two entries stand here twice to come up more often. The first letters matter: `runAmid` and
 * `play` tell a colleague's troubles by `the` and those of the disk by `disk`.
 */
const TROUBLES = [
  'none',
  'none',
  'switched off',
  'switched off',
  'disk fails',
  'disk stays full',
  'their save',
  'their version',
  'they press it, too',
] as const;

/**
 * A rename or link counts by where it leads, any other call by its own file. Working copies are
 * left out.
 */
const isPackage = ({ file, to }: FileCall) => (to || file).endsWith('.ostrel') && !file.includes('working');
/** A step that somebody could see, or that is written down for the next start. */
const isStep = (call: FileCall) =>
  call.name === 'trash' ||
  (['rename', 'link', 'unlink', 'rm'].includes(call.name) && (isPackage(call) || call.to.includes('lineage-plans')));
/** Between the last look at a file and its replacement nobody can be held back. */
const isMoment = ({ name, file, writes }: FileCall) =>
  name === 'trash' || (name === 'open' && writes && file.includes('.ostrel.tmp.'));

interface Found {
  file: string;
  id: string;
  lineageId: string;
  text: string;
}

async function packagesIn(folder: string): Promise<Found[]> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.ostrel'));
  const found = names.map(async (file) => {
    const { id, lineage_id, steps } = (await readSop(path.join(folder, file))).manifest;
    // The joined instructions stand for the content of a version, and texts are compared by them.
    // The template makes a missing lineage a word, just as the keys in `whatIsWrong` do.
    return { file, id, lineageId: `${lineage_id}`, text: steps.map(({ instruction }) => instruction).join() };
  });
  return Promise.all(found);
}

/**
 * The dot in the pattern stands for the separator, whichever way the system writes it.
 */
const isWaiting = ({ file }: Found) => /ostrel_library.(pending|arrivals|backups)/.test(file);
const textsOf = (found: Found[]) => new Set(found.map(({ text }) => text));
/**
 * Makes labels comparable as numbers: major 1 with minor 10 gives 1010, above the 1009 of minor 9.
 * This holds while minors stay below 1000.
 */
const numberOf = (label: string) => readLabel(label).major * 1000 + readLabel(label).minor;

/** Each SOP has one current version, on which the card, the reader and the history agree, and nothing is hidden. */
async function whatIsWrong({ room, rows, history }: VersionedLibrary, packages: Found[]): Promise<string[]> {
  const wrong: string[] = [];
  const shown = new Set<string>();
  for (const row of await rows()) {
    const { versions, tipId } = await history(row.id);
    // Comes before copies are skipped, so that a version seen only in a copy's history is not
    // called hidden.
    for (const { id, missing } of versions) if (!missing) shown.add(`${row.lineage_id} ${id}`);
    if (row.copy) continue;
    const own = versions.filter(({ copy }) => !copy);
    const current = own.at(-1);
    const view = await room.open(row.id);
    const told = [row, view, { id: tipId, version: current?.version }].map(({ id, version }) => `${id} ${version}`);
    const say = (what: string) =>
      wrong.push(`${what}: ${told} of ${versions.map((one) => `${one.version} (${one.change})`)}`);
    // The card, the opened SOP, the history's tip and its last own version must all give the same
    // id and number, which leaves one entry in the set.
    if (new Set([...told, `${current?.id} ${current?.version}`]).size > 1) say('two current versions');
    if (versions.some(({ missing }) => missing)) say('not here');
    // A kept copy that has outlived its SOP still names the version that it was made from.
    const isChain = own.every(({ parent_version_id: parent }, at) => (parent ?? undefined) === own[at - 1]?.id);
    if (!isChain && !row.kept_copy) say('no chain');
    // Merged SOPs keep their numbers, and only the current version's is sure to be the highest.
    const isMixed = versions.some(({ prior_lineage_id: prior }) => prior);
    // Equal numbers pass; only a fall is wrong.
    const rises = own.every(({ version }, at) => at === 0 || numberOf(version) >= numberOf(own[at - 1]?.version ?? ''));
    if (!isMixed && !rises) say('numbers fall');
  }
  for (const one of packages)
    if (!isWaiting(one) && !shown.has(`${one.lineageId} ${one.id}`)) wrong.push(`hidden: ${one.text} in ${one.file}`);
  return wrong;
}

/** Runs the command; `struck` says whether the trouble came, for some are over before. */
async function runAmid(
  trouble: (typeof TROUBLES)[number],
  at: number,
  { run }: Command,
  room: Room,
  strike: () => unknown,
) {
  const off = Promise.withResolvers<'off'>();
  let [seen, struck] = [0, false];
  // Decides which calls are counted towards `at`. A colleague needs the moment just before a
  // replacement, a failing disk may hit any call, and the rest strike at a visible step.
  const counts = trouble.startsWith('the') ? isMoment : trouble === 'disk fails' ? () => true : isStep;
  const watcher: FileWatcher = async (call) => {
    if (struck && trouble === 'disk stays full' && call.writes) throw systemError('ENOSPC');
    // After the power is gone no call ever settles. The other troubles strike once, apart from the
    // full disk, whose writes go on failing.
    if (struck) return trouble === 'switched off' ? new Promise(() => {}) : undefined;
    if (!counts(call) || ++seen < at) return;
    // Set before the trouble begins, so that calls arriving while a colleague is at work don't
    // strike again.
    struck = true;
    if (trouble.startsWith('disk')) throw systemError(trouble === 'disk fails' ? 'EIO' : 'ENOSPC');
    if (trouble !== 'switched off') return strike();
    off.resolve('off');
    // The call neither succeeds nor fails, so the command stops right here and its own error
    // handling can't tidy up.
    return new Promise(() => {});
  };
  room.set.onFileCall = trouble === 'none' ? undefined : watcher;
  // A command that was switched off never ends, so `off` has to win the race. An error becomes a
  // reply for the story.
  const reply = await Promise.race([run().catch((error: Error) => ({ error: error.message })), off.promise]);
  // After a switch-off the watcher stays in place. Without it the abandoned command could go on
  // writing in the home that the next start uses.
  if (reply !== 'off') room.set.onFileCall = undefined;
  return { reply: Object(reply), struck };
}

/** The next start. Another before it may be cut off as well, or meet a disk that fails from some file on. */
async function startedAgain(library: VersionedLibrary, dice: Dice): Promise<VersionedLibrary> {
  const { home, clock } = library;
  const trouble = pickedBy(dice)(['none', 'switched off', 'disk fails'] as const);
  const off = Promise.withResolvers<void>();
  let callsLeft = 1 + dice.below(40);
  const watcher: FileWatcher = (call) => {
    if (isPackage(call) && callsLeft > 0) callsLeft--;
    // Only package calls count down, but once none is left every call is hit, whatever its file.
    // With 1 at the start, the first package call already meets the trouble.
    if (callsLeft > 0) return;
    if (trouble === 'disk fails') throw systemError('EIO');
    off.resolve();
    return new Promise(() => {});
  };
  // How this start ends doesn't matter, only what it leaves on the disk for the restart below.
  if (trouble !== 'none')
    await Promise.race([startRoom({ home, clock, onFileCall: watcher }).catch(() => {}), off.promise]);
  return library.restart();
}

async function play(seed: number, { home: from, clock: { now } }: VersionedLibrary): Promise<string | null> {
  const [dice, home, clock] = [seededDice(seed), tempFolder(), runningClock(now())];
  // Each sequence plays on its own copy, so the shared library stays as it was made.
  cpSync(path.join(from, 'library'), path.join(home, 'library'), { recursive: true });
  let library = await versionedLibrary(home, clock);
  let bo: Room | undefined;
  const inTrash = async () => (await Promise.all([library.room.bin, ...(bo ? [bo.bin] : [])].map(packagesIn))).flat();
  const story: string[] = [`seed ${seed}`];
  let before = await packagesIn(library.room.root);

  for (let turn = 1; turn <= TURNS; turn++) {
    // Differs for each seed and turn, so a lost text can be traced to the turn that wrote it.
    const text = `${seed}.${turn}`;
    // Kept as a number so that a colleague can roll the same dice and press the same command in
    // `strike`.
    const roll = dice.below(2 ** 30);
    const command = await anyCommand(library, text, seededDice(roll));
    const trouble = pickedBy(dice)(TROUBLES) ?? 'none';
    const victim = dice.below(2) ? command.sop : command.other;
    const theirs: string[] = [];
    async function strike(): Promise<void> {
      // The colleague starts at his first strike and then stays for the later turns, with an index
      // that may be old by then; hence the refresh.
      bo ??= await startRoom({ home, clock, user: 'Bo' });
      await bo.library.index.refresh();
      if (trouble === 'they press it, too') {
        const his = await anyCommand({ ...library, room: bo, ask: bo.ask, ...commandsIn(bo) }, text, seededDice(roll));
        await his.run().catch(() => {});
        return;
      }
      const token = victim.id;
      if (trouble === 'their version')
        await bo.ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' });
      // Looked up after the commit above, since the lineage may now be led by another id.
      const [now] = bo.library.index.siblingsOf(victim.lineage_id ?? '');
      const reply = now && (await bo.save(await bo.open(now.id), { steps: stepsSaying(`Bo ${text}`) }));
      // Only a save that was accepted is a promise; a refused text may be missing later.
      if (reply?.ok) theirs.push(`Bo ${text}`);
    }
    // A failing disk counts every call, so it gets a wider range than the troubles that wait for
    // rarer ones.
    const { reply, struck } = await runAmid(
      trouble,
      1 + dice.below(trouble === 'disk fails' ? 100 : 10),
      command,
      library.room,
      strike,
    );
    story.push(`${command.name}${struck ? `, ${trouble}` : ''}: ${reply.ok ? 'done' : (reply.why ?? reply.error)}`);
    // A full disk or a colleague doesn't end the program, so those sequences go on in the same
    // room.
    if (struck && ['switched off', 'disk fails'].includes(trouble)) library = await startedAgain(library, dice);
    await library.room.library.index.refresh();
    await library.room.versions.settleLateSync();

    const after = await packagesIn(library.room.root);
    const wrong = await whatIsWrong(library, after);
    const all = [...after, ...(await inTrash())];
    const kept = textsOf(all);
    // These SOPs may lose their earlier text: the one that the command replaces on purpose, and
    // the one that a colleague saved over.
    const overwritten = [command.overwrites && command.sop.id, struck && trouble.startsWith('the') && victim.id];
    // Goes by text, not by file or id: a text that has moved to another package or to the Trash is
    // still there.
    const lost = before.filter(({ id, text: was }) => !kept.has(was) && !overwritten.includes(id));
    wrong.push(...lost.map((one) => `lost: ${one.text}`));
    wrong.push(...theirs.filter((one) => !kept.has(one)).map((one) => `lost: ${one}`));
    // The Trash is included, so a text that has landed there must survive the later turns as well.
    before = all;
    // Stops at the first turn that went wrong and tells everything up to it. The seed in front,
    // given as `SEED`, rolls the same dice again.
    if (wrong.length > 0) return [...story, ...wrong].join('\n  ');
  }
  return null;
}

test(
  'after any sequence, every text is on a screen or in the Trash, and each SOP has one current version',
  async () => {
    const made = await versionedLibrary();
    // Each SOP starts with two versions, such as `a0` and `a1`, so there is a history to damage
    // from the first turn.
    for (const name of ['a', 'b', 'c']) await made.grow(await made.add(name, `${name}0`), `${name}1`);
    // Each mostly waits for the disk, and has a library and a clock of its own.
    const seeds = Array.from({ length: SEQUENCES }, (_, index) => SEED + index);
    const stories = await sideBySide(seeds, 4, (seed) => play(seed, made));
    // Sequences without a fault give null and drop out, so a failure prints just the stories that
    // went wrong.
    expect(stories.filter(Boolean).join('\n')).toBe('');
  },
  PATIENCE_MS,
);
