// Which secret the service last accepted for each library, and which ones this computer made: so the right one is sent
// first, and none is made twice. The file holds neither a secret nor a proof, only hashes of proofs.

import { createHash } from 'node:crypto';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { type ByLibrary, readByLibrary, without } from './by-library.ts';
import { proofOf, type Secret } from './secrets.ts';

/**
 * The limit of hashes per library, for made and spent alike; MAX_KEPT limits the libraries in each
 * record.
 */
const MAX_MADE = 8;
const MAX_KEPT = 500;
/** For so long, a try that is repeated uses the secret that the first one made. */
const MADE_MS = 10 * 60_000;

interface Remembered {
  kept: ByLibrary<{ name: string; hash: string }>;
  made: ByLibrary<string[]>;
  /** Accepted by the service at least once. */
  spent: ByLibrary<string[]>;
}

const hashOf = (id: string, secret: Secret) => createHash('sha256').update(proofOf(id, secret)).digest('hex');
const isHash = (value: unknown): value is string => /^[0-9a-f]{64}$/.test(textOr(value));
/**
 * The newest hashes stand last, because withHash appends, so the cut from the end drops the
 * oldest. Null for anything but an array makes readByLibrary leave the library out.
 */
const readHashes = (value: unknown) => (Array.isArray(value) ? value.filter(isHash).slice(-MAX_MADE) : null);

function readKept(value: unknown) {
  const { name, hash } = fieldsOf(value);
  // The name is handed out by `files` as one to read, so it must be a bare file name: a slash or
  // backslash in it discards the entry.
  return /^[^/\\]{1,140}$/.test(textOr(name)) && isHash(hash) ? { name: textOr(name), hash } : null;
}

function readRemembered(stored: unknown): Remembered {
  const { kept, made, spent } = fieldsOf(stored).v === 1 ? fieldsOf(stored) : fieldsOf(null);
  return {
    kept: readByLibrary(kept, readKept),
    made: readByLibrary(made, readHashes),
    spent: readByLibrary(spent, readHashes),
  };
}

/** The library moves to the end, and the earliest ones beyond the limit go. */
const withLatest = <Value>(held: ByLibrary<Value>, id: string, value: Value): ByLibrary<Value> =>
  Object.fromEntries([...Object.entries(without(held, id)), [id, value] as const].slice(-MAX_KEPT));

/**
 * A hash that is there already keeps its place: [a, b] with a stays [a, b]. A ninth different hash
 * pushes out the first.
 */
const withHash = (held: ByLibrary<string[]>, id: string, hash: string) =>
  withLatest(held, id, [...new Set([...(held[id] ?? []), hash])].slice(-MAX_MADE));

export type ProofMemory = ReturnType<typeof createProofMemory>;

export function createProofMemory({ stateDir, clock }: { stateDir: string; clock: Clock }) {
  const file = createStateFile(path.join(stateDir, 'accepted.json'), {
    read: readRemembered,
    write: (remembered) => ({ v: 1, ...remembered }),
  });
  // Held in memory only, so after a restart justMade finds nothing, while the made hashes in the
  // file still count.
  const lastMade = new Map<string, { name: string; hash: string; at: number }>();

  const isKept = (id: string, secret: Secret) => file.get().kept[id]?.hash === hashOf(id, secret);
  const isLastMade = (id: string, secret: Secret) => lastMade.get(id)?.hash === hashOf(id, secret);
  const isAmong = (list: 'made' | 'spent', id: string, secret: Secret) =>
    file.get()[list][id]?.includes(hashOf(id, secret)) ?? false;

  return {
    /** The files to read first. */
    files: (id: string) => [file.get().kept[id], lastMade.get(id)].flatMap((known) => (known ? [known.name] : [])),
    order(id: string, secrets: readonly Secret[]): Secret[] {
      // The accepted secret scores 2 and the last one made 1, so the accepted one leads. The sort
      // is stable: secrets that score 0 keep the order they came in.
      const rank = (secret: Secret) => 2 * Number(isKept(id, secret)) + Number(isLastMade(id, secret));
      return secrets.toSorted((a, b) => rank(b) - rank(a));
    },
    knows: (id: string, secrets: readonly Secret[]) => secrets.some((secret) => isKept(id, secret)),
    madeHere: (id: string, secrets: readonly Secret[]) => secrets.find((secret) => isAmong('made', id, secret)),
    // Made here but never accepted, as after a rotation whose request failed. replaceNow takes
    // such a secret before it makes another.
    unspent: (id: string, secrets: readonly Secret[]) =>
      secrets.find((secret) => isAmong('made', id, secret) && !isAmong('spent', id, secret)),
    justMade(id: string, secrets: readonly Secret[]): Secret | undefined {
      // With nothing made, the age is infinite and so never recent.
      const isRecent = clock.elapsed() - (lastMade.get(id)?.at ?? Number.NEGATIVE_INFINITY) < MADE_MS;
      return secrets.find((secret) => isRecent && isLastMade(id, secret));
    },

    async noteMade(id: string, secret: Secret): Promise<void> {
      const hash = hashOf(id, secret);
      // Set before the file is written, so that a second try during the write already finds this
      // secret.
      lastMade.set(id, { name: secret.name, hash, at: clock.elapsed() });
      await file.set({ ...file.get(), made: withHash(file.get().made, id, hash) });
    },
    async noteAccepted(id: string, secret: Secret): Promise<void> {
      const [{ kept, made, spent }, hash] = [file.get(), hashOf(id, secret)];
      // Once accepted, the secret is no longer offered by justMade, so the next reset makes a new
      // one instead of sending the same again.
      lastMade.delete(id);
      // Saves a write when nothing would change. The name is compared too, because the same secret
      // may now lie in a file of another name.
      if (isKept(id, secret) && kept[id]?.name === secret.name && isAmong('spent', id, secret)) return;
      await file.set({
        kept: withLatest(kept, id, { name: secret.name, hash }),
        made,
        spent: withHash(spent, id, hash),
      });
    },
  };
}
