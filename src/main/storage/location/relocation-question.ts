// Turns the verdict on a folder, and the user's rights, into a refusal or into a question whose buttons name the modes.

import type { Question } from '../../../desktop/desktop.ts';
import { counted } from '../../../shared/counted.ts';
import type { RelocationMode } from '../../../shared/requests/storage.ts';
import { type DestinationVerdict, refusalMessage } from './destination-scan.ts';

/**
 * Shown when the folder offers nothing to switch to and the user may neither move the library nor
 * create one.
 */
export const NO_LIBRARY_HERE_MESSAGE =
  'That folder doesn’t hold a Ostrel library. Choose the folder where this library syncs on this computer (for example in OneDrive or SharePoint). Moving the library, or starting a new one, is up to an owner or admin of its organization.';

/**
 * Takes the place of the `moveBack` question for those who may not move the library.
 */
const HAS_LEFT_MESSAGE =
  'Your library has moved away from this folder, which holds an old copy of it. Moving it back is up to an owner or admin of its organization.';

export interface LibraryCounts {
  sopCount: number;
  procCount: number;
}

interface Asking {
  kind: 'ask';
  /** One for each button; null for Cancel. */
  modes: (RelocationMode | null)[];
  question: Question;
}

/**
 * Just `ask` has something to show with buttons. `refuse` keeps the verdict beside its text, so
 * that a caller can tell the refusals apart without reading the message.
 */
export type RelocationPlan =
  | { kind: 'unchanged' }
  | { kind: 'cancelled' }
  | { kind: 'refuse'; error: string; verdict: DestinationVerdict }
  | Asking;

type Choice = [label: string, mode: RelocationMode];

/**
 * Shared by `createOnly` and `moveOrCreate`, so both offer the same button for the same mode.
 */
const CREATE: Choice = ['Create a new library here', 'create'];

/**
 * A zero is left out unless both are zero: 0 and 2 give “2 Processes”, while 0 and 0 still name
 * the SOPs, so the sentence around it never has a gap. The plural of Process is written out
 * because it takes more than an s.
 */
export function describeLibraryItems(sopCount: number, procCount: number): string {
  const sops = sopCount > 0 || procCount === 0 ? [counted(sopCount, 'SOP')] : [];
  const processes = procCount > 0 ? [`${procCount} ${procCount === 1 ? 'Process' : 'Processes'}`] : [];
  return [...sops, ...processes].join(' and ');
}

const itemsOf = ({ sopCount, procCount }: LibraryCounts) => describeLibraryItems(sopCount, procCount);

/** A warning leads to Cancel when the user only presses Enter. */
function ask(kind: Question['kind'], message: string, choices: Choice[], detail: string[]): Asking {
  // Cancel comes after the choices, so their number is its index. With move and create, `modes` is
  // `['move', 'create', null]` and Cancel is button 2. `modes` and `buttons` must keep the same
  // order, as a button's position is all that ties it to its mode.
  const cancelButton = choices.length;
  return {
    kind: 'ask',
    modes: [...choices.map(([, mode]) => mode), null],
    question: {
      kind,
      title: 'Change library location',
      message,
      detail: detail.join('\n'),
      buttons: [...choices.map(([label]) => label), 'Cancel'],
      defaultButton: kind === 'warning' ? cancelButton : 0,
      cancelButton,
    },
  };
}

/**
 * A plain question, so Enter switches: the library is the same one and nothing on the disk
 * changes.
 */
const switchToSame = (target: string) =>
  ask(
    'question',
    'This folder already holds your library.',
    [['Switch to it', 'adopt']],
    [
      'It is the same library, not a copy of another one. Ostrel will switch to it in:',
      target,
      '',
      'Nothing is copied, moved, or changed.',
    ],
  );

/**
 * A warning, so Enter cancels: the user may have expected a merge and would end up in a library
 * with other contents.
 */
const switchToOther = (target: string) =>
  ask(
    'warning',
    'There’s already a different library in this folder.',
    [['Switch to that library', 'adopt']],
    [
      'Ostrel can’t move your library, or start a new one, on top of another library.',
      '',
      'Did you mean to Merge the two? Merging is its own action and isn’t available here.',
      '',
      '• Switch to that library — Ostrel uses the library already in:',
      target,
      '  Your current library stays where it is; nothing is copied.',
    ],
  );

/**
 * The mode is `adopt`, as in `switchToOther`, but the library is one of the account's own and can
 * be named, so this is a question and Enter opens it.
 */
const switchToKnown = (target: string, name: string) =>
  ask(
    'question',
    `Open “${name}”?`,
    [['Switch to that library', 'adopt']],
    [
      'It is one of your libraries, and lies in:',
      target,
      '',
      'Your current library stays where it is; nothing is copied.',
    ],
  );

/**
 * The text says why there is no button for moving, since the user may have come here to do just
 * that.
 */
const createOnly = (target: string) =>
  ask(
    'question',
    'Start a new library here?',
    [CREATE],
    [
      'Ostrel will start a new, empty library in:',
      target,
      '',
      'Your current library stays exactly where it is. Moving it isn’t available with your access to it.',
    ],
  );

/**
 * These two texts promise what happens to the old folder and have to agree with
 * `removeMovedSource`: it trashes the folder after checking it again, and keeps one that is shared
 * or synced.
 */
const MOVES_TO_TRASH = [
  '  Every file is checked after it is copied. Only then is the old folder moved to the Trash — and if anything can’t be checked, the old folder is kept.',
  '  If other people use the current folder, it moves for them too: they will need to point Ostrel at the new location.',
];
const STAYS_FOR_OTHERS = [
  '  Every file is checked after it is copied. The old folder is kept, read-only, because other computers may use it too.',
  '  It moves for them too: there, Ostrel names the new location and opens it.',
];

/**
 * Moving is the first button and therefore what Enter does. `items` is the finished phrase from
 * `describeLibraryItems`, not a count.
 */
const moveOrCreate = (target: string, items: string, isUsedElsewhere: boolean) =>
  ask(
    'question',
    'Move your library here, or start a new one?',
    [['Move the library here', 'move'], CREATE],
    [
      `• Move the library here — moves everything in your current library (${items}, with their version history and the library’s own settings) to:`,
      target,
      ...(isUsedElsewhere ? STAYS_FOR_OTHERS : MOVES_TO_TRASH),
      '',
      '• Create a new library here — starts a new, empty library in this folder. Your current library stays exactly where it is.',
    ],
  );

/**
 * The mode is the same `move` as for a new folder; what differs is the text, which explains that
 * an old copy is brought up to date. There is no button for a new library, because the folder
 * already holds this one.
 */
export const moveBack = (target: string, counts: LibraryCounts, isUsedElsewhere: boolean) =>
  ask(
    'question',
    'Move your library back into this folder?',
    [['Move the library here', 'move']],
    [
      'It was here before, and this folder still holds an old copy of it:',
      target,
      '',
      `Ostrel brings that up to date with everything in your library (${itemsOf(counts)}, with their version history and the library’s own settings). What was deleted or renamed since goes to the Trash.`,
      '',
      isUsedElsewhere
        ? 'The folder that the library leaves is kept, read-only, because other computers may use it too. There, Ostrel names this one and opens it.'
        : 'Every file is checked. Only then is the folder that the library leaves moved to the Trash.',
    ],
  );

/** For whoever wants to go on in a folder that the library has left, when the new one can’t be found. */
export const returnAlone = (place: string) =>
  ask(
    'warning',
    'Go on here without the new folder?',
    [['Use this folder', 'adopt']],
    [
      'This library has moved, and Ostrel can’t find its new folder from this computer:',
      place,
      '',
      'If a drive is only disconnected, or the folder has another name here, choose “Cancel” and then “Open it there”. From there you can move the library back with everything in it.',
      '',
      'Use this folder only if the new one is gone for everybody. Whoever still has it would go on writing there, and neither of you would see what the other writes.',
    ],
  );

/**
 * Picks the first case that fits, so the order of the tests is part of the rule: nothing to do,
 * refusals, a folder that was left, a library to switch to, and last a folder without a library.
 * The rights matter just for moving and creating; switching to a library asks for neither.
 */
export function planRelocation(facts: {
  verdict: DestinationVerdict;
  target: string;
  /** The name of the library in the folder, when it is one of the account's. */
  ownLibrary?: string | null;
  counts?: LibraryCounts | null;
  /** The open library has left this folder. */
  hasLeft?: boolean;
  /** The open library's folder is shared or synced, and so stays after a move. */
  isUsedElsewhere?: boolean;
  canMove?: boolean;
  canCreate?: boolean;
}): RelocationPlan {
  // Rights that are left out count as given, so a caller has to pass false to withhold a button.
  const { verdict, target, canMove = true, canCreate = true, isUsedElsewhere = false } = facts;
  // Missing counts become zeros, and the question then speaks of zero SOPs.
  const counts = facts.counts ?? { sopCount: 0, procCount: 0 };
  if (verdict === 'unchanged') return { kind: 'unchanged' };
  if (verdict === 'download-cancelled') return { kind: 'cancelled' };
  // No message means that the folder can be used, and the verdict then decides which question is
  // asked.
  const error = refusalMessage(verdict);
  if (error) return { kind: 'refuse', error, verdict };
  // Has to come before the test for `same-library`. The old copy belongs to the same library, and
  // `switchToSame` would offer to adopt it as it is, without what was written since the move.
  if (facts.hasLeft) {
    return canMove ? moveBack(target, counts, isUsedElsewhere) : { kind: 'refuse', error: HAS_LEFT_MESSAGE, verdict };
  }
  if (verdict === 'same-library') return switchToSame(target);
  if (verdict === 'other-library') {
    // An empty name counts as none and leads to the warning about a different library.
    return facts.ownLibrary ? switchToKnown(target, facts.ownLibrary) : switchToOther(target);
  }
  if (canMove) return moveOrCreate(target, itemsOf(counts), isUsedElsewhere);
  // Reached by those who may not move the library.
  return canCreate ? createOnly(target) : { kind: 'refuse', error: NO_LIBRARY_HERE_MESSAGE, verdict };
}
