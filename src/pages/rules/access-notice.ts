// Why the open library is read-only for the signed-in user, and what is the matter with its folder, in words.

import type { Capabilities, CapabilityReason, RegistrationState } from '../../shared/capabilities.ts';
import type { ProofView } from '../../shared/requests/organisations.ts';

export interface AccessNotice {
  title: string;
  detail: string;
  /** It usually passes by itself within moments, so it is shown only when it lasts. */
  settle?: true;
  /** The user can do something about it on the spot. */
  offers?: true;
}

export const ACCESS_BANNER_SETTLE_MS = 4000;

const readOnly = (cause: string) => `${cause}, so it’s read-only.`;

const BY_REASON: Partial<Record<CapabilityReason, AccessNotice>> = {
  'not-added-to-an-org': {
    title: readOnly('This folder isn’t one of this account’s libraries'),
    detail: 'If it belongs to another of your accounts, sign in with that one.',
    offers: true,
  },
  'registered-to-another-org': {
    title: readOnly('This library belongs to an organization you’re not in'),
    detail: 'Ask its owner for an invitation, or open one of your own libraries in Settings.',
  },
  'personal-libraries-disallowed': {
    title: readOnly('Your organization doesn’t allow personal libraries'),
    detail: 'Ask your admin to add this library to the organization.',
  },
  'member-without-role': {
    title: readOnly('You don’t have a role in this library yet'),
    detail: 'Ask an owner or admin of its organization for one.',
  },
  'library-role': {
    title: 'You’re a Reader in this library, so you can read and export its SOPs.',
    detail: 'To make SOPs here, ask an owner or admin of its organization to change your role.',
  },
};

const UNVERIFIED: AccessNotice = {
  title: readOnly('Your email address isn’t verified yet'),
  detail: 'Verify it from the email we sent, and this library opens up.',
  settle: true,
};

const UNSETTLED: AccessNotice = {
  title: readOnly('Ostrel can’t confirm your access to this library right now'),
  detail: 'It checks again on its own. Your SOPs are all here.',
  settle: true,
};

/** The same cause always gives the very same record. */
export function libraryAccessNotice(
  capabilities: Capabilities | null,
  registration: RegistrationState | null,
): AccessNotice | null {
  // A library that has moved has a banner of its own, with the way to its new place.
  if (!capabilities || capabilities.can.createSop || capabilities.reason === 'library-moved') return null;
  return BY_REASON[capabilities.reason] ?? (registration === 'unverified' ? UNVERIFIED : UNSETTLED);
}

export function folderCheckNotice(view: Exclude<ProofView, { kind: 'none' }>): { title: string; detail: string } {
  if (view.kind === 'ask') {
    const advice =
      view.folders.length > 0
        ? 'Choose the folder you work in. Nothing in any folder is changed.'
        : 'Check which folder you work in, then move or delete the other.';
    return {
      title: `More than one folder on this computer is “${view.name}”.`,
      detail: `Copies of a library share its identity. ${advice}`,
    };
  }
  const advice = view.missing
    ? 'If it’s still syncing, wait until it’s done. If you restored it from a backup, reset the folder check.'
    : 'If it’s a copy or an old backup, open the original. If this is the folder you work in, reset the folder check.';
  return {
    title: `This folder doesn’t match “${view.name}” on your account.`,
    detail: `${advice} You can keep working either way.`,
  };
}
