// An invitation, and what became of it, in words.

import type { Invite, InviteAnswer } from '../../../shared/requests/organisations.ts';

const DAY_SECONDS = 86_400;

export interface InviteOutcome {
  /** The invitation leaves the list. */
  done: boolean;
  /**
   * Separate from `done`: an invitation that is gone leaves the list and is still shown as an
   * error.
   */
  kind: 'ok' | 'err';
  text: string;
}

export const inviteDescription = ({ invitedBy, role }: Invite): string =>
  `${invitedBy ? `${invitedBy} invited you` : 'You’re invited'} to join as ${role === 'admin' ? 'an admin' : 'a member'}.`;

export function inviteExpiryText({ expiresAt }: Invite, nowSeconds: number): string {
  // Both times are in seconds, and a part of a day counts as a whole one. With 86,401 seconds left
  // the text says 2 days; with 86,400 or fewer it says today.
  const days = Math.ceil((expiresAt - nowSeconds) / DAY_SECONDS);
  return days > 1 ? `Expires in ${days} days` : 'Expires today';
}

export function inviteOutcome(status: InviteAnswer['status'], orgName: string): InviteOutcome {
  // For answers that close the matter: the invitation leaves the list with good news.
  const settled = (text: string): InviteOutcome => ({ done: true, kind: 'ok', text });
  // For obstacles the user can clear: the invitation stays in the list so that it can be answered
  // again.
  const open = (text: string): InviteOutcome => ({ done: false, kind: 'err', text });
  switch (status) {
    case 'accepted':
      return settled(`You’ve joined ${orgName}. Your own libraries and plan are unchanged.`);
    case 'declined':
      return settled(`Invitation to ${orgName} declined.`);
    case 'already-member':
      return settled(`You’re already a member of ${orgName}.`);
    case 'gone':
      // Neither helper fits, since this is an error with nothing left to answer.
      return { done: true, kind: 'err', text: 'This invitation is no longer available.' };
    case 'unverified':
      return open('Verify your email address first.');
    case 'signed-out':
      return open('Sign in again to answer this invitation.');
    // Any other status is worded as a failed connection and keeps the invitation.
    default:
      return open('Couldn’t reach Ostrel. Try again in a moment.');
  }
}
