// Listing, registering, linking and removing libraries.

import { CONFIRM_WORD } from '../../shared/account-rules.ts';
import { type PlainRecord, textOr } from '../../shared/plain.ts';
import { isOrgId, libraryIdOf } from '../../shared/service-ids.ts';
import { type Answer, conflict, done, type Records, refusal, type UserCall } from '../call.ts';
import { anyProofMatches, type Library, type SeenLibrary } from '../teams/libraries.ts';
import { manages } from '../teams/orgs.ts';
import type { LibraryCall } from './library-callers.ts';
import { PROOF_MISMATCH, PROOF_NOT_READY, proofsIn } from './proofs.ts';

/** As long as a folder's name can be. */
const MAX_NAME_LENGTH = 255;

/**
 * Tells whether a proof is set and whether this user has proved it, but doesn't pass on the hash
 * itself.
 */
const described = ({ id, name, mode, orgId, orgName, orgRole, role, linked, proofHash, provedAt }: SeenLibrary) => ({
  id,
  name,
  mode,
  org: { id: orgId, name: orgName, role: orgRole },
  role,
  linked: linked === 1,
  proof: { set: proofHash !== null, proved: provedAt !== null },
});

export const listLibraries = ({ libraries }: Records, { user }: UserCall): Answer =>
  done({ libraries: libraries.seenBy(user.id).map(described) });

export const describeLibrary = (_: Records, { library }: LibraryCall): Answer => done({ library: described(library) });

/**
 * For a personal library, orgId equals userId; register relies on this to tell the two kinds
 * apart.
 */
interface Registration {
  id: string;
  name: string;
  orgId: string;
  userId: string;
  proofs: string[];
  knownOnly: boolean;
}

/**
 * Answers null for any field of the wrong form, which the caller turns into one 400. A missing
 * org_id means the user's personal organisation, and missing proofs mean an empty list. The name
 * is measured after trimming.
 */
function registrationIn(body: PlainRecord, userId: string): Registration | null {
  const [id, name, proofs] = [libraryIdOf(body.id), textOr(body.name).trim(), proofsIn(body.proofs ?? [])];
  const [orgId, knownOnly] = [body.org_id ?? userId, body.known_only ?? false];
  if (!id || !name || name.length > MAX_NAME_LENGTH || !proofs) return null;
  return isOrgId(orgId) && typeof knownOnly === 'boolean' ? { id, name, orgId, userId, proofs, knownOnly } : null;
}

const created = (status: string): Answer => ({ ...done({ status }), status: 201 });

/**
 * For a library that was released, the proof that matches the kept one is stored: of [WRONG,
 * RIGHT] that is RIGHT. Otherwise the first one sent is taken, if there is one. A library the
 * service has never seen has nothing to match, so known_only always ends in 'proof_first' there.
 */
function add({ libraries }: Records, wanted: Registration, released: Library | null): Answer {
  const proved = released ? wanted.proofs.find((proof) => anyProofMatches(released, [proof])) : undefined;
  if (!proved && wanted.knownOnly) return conflict('proof_first');
  libraries.add(wanted, proved ?? wanted.proofs[0]);
  return created('registered');
}

/** A link gives full use of another person's library, so it takes what only the library's real folder holds. */
function link({ libraries }: Records, { id, userId, proofs }: Registration, library: Library): Answer {
  if (library.proofHash === null) return PROOF_NOT_READY;
  if (!anyProofMatches(library, proofs)) return PROOF_MISMATCH;
  libraries.noteProved(id, userId);
  return created('linked');
}

/**
 * The first rule that fits decides, so the order matters. Whoever released a library is let
 * through before others are told it is released, and an existing link is found before link would
 * demand a proof.
 */
function register(records: Records, wanted: Registration): Answer {
  const { orgs, libraries, settings } = records;
  const { id, orgId, userId } = wanted;
  const intoPersonal = orgId === userId;
  if (!manages(orgs.membership(orgId, userId)?.role)) return refusal(403, 'Only an owner or admin can add a library.');
  if (intoPersonal && settings.barPersonalLibrariesOf(userId)) return refusal(403, 'personal_libraries_disallowed');

  const known = libraries.byId(id);
  if (!known || known.releasedBy === userId) return add(records, wanted, known);
  if (known.releasedBy !== null) return conflict('library_released');
  if (known.orgId === orgId) return done({ status: 'already' });
  if (libraries.oneSeenBy(userId, id)?.linked) return done({ status: 'linked' });
  if (known.personal && intoPersonal) return link(records, wanted, known);
  return conflict('registered_to_another_org', { member_of_owner: orgs.membership(known.orgId, userId) !== null });
}

export function registerLibrary(records: Records, { user, body }: UserCall): Answer {
  const wanted = registrationIn(body, user.id);
  if (!wanted) return refusal(400, 'A library needs its id, a name and at most four proofs.');
  // The look-up and the write run as one unit, so that two calls with the same new id can't both
  // find it free.
  return records.atomically(() => register(records, wanted));
}

/**
 * Needs no standing towards the library: where there is no link to end, the answer is just false.
 */
export const unlinkLibrary = ({ libraries }: Records, { user, id }: UserCall): Answer =>
  done({ unlinked: libraries.unlink(id.toLowerCase(), user.id) });

export const describeRemoval = ({ libraries }: Records, { library }: LibraryCall): Answer =>
  done(libraries.hasLinkers(library.id) ? { removable: false, reason: 'in_use' } : { removable: true });

export function removeLibrary({ libraries }: Records, { user, library, body }: LibraryCall): Answer {
  if (body.confirm !== CONFIRM_WORD) return refusal(400, `Type ${CONFIRM_WORD} to confirm.`);
  // Asked again here, because somebody may have linked the library since describeRemoval answered.
  if (libraries.hasLinkers(library.id)) return refusal(409, 'library_has_linkers');
  // The library stays known under its id, with the account that released it. register compares
  // that account before letting it be added again.
  libraries.release(library.id, user.id);
  return done({ removed: true });
}
