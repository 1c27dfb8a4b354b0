// Any command on the versions of any SOP, as a person could give it next.

import type { ListingRow } from '../../src/shared/listing.ts';
import { stepsSaying } from './documents-room.ts';
import { outsideMoves } from './outside-moves.ts';
import type { seededDice } from './seeded.ts';
import type { VersionedLibrary } from './versioned-library.ts';

export type Dice = ReturnType<typeof seededDice>;

/**
 * Takes one entry by the dice, or undefined from an empty list. Each pick uses up a throw, so
 * another order of picks gives another story for the same seed.
 */
export const pickedBy =
  (dice: Dice) =>
  <T>(list: readonly T[]): T | undefined =>
    list[dice.below(list.length)];

export interface Command {
  /** For the story of a failed run. */
  name: string;
  sop: ListingRow;
  other: ListingRow;
  /** It puts new text in the place of the SOP's present text. */
  overwrites: boolean;
  run(): Promise<unknown>;
}

/**
 * These names go into the draw twice and the ones below once. That makes 16 + 10 = 26 lots, so an
 * edit comes up in 2 of 26 throws and a split in 1.
 */
const OFTEN = ['edit', 'commit', 'restore', 'delete version', 'delete current', 'merge', 'approve', 'publish'] as const;
const SELDOM = [
  ...(['finish', 'note', 'unmerge', 'split', 'propose', 'hold', 'hold a restore of', 'delete the SOP'] as const),
  ...(['copy outside', 'put a backup back'] as const),
];

/** `text` is what it writes, where it writes something. */
export async function anyCommand(library: VersionedLibrary, text: string, dice: Dice): Promise<Command> {
  const { ask, room, rows, history } = library;
  const pick = pickedBy(dice);
  // Sorted by file name, so that the same throw means the same SOP whatever order the listing came
  // in.
  const listed = (await rows()).filter(({ copy }) => !copy).sort((a, b) => a.filename.localeCompare(b.filename));
  // Both picks come from the whole list and can fall on the same SOP, so a merge of one with
  // itself is possible.
  const [sop, other] = [pick(listed), pick(listed)];
  if (!sop || !other) throw new Error('There is no SOP left.');
  const token = sop.id;
  const earlier = (await history(token)).versions.filter(({ isTip, copy }) => !isTip && !copy);
  // An SOP without an earlier version gives its own id here, so the commands on versions still
  // have something to ask for.
  const versionId = pick(earlier)?.id ?? token;
  // Three throws in four give an incremental version: 1, 2 and 3 do, 0 does not.
  const version_kind = dice.below(4) > 0 ? 'incremental' : 'replacement';
  const proposal = pick(listed.flatMap(({ proposals }) => proposals ?? []));

  const commit = () => ask('document-commit-version', { token, version_kind, origin: 'existing', author: 'Ann' });
  const restore = () => ask('document-revert-to-version', { token, versionId });
  async function as(rights: Partial<typeof room.set>, work: () => Promise<unknown>) {
    const { role, policy } = room.set;
    Object.assign(room.set, rights);
    return work().finally(() => Object.assign(room.set, { role, policy }));
  }
  // The list of arrivals is asked for when the command runs, not when it is chosen. With a failed
  // answer or an empty list it does nothing.
  async function approve() {
    const waiting = await ask('arrivals-list');
    const item = pick(waiting.ok ? waiting.items : []);
    return item && ask('arrivals-admit', { id: item.id, expectUpdatedAt: item.updatedAt ?? '', finalize: true });
  }

  // Only functions are gathered here, so nothing happens until `run` calls the chosen one. An SOP
  // is deleted only while more than two are listed: of three, two remain.
  const commands = {
    edit: async () => room.save(await room.open(token), { steps: stepsSaying(text) }),
    commit,
    finish: () => ask('document-finalize-version', { token, aiChangelog: false }),
    note: () => ask('document-update-changelog', { token, versionId, version: '', change: text }),
    restore,
    'delete version': () => ask('version-delete', { token, versionId }),
    'delete current': () => ask('version-delete-current', { token }),
    merge: () => ask('lineage-merge', { keeperId: token, otherId: other.id }),
    unmerge: () => ask('lineage-unmerge', { token }),
    'delete the SOP': async () => listed.length > 2 && ask('document-delete', token),
    split: () => ask('lineage-split', { token, versionId, title: `Split ${text}` }),
    // This is the same request as an ordinary commit; only the rights it is sent under differ. The
    // two holds work alike, with the policy in place of the role.
    propose: () => as({ role: 'contributor' }, commit),
    hold: () => as({ policy: 'two-lane' }, commit),
    'hold a restore of': () => as({ policy: 'two-lane' }, restore),
    publish: async () =>
      proposal && ask('document-publish-version', { token: proposal.id, expectUpdatedAt: proposal.updated_at }),
    approve,
    ...outsideMoves(room.root, dice),
  };
  const name = pick([...OFTEN, ...OFTEN, ...SELDOM]) ?? 'edit';
  const onto = name === 'merge' ? ` with ${other.title}` : '';
  // One command in eight is started a second time without waiting for the first, as an impatient
  // double click would do.
  const isTwice = dice.below(8) === 0;
  return {
    name: `${name} ${sop.title}${onto}${isTwice ? ', pressed twice' : ''}`,
    sop,
    other,
    overwrites: name === 'edit',
    async run() {
      const pressed = [commands[name](), isTwice && commands[name]()];
      // One that fails must not leave the other at work.
      await Promise.allSettled(pressed);
      // Everything has settled by now. The first press is handed on as a promise, so its answer or
      // its error reaches the caller.
      return pressed[0];
    },
  };
}
