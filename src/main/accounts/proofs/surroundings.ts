// What the steps of the proof session share, and the few things that all of them do with a folder.

import { MAX_PROOFS } from '../../../shared/account-rules.ts';
import type { LibraryEntry } from '../../../shared/capabilities.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { AsWrite } from '../../gate/running-writes.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { SessionKey } from '../session-key.ts';
import { inGroupsOf, type ProofClient } from './proof-client.ts';
import type { ProofLocations } from './proof-locations.ts';
import type { ProofMarks } from './proof-marks.ts';
import type { ProofMemory } from './proof-memory.ts';
import { mintSecret, proofsFor, readSecretsHydrated, type Secret, type SecretsReading } from './secrets.ts';

export interface ProofSurroundings {
  client: ProofClient;
  locations: ProofLocations;
  memory: ProofMemory;
  marks: ProofMarks;
  sessionKey: SessionKey;
  libraries(): readonly LibraryEntry[];
  /** Whether the list was fetched. */
  refreshLibraries(): Promise<boolean>;
  activeRoot(): string;
  /** Null until the open library's identity is ready. */
  activeId(): string | null;
  mayMint(root: string): Promise<boolean>;
  asWrite: AsWrite;
  log: LogLine;
  clock: Clock;
}

/** The libraries whose proof is this user's to look after. */
export const managedLibraries = ({ libraries }: ProofSurroundings): LibraryEntry[] =>
  libraries().filter(({ linked, proof, org }) => !linked && proof && (org.role === 'owner' || org.role === 'admin'));

/** In place of a lock: answers a test of whether the same user is still signed in. */
export function watchSignIn({ sessionKey }: ProofSurroundings): () => boolean {
  const key = sessionKey();
  return () => sessionKey() === key;
}

/** As `watchSignIn`, and this library is still open in this folder. */
export function watchOpen(around: ProofSurroundings, root: string, id: string): () => boolean {
  const isSameUser = watchSignIn(around);
  return () => isSameUser() && around.activeRoot() === root && around.activeId() === id;
}

/** The secret that the service accepted last comes first. */
export async function readFolder({ memory }: ProofSurroundings, root: string, id: string): Promise<SecretsReading> {
  const reading = await readSecretsHydrated(root, memory.files(id));
  return { ...reading, secrets: memory.order(id, reading.secrets) };
}

export async function makeSecret(
  { memory, asWrite, clock, log }: ProofSurroundings,
  root: string,
  id: string,
): Promise<Secret | null> {
  // While the library is changing there is none; the next run makes it.
  const secret = await asWrite('a folder proof', () => mintSecret(root, clock.now(), log)).catch(() => null);
  if (secret) await memory.noteMade(id, secret);
  return secret;
}

export type Checked = { word: 'match'; group: Secret[] } | { word: 'mismatch' | 'unset' | 'unknown' };

/** A request takes only a few proofs, and the right one may be an old one behind many that were never accepted. */
export async function checkSecrets(
  around: ProofSurroundings,
  id: string,
  secrets: readonly Secret[],
): Promise<Checked> {
  const isSameUser = watchSignIn(around);
  for (const group of inGroupsOf(MAX_PROOFS, secrets)) {
    const word = await around.client.checkProof(id, proofsFor(id, group));
    if (!isSameUser()) return { word: 'unknown' };
    if (word !== 'mismatch') return word === 'match' ? { word, group } : { word };
  }
  return { word: 'mismatch' };
}

/** Finds out which of a group that matches is the one, so that it is sent first from now on. */
export async function learnAccepted(around: ProofSurroundings, id: string, group: readonly Secret[]): Promise<void> {
  if (around.memory.knows(id, group)) return;
  for (const secret of group) {
    const { word } = group.length === 1 ? { word: 'match' } : await checkSecrets(around, id, [secret]);
    if (word === 'match') return around.memory.noteAccepted(id, secret);
    if (word !== 'mismatch') return;
  }
}
