// Registers the open library with an organisation. What is sent is what the user confirmed: when the account, the
// folder or its identity changes at any wait on the way, nothing is.

import { isOneOf } from '../../../shared/plain.ts';
import type { AddLibraryReply } from '../../../shared/requests/organisations.ts';
import { readIdentity, sameLibraryId } from '../../storage/identity/identity-file.ts';
import { mintedHere } from '../../storage/identity/known-roots.ts';
import { folderState } from '../../storage/location/folder-state.ts';
import type { LibraryProofs } from '../proofs/proofs.ts';
import { refusedAs } from '../refusals.ts';
import { folderNameOf } from '../short-path.ts';
import type { RegisterAnswer, Registration } from './registry-client.ts';
import type { Standing } from './standing.ts';

export const ADD_ERRORS = Object.freeze({
  elsewhere: 'This folder is already a library in an organization you’re not in, so it can’t be added.',
  'member-of-owner': 'This folder is already a library in another of your organizations.',
  'not-allowed': 'Only an owner or admin of this organization can add a library to it.',
  barred: 'An organization you belong to doesn’t allow personal libraries.',
  unverified: 'Verify your email address first.',
  'signed-out': 'Sign in to add a library.',
  'no-org': 'Your account has no organization yet.',
  changed: 'The account or the open library changed, so nothing was added. Try again.',
  'not-ready': 'This folder’s library isn’t ready yet. Try again in a moment.',
  'proof-mismatch':
    'This folder isn’t the library’s own, so it can’t be added. If it’s a copy, use the original; if it’s still downloading, try again when it’s done.',
  'proof-not-ready': 'This library’s owner has to open it in the current version of Ostrel first.',
  released: 'This library was removed from an account, and only that account can add it back.',
  'proof-not-made':
    'Ostrel couldn’t save this library’s folder check here. Make sure the folder is fully downloaded and that you can save to it, then try again.',
  settling: 'Another computer is setting up this folder too. Try again in a few minutes.',
});

export const addRefused = (status: string) => refusedAs(status, ADD_ERRORS);

/** The sign-in under which the add was asked for and, where the user confirmed them, the folder and its library. */
export interface Expectation {
  /**
   * Compared with the session key at the time of the add, so a sign-in that changed during a
   * question ends in “changed”.
   */
  session: string | null;
  /**
   * When left out, whatever is open as addCurrent starts counts as confirmed. The same holds for
   * an id that is missing or null.
   */
  root?: string;
  id?: string | null;
}

interface Add extends Omit<Registration, 'proofs'> {
  root: string;
  /**
   * Has to be asked again after each wait, since its answer holds just for the moment at which it
   * was given.
   */
  isAsAsked(): Promise<boolean>;
}

type Outcome = RegisterAnswer | 'changed' | 'proof-not-made';

export type Adder = ReturnType<typeof createAdder>;

/**
 * An add goes through addCurrent, which first tries the proofs that exist already and makes a new
 * one when the service answers “proof-first”. Both ways share one isAsAsked check, and both put it
 * directly before sending.
 */
export function createAdder(standing: Standing, proofs: LibraryProofs) {
  const { registry, roles, picker, activeRoot, currentId } = standing;
  // A count and not a flag, because two adds by the user can overlap, and the end of one must not
  // hide the other from addFirstRun.
  let usersAdds = 0;

  // Offers the lists of proofs one after another, with knownOnly set. A “proof-mismatch” leads on
  // to the next list, and any other status ends the search: with three lists answered by
  // “proof-mismatch” and “linked”, the third is not sent.
  async function registerKnown(add: Add): Promise<Outcome> {
    const { root, id, isAsAsked } = add;
    const lists = await proofs.proofsForAdd(root, id);
    if (!(await isAsAsked())) return 'changed';
    const fresh = await proofs.expectAdd(id);
    // This stays the outcome if there are no lists to try.
    let status: Outcome = 'changed';
    for (const list of lists) {
      status = (await isAsAsked())
        ? await registry.registerLibrary({ ...add, proofs: list, knownOnly: true })
        : 'changed';
      if (status !== 'proof-mismatch') break;
    }
    // Told about each outcome that gets this far, refusals and “changed” included, so the proofs
    // can settle what expectAdd began.
    await proofs.onKnownAdd({ root, id, status, fresh });
    return status;
  }

  // The proof is made in the folder before the registration that carries it. Making it is a wait
  // as well, hence a check on either side. onSet runs after “registered” alone; with any other
  // status the proof is left as newProofForAdd made it.
  async function registerNew(add: Add): Promise<Outcome> {
    if (!(await add.isAsAsked())) return 'changed';
    const made = await proofs.newProofForAdd(add.root, add.id);
    if (!made) return 'proof-not-made';
    if (!(await add.isAsAsked())) return 'changed';
    const status = await registry.registerLibrary({ ...add, proofs: made.proofs });
    if (status === 'registered') await made.onSet();
    return status;
  }

  async function addCurrent(orgId: string, expected: Expectation): Promise<AddLibraryReply> {
    // All three are taken before the first wait, so they describe the same moment. Taken later,
    // the watch could miss a change.
    const [root, id, isUnchanged] = [activeRoot(), currentId(), standing.watch()];
    if (!id) return addRefused('not-ready');
    // Worked out once, as the expectation does not change. When it is false, isAsAsked stays false
    // and no registration is sent.
    const wasConfirmed =
      expected.session === roles.sessionKey() &&
      (expected.root ?? root) === root &&
      sameLibraryId(expected.id ?? id, id);
    if (await proofs.contested(root, id)) return addRefused('settling');

    // The file is asked too: a sync may have put another library's in its place, which nothing has noticed yet.
    const isAsAsked = async () =>
      wasConfirmed && sameLibraryId((await readIdentity(root)).id ?? '', id) && isUnchanged();
    const add = { root, id, orgId, name: folderNameOf(root), isAsAsked };
    const known = await registerKnown(add);
    const status = known === 'proof-first' ? await registerNew(add) : known;
    // “already” and “linked” are successes too: the reply carries the status, so the caller can
    // tell them from “registered”.
    if (!isOneOf(['registered', 'already', 'linked'], status)) return addRefused(status);

    // Catching up is another wait, so the organisation is made the active one only if nothing has
    // changed since the start and the picker knows it. The reply is a success either way, because
    // the library is registered by now.
    await standing.catchUp();
    if (isUnchanged() && picker.org(orgId)) {
      standing.settle(orgId);
      await picker.select(orgId);
    }
    return { ok: true, status, libraryId: id };
  }

  /** Without asking, so only a folder that is certain to hold nobody's work. */
  async function addFirstRun(orgId: string): Promise<{ ok: boolean; status?: string }> {
    const expected = { session: roles.sessionKey(), root: activeRoot(), id: currentId() };
    // A folder that the user is making for a team looks just like a first one.
    if (!expected.id || usersAdds > 0) return { ok: false, status: 'not-ready' };
    if (!(await mintedHere(standing.identityDir, expected.root, expected.id)))
      return { ok: false, status: 'not-made-here' };
    // Anything but a plain “empty” refuses, including a folder whose state cannot be told.
    const state = await folderState(expected.root);
    if (state !== 'empty') return { ok: false, status: state === 'holds' ? 'holds-sops' : 'folder-unsure' };
    return addCurrent(orgId, expected);
  }

  // Wraps the user's whole add, with its questions and folder switches, so that addFirstRun
  // declines meanwhile. The finally lowers the count after a failure too; otherwise the first-run
  // add would stay blocked.
  async function asUsersAdd(add: () => Promise<AddLibraryReply>): Promise<AddLibraryReply> {
    usersAdds++;
    try {
      return await add();
    } finally {
      usersAdds--;
    }
  }

  return { addCurrent, addFirstRun, asUsersAdd };
}
