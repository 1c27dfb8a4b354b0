// Establishes who the library at a root is: reads its identity, mints one where there is none, and remembers it.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { IdentityState } from '../../../shared/library-identity.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { note, traced } from '../../kit/plan-trace.ts';
import type { WriteOptions } from '../../kit/write-file.ts';
import { realFolder } from '../library-bounds.ts';
import { folderState } from '../location/folder-state.ts';
import { type IdentityRead, identityCopies, mintIdentity, readIdentity, sameLibraryId } from './identity-file.ts';
import { type KnownRoot, listKnownRoots, noteKnownRoot } from './known-roots.ts';

/** After a mint, another computer's id may still arrive through the sync client and win. */
export const MINT_SETTLE_MS = 15 * 60_000;

export interface IdentityResult {
  id: string | null;
  state: IdentityState;
  reason: string;
  minted: boolean;
  seenAtOtherPaths: string[];
  lastMintAt: string | null;
  /** The library that this computer saw here has gone, and nobody has used the folder since. */
  emptied: boolean;
}

export interface EnsureOptions {
  root: string;
  stateDir: string;
  log: LogLine;
  trash(file: string): Promise<void>;
  now?: () => number;
  writing?: WriteOptions;
  /** Nobody has asked for a new library, so one that has to be made takes the place of one that is gone. */
  unasked?: boolean;
}

export function withoutIdentity(state: IdentityState, reason: string): IdentityResult {
  return { id: null, state, reason, minted: false, seenAtOtherPaths: [], lastMintAt: null, emptied: false };
}

async function isEmptied(root: string, known: KnownRoot[], fresh: boolean): Promise<boolean> {
  const before = known.find((record) => record.root === root);
  if (!before || !(fresh || before.emptied)) return false;
  const wasMoved = known.some((other) => other !== before && sameLibraryId(other.id, before.id));
  return !wasMoved && (await folderState(root)) === 'empty';
}

/** Only the computer that minted a losing id may remove it; to everybody else it is a sign of a conflict. */
async function settleOwnLosingMints({ root, id, mintedIds }: KnownRoot, { trash, log }: EnsureOptions): Promise<void> {
  for (const file of await identityCopies(root)) {
    const { id: held } = await readIdentity(root, file);
    if (!held || sameLibraryId(held, id) || !mintedIds.some((minted) => sameLibraryId(minted, held))) continue;
    const name = path.basename(file);
    try {
      await retryBusy(() => trash(file), { what: 'tidying an identity file', target: file });
      log(`settled on library.json's id; this computer's own earlier id (${name}) went to the Recycle Bin`);
    } catch (error) {
      log(`could not tidy this computer's earlier identity file ${name}: ${errorMessage(error)}`);
    }
  }
}

async function readOrMint(root: string, { log, now = Date.now, writing }: EnsureOptions) {
  const found = await readIdentity(root);
  note('read', found.state);
  if (found.state !== 'absent') return { read: found, minted: false };
  const minted = await mintIdentity(root, new Date(now()), log, writing);
  const read = await readIdentity(root);
  note('read', read.state);
  return { read, minted };
}

function endOfMint({ read, minted }: { read: IdentityRead; minted: boolean }) {
  if (read.state !== 'ready') return { end: 'not-established', state: read.state };
  return { end: minted ? 'created' : 'existing', id: read.id, createdAt: read.createdAt };
}

export async function ensureLibraryIdentity(options: EnsureOptions): Promise<IdentityResult> {
  const { stateDir, log, now = Date.now } = options;
  const root = await realFolder(options.root);
  const { read, minted } = await traced(
    'createLibraryReplay',
    () => ({}),
    () => readOrMint(root, options),
    endOfMint,
  );
  if (read.state !== 'ready') {
    if (minted) log(`mint wrote but re-read is ${read.state} (${read.reason}) — deferring`);
    log(`identity not established (${read.state}: ${read.reason})`);
    return withoutIdentity(read.state, read.reason);
  }
  if (minted) log(`minted library id for ${root}`);

  const { id } = read;
  const knownRoots = await listKnownRoots(stateDir);
  const others = knownRoots.filter((known) => known.id === id && known.root !== root);
  if (others.length > 0) log(`library id already recorded at ${others.length} other path(s) — recorded, not acted on`);
  const emptied = await isEmptied(root, knownRoots, minted && options.unasked === true);
  const known = await noteKnownRoot(stateDir, { root, id, minted, emptied, at: new Date(now()).toISOString() });
  await settleOwnLosingMints(known, options);
  return {
    id,
    state: 'ready',
    reason: minted ? 'minted' : read.reason,
    minted,
    seenAtOtherPaths: others.map((other) => other.root),
    lastMintAt: known.lastMintAt,
    emptied,
  };
}
