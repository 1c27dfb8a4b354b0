// The service's calls about where a library belongs. Each answers a word and never fails; nothing is kept between two.

import { CONFIRM_WORD } from '../../../shared/account-rules.ts';
import type { RegistrationState } from '../../../shared/capabilities.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { isOrgId, libraryIdOf } from '../../../shared/service-ids.ts';
import { type Answered, type AskAsUser, saysOk, saysUnverified, troubleOf } from '../ask-as-user.ts';

export type RegisterAnswer = RegistrationState | 'proof-mismatch' | 'proof-not-ready' | 'released' | 'proof-first';

/**
 * Words for the code in a 409 reply. A code that is not listed here becomes 'no-org'.
 */
const CONFLICTS = new Map<unknown, RegisterAnswer>([
  ['registered_to_another_org', 'elsewhere'],
  ['proof_mismatch', 'proof-mismatch'],
  ['proof_not_ready', 'proof-not-ready'],
  ['library_released', 'released'],
  ['proof_first', 'proof-first'],
]);

export interface Registration {
  id: string;
  name: string;
  orgId: string;
  proofs: string[];
  /** Only a library that the service knows; of a new one it asks for a fresh proof first. */
  knownOnly?: boolean;
}

function registerAnswerOf(answer: Answered): RegisterAnswer {
  const { status, fields } = answer;
  if (status === 200 || status === 201) {
    // Looked at before the status code, since a link can come with either 200 or 201. Without a
    // link, 201 means newly registered and 200 that it was so before.
    if (fields.status === 'linked' || fieldsOf(fields.library).linked === true) return 'linked';
    return status === 201 ? 'registered' : 'already';
  }
  // A 403 for an unverified account is no verdict on the library, so it falls through to troubleOf
  // below.
  if (status === 403 && !saysUnverified(answer)) {
    return fields.error === 'personal_libraries_disallowed' ? 'barred' : 'not-allowed';
  }
  if (status !== 409) return troubleOf(answer);
  const conflict = CONFLICTS.get(fields.code) ?? 'no-org';
  // Only 'elsewhere' is refined: if the user belongs to the organisation that has the library, the
  // answer is 'member-of-owner'.
  return conflict === 'elsewhere' && fields.member_of_owner === true ? 'member-of-owner' : conflict;
}

/**
 * Shared by the question whether a library can be removed and by the removal itself, so both name
 * a refusal with the same words.
 */
function removeRefusalOf(answer: Answered) {
  const { status, fields } = answer;
  if (status === 403 && fields.error === 'not_personal') return 'not-personal';
  if (status === 409 && fields.error === 'library_has_linkers') return 'in-use';
  return status === 404 ? 'not-found' : troubleOf(answer);
}

export type Registry = ReturnType<typeof createRegistry>;

export function createRegistry(ask: AskAsUser) {
  return {
    async registerLibrary({ id, name, orgId, proofs, knownOnly }: Registration): Promise<RegisterAnswer> {
      // known_only is left out of the body unless it is true.
      const body = { id, name, auto: false, proofs, org_id: orgId, ...(knownOnly && { known_only: true }) };
      return registerAnswerOf(await ask('POST', '/libraries/register', { body }));
    },

    /** How the library stands for this user, and its organisation when the service has found it. */
    async lookupLibrary(id: string): Promise<{ registration: RegistrationState; orgId?: string }> {
      const answer = await ask('GET', `/libraries/${id}`);
      // Here a 404 is an answer and not trouble: the service doesn't know the library.
      if (answer.status === 404) return { registration: 'unregistered' };
      const library = fieldsOf(answer.fields.library);
      const { id: orgId, role } = fieldsOf(library.org);
      // A 200 counts only if it is about the library that was asked for and names a valid
      // organisation. The id must be given in the form that libraryIdOf returns, or a good reply
      // is taken for trouble.
      if (answer.status !== 200 || libraryIdOf(library.id) !== id || !isOrgId(orgId)) {
        return { registration: troubleOf(answer) };
      }
      if (library.linked === true) return { registration: 'linked', orgId };
      // For example, a managed library where the user's role is 'member' gives 'member-of-owner',
      // while an open one gives 'already' for any role.
      const isTheirs = library.mode === 'open' || role === 'owner' || role === 'admin';
      return { registration: isTheirs ? 'already' : 'member-of-owner', orgId };
    },

    async unlinkLibrary(id: string) {
      const answer = await ask('POST', `/libraries/${id}/unlink`);
      if (!saysOk(answer)) return troubleOf(answer);
      return answer.fields.unlinked === true ? 'unlinked' : 'not-linked';
    },

    async libraryRemovable(id: string) {
      const answer = await ask('GET', `/libraries/${id}/remove`);
      if (!saysOk(answer)) return removeRefusalOf(answer);
      if (answer.fields.removable === true) return 'removable';
      const reason = textOr(answer.fields.reason);
      if (reason === 'in_use') return 'in-use';
      // An ok reply with an unfamiliar reason becomes 'offline', so the library is not taken for
      // removable on an unclear answer.
      return reason === 'not_personal' ? 'not-personal' : 'offline';
    },

    async removeLibrary(id: string) {
      // The confirming word is a constant here and not what the user typed, so a caller has to
      // compare the typed word before it calls this.
      const answer = await ask('POST', `/libraries/${id}/remove`, { body: { confirm: CONFIRM_WORD } });
      // An ok reply that does not also say removed is not reported as a removal.
      return saysOk(answer) && answer.fields.removed ? 'removed' : removeRefusalOf(answer);
    },
  };
}
