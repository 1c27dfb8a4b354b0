// Two people do whatever they like with the same SOPs, and a sync program brings it together afterwards.

import { expect, test } from 'vitest';
import { stepsSaying } from '../../../../test/support/documents-room.ts';
import { outsideMoves } from '../../../../test/support/outside-moves.ts';
import { seededDice } from '../../../../test/support/seeded.ts';
import { conflictMarks, slowSync } from '../../../../test/support/slow-sync.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import {
  runningClock,
  textsBelow,
  textsShown,
  type VersionedLibrary,
  versionedLibrary,
} from '../../../../test/support/versioned-library.ts';

/**
 * A repeated command comes up more often: `edit` has three of the 18 places. Adding, removing or
 * reordering entries changes what a given seed plays.
 */
const COMMANDS = [
  'edit',
  'edit',
  'edit',
  'commit',
  'commit',
  'restore',
  'delete',
  'delete version',
  'delete current',
  'merge',
  'unmerge',
  'split',
  'move',
  'move',
  'rename folder',
  'note',
  'copy outside',
  'put a backup back',
] as const;
const FOLDERS = ['Hall', 'Lab'] as const;

/** One command of one person; answers what it was, for the story of a failed run. */
async function act(office: VersionedLibrary, text: string, dice: ReturnType<typeof seededDice>): Promise<string> {
  const { ask, room, rows, history } = office;
  const pick = <T>(list: readonly T[]): T | undefined => list[dice.below(list.length)];
  // Sorted by name, so that a throw of the dice picks the same SOP whatever order the rows come
  // in.
  const listed = (await rows()).filter(({ copy }) => !copy).sort((a, b) => a.filename.localeCompare(b.filename));
  // Both SOPs come from one list, so a merge may be asked of an SOP with itself. Replies are not
  // looked at: a refused command is as good a move as any other.
  const [command, sop, other] = [pick(COMMANDS), pick(listed), pick(listed)];
  if (!sop || !other) return 'nothing left';
  const token = sop.id;
  const earlier = (await history(token)).versions.filter((one) => !one.isTip && !one.missing && !one.copy);
  // An SOP without earlier versions gives its own token, so restoring or deleting a version is
  // also tried on the current one.
  const versionId = pick(earlier)?.id ?? token;
  if (command === 'edit') await room.save(await room.open(token), { steps: stepsSaying(text) });
  if (command === 'commit')
    await ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' });
  if (command === 'restore') await ask('document-revert-to-version', { token, versionId });
  if (command === 'delete') await ask('document-delete', token);
  if (command === 'delete version') await ask('version-delete', { token, versionId });
  if (command === 'delete current') await ask('version-delete-current', { token });
  if (command === 'merge') await ask('lineage-merge', { keeperId: token, otherId: other.id });
  if (command === 'unmerge') await ask('lineage-unmerge', { token });
  if (command === 'split') await ask('lineage-split', { token, versionId, title: `Split ${text}` });
  if (command === 'note') await ask('document-update-changelog', { token, versionId, version: '', change: text });
  if (command === 'move') {
    const destRel = pick(FOLDERS) ?? '';
    // The folder may be there already from an earlier move, and then the reply is of no interest.
    await ask('folder-create', { parentRel: '', name: destRel });
    await ask('doc-move', { slug: token, destRel });
  }
  if (command === 'copy outside' || command === 'put a backup back') outsideMoves(room.root, dice)[command]();
  // Names grow with each turn, from Hall to Hall2 to Hall22, and an SOP outside any folder is left
  // alone.
  if (command === 'rename folder' && sop.folder)
    await ask('folder-rename', { rel: sop.folder, newName: `${sop.folder}2` });
  // Some commands change files behind the app's back, and the next one must choose from what is
  // there now.
  await room.library.index.refresh();
  return `${text}: ${command} ${sop.title} ${sop.version}`;
}

/**
 * By default the seeds 17 to 20 are played. To repeat one failed run, set SEED to its number and
 * SEQUENCES to 1.
 */
const [SEED, SEQUENCES] = [Number(process.env.SEED ?? 17), Number(process.env.SEQUENCES ?? 4)];

test.each(Array.from({ length: SEQUENCES }, (_, at) => SEED + at))(
  'whatever two people do at once, no text is lost or hidden (seed %i)',
  async (seed) => {
    // Both people share one clock and one dice, so their commands must run one after another. Run
    // side by side, they would draw in a different order each time and a seed would repeat
    // nothing.
    const [clock, dice] = [runningClock(), seededDice(seed)];
    const offices = [await versionedLibrary(tempFolder(), clock), await versionedLibrary(tempFolder(), clock)] as const;
    const [ann, bo] = offices;
    const carry = slowSync(ann.room.root, bo.room.root, conflictMarks());
    async function sync(goes?: (name: string) => boolean): Promise<void> {
      carry(goes);
      for (const { room } of offices) await room.library.index.refresh();
    }
    // Ann begins with two SOPs of two versions each, and Bo has them only through the first sync.
    for (const name of ['a', 'b']) await ann.grow(await ann.add(name, `${name}0`), `${name}1`);
    await sync();

    const steps: string[] = [];
    for (const round of [1, 2, 3]) {
      // Ann's folder is enough, because both are alike at the start of a round: the first sync or
      // the check of the round before saw to that.
      const before = new Set(await textsBelow(ann.room.root));
      // Each makes two moves without a sync in between, so neither knows what the other did. The
      // text, such as `Bo 2.1`, is unique in a run and names the move that wrote it.
      for (const [who, office] of [['Ann', ann] as const, ['Bo', bo] as const])
        for (const turn of [1, 2]) steps.push(await act(office, `${who} ${round}.${turn}`, dice));
      const story = steps.join('; ');
      // Only what is on disk after the four moves counts. A text that the same person has already
      // overwritten is not expected back.
      const written = (await textsBelow(ann.room.root, bo.room.root)).filter((text) => !before.has(text));
      // The files arrive in any order, and either of them may look at what there is so far.
      for (const { room } of offices) {
        // About half of the files are held back at each of these two syncs, so settling meets a
        // library that is only partly there.
        await sync(() => dice.below(2) === 0);
        await room.versions.settleLateSync();
      }
      await sync();
      // What one office settles can give the other something new to settle, so a single pass need
      // not bring them to rest.
      for (const _again of [1, 2, 3]) {
        for (const { room } of offices) await room.versions.settleLateSync();
        await sync();
      }

      const inLibrary = await textsBelow(ann.room.root);
      expect(await textsBelow(bo.room.root), `alike after ${story}`).toEqual(inLibrary);
      // A text deleted on purpose is not lost as long as it lies in the bin of either of them.
      const kept = new Set([...inLibrary, ...(await textsBelow(ann.room.bin, bo.room.bin))]);
      expect(
        written.filter((text) => !kept.has(text)),
        `lost after ${story}`,
      ).toEqual([]);
      // Looking at Ann's listing will do, as both folders have just been found to hold the same
      // texts.
      const shown = await textsShown(ann);
      expect(
        inLibrary.filter((text) => !shown.includes(text)),
        `hidden after ${story}`,
      ).toEqual([]);
    }
  },
);
