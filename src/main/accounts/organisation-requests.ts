// The requests about organisations, invitations and folder proofs. Until the service has organisations they answer
// as they do for somebody who is signed out: nothing to list, and a refusal of every change.

import path from 'node:path';
import { fieldsOf } from '../../shared/plain.ts';
import { failure } from '../../shared/reply.ts';
import type { OrgPickerSnapshot } from '../../shared/requests/organisations.ts';
import type { GuardedHandle } from '../gate/handle.ts';

/**
 * One frozen object is the whole answer to several requests, so no code in this process that
 * receives it can alter the next answer. Where other fields are needed, it is spread into a new
 * object.
 */
const SIGNED_OUT = Object.freeze({ status: 'signed-out' } as const);
const NO_ORGANISATION = failure('Choose an organization first.');
const NOT_LISTED = failure('That library isn’t in your list.');

export function registerOrganisationRequests(
  guardedHandle: GuardedHandle,
  snapshot: () => OrgPickerSnapshot,
  activeRoot: () => string,
): void {
  // The signed-out status is spread last and so replaces the one in the snapshot; the other
  // snapshot fields go out as they are.
  guardedHandle('orgs-list', () => ({ ...snapshot(), ...SIGNED_OUT }));
  // Any text in orgId gives 'unknown-org', even an empty one, while { orgId: null } gives
  // 'cached'.
  guardedHandle('orgs-select', (_, payload) => ({
    ...snapshot(),
    status: typeof fieldsOf(payload).orgId === 'string' ? 'unknown-org' : 'cached',
    landing: 'none',
  }));
  guardedHandle('org-leave', () => failure('You can’t leave this organization.'));

  // The refusal still carries an empty list, so that whoever reads libraries finds an array.
  guardedHandle('org-libraries-list', () => ({ ...failure('unknown-org'), libraries: [] }));
  guardedHandle('org-libraries-open', () => failure('No library given.'));
  guardedHandle('org-libraries-add', () => NO_ORGANISATION);
  guardedHandle('library-new-places', () => NO_ORGANISATION);
  guardedHandle('org-libraries-unlink', () => failure('Only a library shared with you can be removed here.'));
  guardedHandle('org-libraries-remove-info', () => NOT_LISTED);
  guardedHandle('org-libraries-remove', () => NOT_LISTED);
  guardedHandle('org-libraries-forget', () => NOT_LISTED);
  guardedHandle('library-access-info', () => ({
    ok: true,
    email: null,
    folderName: path.basename(activeRoot()),
    openable: [],
    addTo: null,
  }));

  guardedHandle('invites-mine', () => SIGNED_OUT);
  guardedHandle('invite-accept', () => SIGNED_OUT);
  guardedHandle('invite-decline', () => SIGNED_OUT);

  guardedHandle('library-proof-get', () => ({ kind: 'none' }));
  guardedHandle('library-proof-choose', () => failure('That folder can’t be used. Try again.'));
  guardedHandle('library-proof-reset', () => ({ ...failure('Sign in again first.'), ...SIGNED_OUT }));
}
