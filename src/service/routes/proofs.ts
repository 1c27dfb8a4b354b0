// Folder proofs: setting a library's first one, checking a folder against it, and replacing it.

import { MAX_PROOF_BATCH, MAX_PROOFS } from '../../shared/account-rules.ts';
import { fieldsOf, textOr } from '../../shared/plain.ts';
import { libraryIdOf } from '../../shared/service-ids.ts';
import { type Answer, conflict, done, type Records, refusal, type UserCall } from '../call.ts';
import { checkPassword } from '../password-check.ts';
import { anyProofMatches } from '../teams/libraries.ts';
import { type LibraryCall, managesLibrary, onlyFor } from './library-callers.ts';

export const PROOF_NOT_READY = conflict('proof_not_ready');
export const PROOF_MISMATCH = conflict('proof_mismatch');
const NO_PROOFS = refusal(400, 'Those aren’t folder proofs, or too many.');
/** The program tells this 401 from an ended sign-in by the word "password". */
const WRONG_PASSWORD = refusal(401, 'That password isn’t right.');

/**
 * Exactly 64 lowercase hex digits. Without the m flag, $ matches only at the very end, so
 * uppercase letters and a trailing line break both fail.
 */
const isProof = (value: unknown): value is string => /^[0-9a-f]{64}$/.test(textOr(value));

/**
 * All or nothing: one malformed entry makes the whole list null. An empty list passes, and then
 * matches no library.
 */
export const proofsIn = (value: unknown): string[] | null =>
  Array.isArray(value) && value.length <= MAX_PROOFS && value.every(isProof) ? value : null;

function batchIn(value: unknown): { id: string; proof: string }[] | null {
  if (!Array.isArray(value) || value.length > MAX_PROOF_BATCH) return null;
  const items = value.flatMap((item) => {
    const [id, proof] = [libraryIdOf(fieldsOf(item).id), fieldsOf(item).proof];
    return id && isProof(proof) ? [{ id, proof }] : [];
  });
  // flatMap dropped the malformed items, so a shorter list means that there were some. With one
  // bad item in three, 2 is not 3 and the whole batch is refused before anything is written.
  return items.length === value.length ? items : null;
}

export function setProofs({ libraries, atomically }: Records, { user, body }: UserCall): Answer {
  const batch = batchIn(body.proofs);
  if (!batch) return NO_PROOFS;
  function set({ id, proof }: { id: string; proof: string }) {
    const library = libraries.oneSeenBy(user.id, id);
    // A library that the user can't see and one that they may not manage get the same status, so
    // the answer doesn't tell them apart.
    if (!library || !managesLibrary(library)) return { id, status: 'not_found' };
    // A proof that is already there is never overwritten here, only compared. An id that comes
    // twice in a batch is set the first time and answers "already" the second, because each round
    // reads the row afresh.
    if (library.proofHash !== null) return { id, status: 'already', match: anyProofMatches(library, [proof]) };
    libraries.setProof(id, proof);
    return { id, status: 'set' };
  }
  return done({ results: atomically(() => batch.map(set)) });
}

export function checkProof(_: Records, { library, body }: LibraryCall): Answer {
  const proofs = proofsIn(body.proofs);
  return proofs ? done({ set: library.proofHash !== null, match: anyProofMatches(library, proofs) }) : NO_PROOFS;
}

export function proveLink({ libraries }: Records, { user, library, body }: LibraryCall): Answer {
  const proofs = proofsIn(body.proofs);
  if (!proofs) return NO_PROOFS;
  // A library without a proof ends here too, since nothing matches a null hash.
  if (!anyProofMatches(library, proofs)) return PROOF_MISMATCH;
  libraries.noteProved(library.id, user.id);
  return done();
}

export function rotateProof({ libraries }: Records, { library, body }: LibraryCall): Answer {
  const proofs = proofsIn(body.proofs);
  if (!proofs || !isProof(body.new_proof)) return NO_PROOFS;
  // Asked before the comparison, which would otherwise report a missing proof as a mismatch.
  if (library.proofHash === null) return PROOF_NOT_READY;
  if (!anyProofMatches(library, proofs)) return PROOF_MISMATCH;
  // This also clears provedAt on the library's links: the links stay, but count as unproved until
  // proveLink runs for them again.
  libraries.setProof(library.id, body.new_proof);
  return done();
}

export async function resetProof(records: Records, call: LibraryCall): Promise<Answer> {
  const { user, library, body, sender } = call;
  // Held in a constant so that its narrowing to string still holds inside the callback below.
  const proof = body.new_proof;
  if (!isProof(proof)) return NO_PROOFS;
  if (library.proofHash === null) return PROOF_NOT_READY;
  const guess = { email: user.email, password: textOr(body.current_password), sender };
  // The account's password stands in for the old proof. The cheap checks come first, so a request
  // that fails them costs no password check.
  const checked = await checkPassword(records, guess, WRONG_PASSWORD);
  if ('refused' in checked) return checked.refused;

  // Asked again, because the role may have been taken away during the hash.
  return onlyFor('its owner or an admin', () => {
    records.libraries.setProof(library.id, proof);
    return done();
  })(records, call);
}
