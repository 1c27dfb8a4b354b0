// The proofs' part in adding a library. One that is added back on the strength of a proof that the service knew gets
// a new one from this computer, so that copies made until then no longer speak for it.

import { MAX_PROOFS } from '../../../shared/account-rules.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { shortId } from '../../../shared/service-ids.ts';
import { createLocks } from '../../kit/locks.ts';
import { inGroupsOf } from './proof-client.ts';
import { proofOf, proofsFor, type Secret } from './secrets.ts';
import {
  checkSecrets,
  makeSecret,
  managedLibraries,
  type ProofSurroundings,
  readFolder,
  watchOpen,
} from './surroundings.ts';

/** After these the library has not become the user's by its old proof, whatever was tried before. */
const NOTHING_OWED = ['linked', 'proof-first', 'proof-mismatch', 'released', 'elsewhere', 'member-of-owner'];

export function createAdding(around: ProofSurroundings) {
  const { client, memory, marks, log, clock } = around;
  const rotations = createLocks();
  const isOwed = (id: string) => marks.get('owed', id) !== undefined;

  /** Whatever keeps it from happening now leaves the mark for a later run. */
  async function replaceNow(root: string, id: string): Promise<void> {
    const isHere = watchOpen(around, root, id);
    if (!isOwed(id) || !isHere()) return;
    const { secrets, whole } = await readFolder(around, root, id);
    if (!whole || !isHere()) return;
    const checked = await checkSecrets(around, id, secrets);
    if (checked.word === 'unset') return marks.clear('owed', id);
    if (checked.word !== 'match' || !isHere()) return;

    const next = memory.unspent(id, secrets) ?? (await makeSecret(around, root, id));
    if (!next || !isHere()) return;
    const word = await client.rotateProof(id, proofsFor(id, checked.group), proofOf(id, next));
    log(`${shortId(id)}: replaced on adding: ${word}`);
    if (word === 'rotated') await memory.noteAccepted(id, next);
    if (isOneOf(['rotated', 'not-allowed', 'not-set'], word)) await marks.clear('owed', id);
  }

  const replace = (root: string, id: string) => rotations.run(id, () => replaceNow(root, id));

  return {
    /** Only the open library's can be replaced; the others wait until they are opened. */
    async replaceOwed(): Promise<void> {
      const open = managedLibraries(around).find(({ id, proof }) => id === around.activeId() && proof?.set);
      if (open) await replace(around.activeRoot(), open.id);
    },

    /** The folder's proofs, as many to a list as one registration takes; always at least one list. */
    async proofsForAdd(root: string, id: string): Promise<string[][]> {
      const groups = inGroupsOf(MAX_PROOFS, proofsFor(id, (await readFolder(around, root, id)).secrets));
      return groups.length > 0 ? groups : [[]];
    },

    /** True when no earlier try of this add is still open. */
    async expectAdd(id: string): Promise<boolean> {
      if (isOwed(id) || around.libraries().some((library) => library.id === id && !library.linked)) return false;
      await marks.set('owed', id, clock.now());
      return true;
    },

    async onKnownAdd({ root, id, status, fresh }: { root: string; id: string; status: string; fresh: boolean }) {
      // "already" after an earlier try: that one got through, and its answer was lost.
      if (status === 'registered' || (status === 'already' && !fresh)) await replace(root, id);
      else if (status !== 'offline' && (fresh || NOTHING_OWED.includes(status))) await marks.clear('owed', id);
    },

    /** For a library that the service does not know. Call `onSet` once the service has taken it. */
    async newProofForAdd(root: string, id: string): Promise<{ proofs: string[]; onSet(): Promise<void> } | null> {
      const { secrets } = await readFolder(around, root, id);
      const made = memory.justMade(id, secrets) ?? (await makeSecret(around, root, id));
      if (!made) return null;
      const sent: Secret[] = [made, ...secrets.filter(({ secret }) => secret !== made.secret)];
      return { proofs: proofsFor(id, sent.slice(0, MAX_PROOFS)), onSet: () => memory.noteAccepted(id, made) };
    },
  };
}
