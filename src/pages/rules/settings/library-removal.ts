// What removing a library would mean for this user, in words, and which of the three removals is on offer.

import { failure, type Reply } from '../../../shared/reply.ts';
import type { LibraryRemoveInfo } from '../../../shared/requests/organisations.ts';

/**
 * Its error text also serves below when a failed reply carries none, or when the word to confirm
 * with is missing.
 */
export const NOT_CHECKED = failure('That library couldn’t be checked. Try again.');

/**
 * What is said after each removal. The keys are also the values `action` can take, so a new kind
 * of removal needs its text here.
 */
export const REMOVED = Object.freeze({
  remove: 'Library removed from your account. Your SOP files weren’t touched.',
  unlink: 'Your link to that library was removed. The SOP files weren’t touched.',
  forget: 'Removed from this computer. It’s still in your list, and the SOP files weren’t touched.',
});

/**
 * What the removal dialog has to show. `action` and `button` are set together, and without them
 * the dialog only explains.
 */
export interface RemovalExplanation {
  mode: 'error' | 'info' | 'warn' | 'remove';
  error?: string;
  action?: keyof typeof REMOVED;
  button?: string;
  /** One sentence about the SOP files. */
  files?: string;
  /**
   * Always present, and empty for an error.
   */
  lines: string[];
  /** What must be typed to confirm. */
  word?: string;
}

const UNTOUCHED = 'The SOP files aren’t touched.';
const ACCOUNT_ONLY = 'This only removes the library from your Ostrel account.';
const GOES_EVERYWHERE = 'It goes from your library list on every computer you use.';

/**
 * An error carries neither action nor button, so a failed check never offers a removal.
 */
const broken = (error: string): RemovalExplanation => ({ mode: 'error', error, lines: [] });

/** The library stays in the list whatever the user does; at most this computer can forget where it lies. */
function forgetOrLeave({ canForget, orgFolder }: LibraryRemoveInfo, why: string[]): RemovalExplanation {
  // Without a link that can be forgotten, only the reasons are left to tell.
  if (!canForget) return { mode: 'info', files: UNTOUCHED, lines: why };
  // Tells the user what to expect next, because a suggested folder can be found again by itself
  // while any other has to be opened.
  const afterwards = orgFolder
    ? 'Its folder here is suggested by the organization, so if it’s there, Ostrel will still find it.'
    : 'It shows as “not on this computer”, and links again when its folder is opened.';
  const files = `${UNTOUCHED} This only removes the link from this computer.`;
  // What happens afterwards comes first, then why the library stays in the list.
  return { mode: 'warn', action: 'forget', button: 'Remove from this computer', files, lines: [afterwards, ...why] };
}

/**
 * Explains why a team's library can't be removed from here. Someone who manages it is pointed to
 * the team settings; anyone else learns who can take it away.
 */
function teamLines({ orgName, manages, canLeave }: LibraryRemoveInfo): string[] {
  const org = orgName || 'the organization';
  if (manages) {
    return [
      `This library belongs to ${org}, and you’re one of its admins.`,
      'To take it off everyone’s list, remove it from the organization: choose “Manage your team” in Settings.',
    ];
  }
  // Leaving affects more than this library, so the sentence says that all of the organisation's
  // libraries go. It is added only when the user can leave.
  const leave = `You can also choose “Leave organization” in Settings. All of ${org}’s libraries then leave your list.`;
  return [
    `This library belongs to ${org}, and its admins manage it.`,
    `It leaves your list when an admin removes it, or when they remove you from ${org}.`,
    ...(canLeave ? [leave] : []),
  ];
}

/**
 * Turns the checked facts about a library into the dialog's content. Only "remove" and "linked"
 * take it off the user's list; "team" and "in-use" at most forget it on this computer, and
 * "open-here" offers nothing until another library is open.
 */
export function removeLibraryExplanation(info: Reply<LibraryRemoveInfo>): RemovalExplanation {
  if (!info.ok) return broken(info.error || NOT_CHECKED.error);
  switch (info.kind) {
    case 'remove':
      // The user confirms by typing this word, so without it the removal isn't offered at all.
      if (!info.confirmWord) return broken(NOT_CHECKED.error);
      return {
        mode: 'remove',
        action: 'remove',
        button: 'Remove library',
        word: info.confirmWord,
        files: `Your SOP files aren’t touched. ${ACCOUNT_ONLY}`,
        lines: [
          GOES_EVERYWHERE,
          'If its folder is still on a computer, you can open its SOPs there but not change them until you add it again.',
        ],
      };
    // No word has to be typed here, since only the user's own link goes.
    case 'linked':
      return {
        mode: 'warn',
        action: 'unlink',
        button: 'Remove library',
        files: `${UNTOUCHED} ${ACCOUNT_ONLY}`,
        lines: [
          'This library is someone else’s, so this will only remove your link to it. It stays with the person who created it.',
          GOES_EVERYWHERE,
        ],
      };
    case 'team':
      // The team's lines serve as the reasons, so they appear whether or not this computer can
      // forget the library.
      return forgetOrLeave(info, teamLines(info));
    case 'in-use':
      return forgetOrLeave(info, [
        'Other people work in this library, and removing it would take it from them.',
        'You can remove it once they’ve removed it from their own lists.',
      ]);
    case 'open-here':
      return {
        mode: 'info',
        files: UNTOUCHED,
        lines: ['This library is open now. Open another library, or add one, then remove this one.'],
      };
  }
}
