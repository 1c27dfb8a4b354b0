// This computer's memory of where it has seen which library, and which ids it minted there.

import path from 'node:path';
import { fieldsOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { realPathOrNull } from '../../kit/path-confine.ts';
import { entriesOrNone } from '../cloud/cloud-entries.ts';
import { readJsonFile } from '../cloud/sync-state.ts';
import { rootStateFile, writeRootState } from '../root-state.ts';
import { sameFolder } from '../same-folder.ts';
import { isValidLibraryId, sameLibraryId } from './identity-file.ts';

export const IDENTITY_STATE_DIRNAME = 'library-identity';
const MINTED_IDS_KEPT = 8;

export interface KnownRoot {
  root: string;
  id: string;
  mintedIds: string[];
  lastMintAt: string | null;
  firstSeenAt: string;
  lastSeenAt: string;
  unlinkedAt?: string;
  /** The library that was here has gone, and nobody has used the folder since. */
  emptied?: true;
}

const recordFile = (stateDir: string, realRoot: string) => rootStateFile(stateDir, 'identity', realRoot);

async function readKnownRoot(file: string): Promise<KnownRoot | null> {
  const stored = fieldsOf<KnownRoot>(await readJsonFile(file));
  if (typeof stored.root !== 'string' || !isValidLibraryId(stored.id)) return null;
  const unlinkedAt = textOrNull(stored.unlinkedAt);
  return {
    root: stored.root,
    id: stored.id,
    mintedIds: listOf(stored.mintedIds).filter(isValidLibraryId),
    lastMintAt: textOrNull(stored.lastMintAt),
    firstSeenAt: textOr(stored.firstSeenAt),
    lastSeenAt: textOr(stored.lastSeenAt),
    ...(unlinkedAt && { unlinkedAt }),
    ...(stored.emptied === true && { emptied: true }),
  };
}

export async function listKnownRoots(stateDir: string): Promise<KnownRoot[]> {
  const entries = (await entriesOrNone(stateDir)).filter(({ name }) => /^identity-.*\.json$/.test(name));
  const records = await Promise.all(entries.map(({ name }) => readKnownRoot(path.join(stateDir, name))));
  return records.filter((record) => record !== null);
}

/** Seeing a library at a root also links that root again. */
export async function noteKnownRoot(
  stateDir: string,
  { root, id, minted, emptied, at }: { root: string; id: string; minted: boolean; emptied: boolean; at: string },
): Promise<KnownRoot> {
  const file = recordFile(stateDir, root);
  const previous = await readKnownRoot(file);
  const record: KnownRoot = {
    root,
    id,
    mintedIds: [...new Set([...(previous?.mintedIds ?? []), ...(minted ? [id] : [])])].slice(-MINTED_IDS_KEPT),
    lastMintAt: minted ? at : (previous?.lastMintAt ?? null),
    firstSeenAt: previous?.firstSeenAt || at,
    lastSeenAt: at,
    ...(emptied && { emptied }),
  };
  await writeRootState(file, record);
  return record;
}

/** Makes this computer forget a library; gives the number of roots marked. */
export async function unlinkKnownRoots(stateDir: string, id: string, { except = '' } = {}): Promise<number> {
  const unlinkedAt = new Date().toISOString();
  let marked = 0;
  for (const known of await listKnownRoots(stateDir)) {
    if (!sameLibraryId(known.id, id) || known.unlinkedAt || (await sameFolder(except, known.root))) continue;
    if (await writeRootState(recordFile(stateDir, known.root), { ...known, unlinkedAt })) marked++;
  }
  return marked;
}

/** Whether this computer minted the id at this root, and it is still the root's id. */
export async function mintedHere(stateDir: string, root: string, id: string): Promise<boolean> {
  const realRoot = realPathOrNull(root);
  const known = realRoot === null ? null : await readKnownRoot(recordFile(stateDir, realRoot));
  return known !== null && sameLibraryId(known.id, id) && known.mintedIds.some((minted) => sameLibraryId(minted, id));
}
