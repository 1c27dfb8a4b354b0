// Which folder on this computer may speak for a library that has no proof yet. Trusted is a folder in which this
// computer made the library, one that it knew before proofs existed, or one to which it moved a trusted one.

import fs from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { errorCode } from '../../../shared/errors.ts';
import { fieldsOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { libraryIdOf } from '../../../shared/service-ids.ts';
import { pathExists } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { isNetworkPath } from '../../kit/network-guard.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { readIdentity, sameLibraryId } from '../../storage/identity/identity-file.ts';
import { listKnownRoots, mintedHere } from '../../storage/identity/known-roots.ts';
import { findDuplicateLibraries } from '../../storage/identity/location-flags.ts';
import { movedTo } from '../../storage/identity/moved-mark.ts';
import { sameFolder } from '../../storage/same-folder.ts';
import { type ByLibrary, readByLibrary } from './by-library.ts';

export type FolderClaim =
  | { status: 'none' | 'waiting' }
  | { status: 'one'; root: string }
  /** Several folders hold the library; these of them may be chosen. */
  | { status: 'ask'; folders: string[] };

interface Locations {
  takenAt: string | null;
  roots: { root: string; id: string }[];
  chosen: ByLibrary<string>;
}

function trustedIn(records: unknown): Locations['roots'] {
  return listOf(records).flatMap((record) => {
    const [root, id] = [textOr(fieldsOf(record).root), libraryIdOf(fieldsOf(record).id)];
    return id && path.isAbsolute(root) ? [{ root, id }] : [];
  });
}

function readLocations(stored: unknown): Locations {
  const { takenAt, roots, chosen } = fieldsOf<Locations>(stored);
  return { takenAt: textOrNull(takenAt), roots: trustedIn(roots), chosen: readByLibrary(chosen, textOrNull) };
}

async function filtered<Item>(items: readonly Item[], test: (item: Item) => Promise<boolean>): Promise<Item[]> {
  const passed = await Promise.all(items.map(test));
  return items.filter((_, at) => passed[at]);
}

const sameAs = (folder: string, folders: readonly string[]) => filtered(folders, (other) => sameFolder(folder, other));

export type ProofLocations = ReturnType<typeof createProofLocations>;

export function createProofLocations(deps: { stateDir: string; identityDir: string; log: LogLine; clock: Clock }) {
  const { stateDir, identityDir, log, clock } = deps;
  const locationsFile = path.join(stateDir, 'locations.json');
  const file = createStateFile(locationsFile, { read: readLocations, write: (held) => ({ v: 1, ...held }) });
  let takingOver: Promise<void> | undefined;

  /** Once in the life of a user-data folder; a second time it would trust whatever was opened since. */
  async function takeOverKnownRoots(): Promise<void> {
    const [known, isRecorded] = await Promise.all([listKnownRoots(identityDir), pathExists(locationsFile)]);
    if (isRecorded) return;
    try {
      await fs.mkdir(stateDir, { recursive: true });
      await writeFileSafely(path.join(stateDir, 'locations.taken'), '1', { createOnly: true });
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') log(`recorded locations could not be marked (${errorCode(error) ?? 'error'})`);
      return;
    }
    const roots = trustedIn(known.filter(({ unlinkedAt }) => !unlinkedAt));
    const isKept = await file.set({ takenAt: new Date(clock.now()).toISOString(), roots, chosen: {} });
    if (!isKept) log('recorded locations could not be kept');
  }

  async function locations(): Promise<Locations> {
    takingOver ??= takeOverKnownRoots();
    await takingOver;
    return file.get();
  }

  const recordedFor = async (id: string) => (await locations()).roots.flatMap((at) => (at.id === id ? [at.root] : []));

  const isTrusted = async (id: string, root: string) =>
    (await sameAs(root, await recordedFor(id))).length > 0 || mintedHere(identityDir, root, id);

  /** The folders on this computer that hold the library; null while one of the candidates can't tell yet. */
  async function foldersHolding(id: string, activeRoot: string): Promise<string[] | null> {
    const known = (await listKnownRoots(identityDir)).filter((record) => sameLibraryId(record.id, id));
    const found: string[] = [];
    const add = async (folder: string) => (await sameAs(folder, found)).length > 0 || found.push(folder);

    for (const root of new Set([activeRoot, ...(await recordedFor(id)), ...known.map((record) => record.root)])) {
      // Merely looking at a share would send it the user's credentials.
      if (isNetworkPath(root) && root !== activeRoot) {
        if (known.some((record) => record.root === root && !record.unlinkedAt)) await add(root);
        continue;
      }
      const identity = await readIdentity(root);
      if (identity.state === 'deferred') return null;
      // What a library has left behind is no folder to choose from.
      if (!identity.id || !sameLibraryId(identity.id, id) || (await movedTo(root))) continue;
      await add(root);
      for (const { kind, label } of await findDuplicateLibraries({ root, id })) {
        if (kind === 'library-copy') await add(path.join(path.dirname(root), label));
      }
    }
    return found;
  }

  async function claim(id: string, activeRoot: string): Promise<FolderClaim> {
    const found = await foldersHolding(id, activeRoot);
    if (!found) return { status: 'waiting' };
    const usable = await filtered(
      found,
      async (root) => (root === activeRoot || !isNetworkPath(root)) && isTrusted(id, root),
    );
    const [root] = found.length > 1 ? await sameAs((await locations()).chosen[id] ?? '', usable) : usable;
    if (root) return { status: 'one', root };
    return found.length > 1 ? { status: 'ask', folders: usable } : { status: 'none' };
  }

  return {
    claim,
    /** How many folders are recorded as trusted. */
    snapshot: async () => (await locations()).roots.length,
    async choose(id: string, root: string): Promise<boolean> {
      if (!(await isTrusted(id, root))) return false;
      await file.set({ ...file.get(), chosen: { ...file.get().chosen, [id]: path.resolve(root) } });
      return true;
    },
    /** The library has been moved: its new folder is trusted as the old one was. */
    async carry(from: string, to: string): Promise<void> {
      const id = libraryIdOf((await readIdentity(to)).id);
      if (!id || !(await isTrusted(id, from)) || (await recordedFor(id)).includes(to)) return;
      await file.set({ ...file.get(), roots: [...file.get().roots, { root: to, id }] });
    },
  };
}
