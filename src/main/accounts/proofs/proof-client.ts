// The service's calls about folder proofs. Each answers a word and never fails. Only proofs leave the computer.

import { MAX_PROOF_BATCH } from '../../../shared/account-rules.ts';
import { fieldsOf, isOneOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import { type AskAsUser, saysOk, saysUnverified } from '../ask-as-user.ts';

export const PROOF_TIMEOUT_MS = 15_000;
const ITEM_STATUSES = ['set', 'already', 'sign_in_again', 'not_found'] as const;

export interface SetResult {
  status: (typeof ITEM_STATUSES)[number];
  /** The library had a proof already, and it is this one. */
  match: boolean;
}

export type ProofClient = ReturnType<typeof createProofClient>;

/**
 * Five items in groups of two make ceil(5 / 2) = 3 groups, of 2, 2 and 1. No items make no group
 * at all, so setProofs then sends nothing.
 */
export function inGroupsOf<Item>(size: number, items: readonly Item[]): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));
}

export function createProofClient(ask: AskAsUser) {
  const post = (id: string, action: string, body: PlainRecord) =>
    ask('POST', `/libraries/${id}/proof/${action}`, { body });

  return {
    /** The results by library, as far as the service answered; it stops when `isWanted` no longer holds. */
    async setProofs(items: readonly { id: string; proof: string }[], isWanted: () => boolean) {
      const results = new Map<string, SetResult>();
      for (const proofs of inGroupsOf(MAX_PROOF_BATCH, items)) {
        // Asked again before each batch, since the user or library may no longer matter after a
        // wait. Results of earlier batches are still returned.
        const answer = isWanted() ? await ask('POST', '/libraries/proofs', { body: { proofs } }) : null;
        if (answer?.status !== 200 || !Array.isArray(answer.fields.results)) break;
        for (const { id, status, match } of answer.fields.results.map(fieldsOf<PlainRecord>)) {
          // A row that can't be read leaves its library out of the map, so a missing entry means
          // "no answer", not a refusal.
          if (typeof id !== 'string' || !isOneOf(ITEM_STATUSES, status)) continue;
          // The keys are in lower case, so look a library up by its lower-case id.
          results.set(id.toLowerCase(), { status, match: status === 'already' && match === true });
        }
      }
      return results;
    },

    async checkProof(id: string, proofs: string[]) {
      const answer = await post(id, 'check', { proofs });
      // 'unknown' must stay apart from 'unset': adding.ts clears the owed mark on 'unset' but
      // keeps it on 'unknown'.
      if (!saysOk(answer)) return 'unknown';
      if (answer.fields.set !== true) return 'unset';
      return answer.fields.match === true ? 'match' : 'mismatch';
    },

    async proveLink(id: string, proofs: string[]) {
      const answer = await post(id, 'prove', { proofs });
      if (saysOk(answer)) return 'proved';
      if (answer.status === 404) return 'not-linked';
      if (answer.status === 409) return 'mismatch';
      return answer.status === 401 ? 'signed-out' : 'offline';
    },

    async rotateProof(id: string, proofs: string[], proof: string) {
      const answer = await post(id, 'rotate', { proofs, new_proof: proof });
      if (saysOk(answer)) return 'rotated';
      // An unverified 403 is no final refusal. It ends as 'offline' below, for which adding.ts
      // keeps its owed mark and tries later, whereas 'not-allowed' clears it.
      if (answer.status === 403 && !saysUnverified(answer)) return 'not-allowed';
      if (answer.status === 404) return 'not-found';
      if (answer.status === 409) return answer.fields.code === 'proof_not_ready' ? 'not-set' : 'mismatch';
      return answer.status === 401 ? 'signed-out' : 'offline';
    },

    async resetProof(id: string, proof: string, password: string) {
      const answer = await post(id, 'reset', { new_proof: proof, current_password: password });
      if (saysOk(answer)) return 'reset';
      // A 401 can mean a wrong password or a lost session, and only the error text tells which.
      // Without the word "password" in it, the user counts as signed out.
      if (answer.status === 401) return /password/i.test(textOr(answer.fields.error)) ? 'wrong-password' : 'signed-out';
      if (answer.status === 429) return 'locked';
      if (answer.status === 409) return 'not-set';
      return answer.status === 403 || answer.status === 404 ? 'not-allowed' : 'offline';
    },
  };
}
