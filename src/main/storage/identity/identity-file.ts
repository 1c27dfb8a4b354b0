// The file that makes a folder one particular library, wherever it is moved or synced to.
// It is minted exactly once: never over a file that is empty, broken or still in the cloud.

import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOrNull } from '../../../shared/plain.ts';
import { libraryIdOf } from '../../../shared/service-ids.ts';
import { pathExists } from '../../kit/files.ts';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { confinedRealFile, safeMkdirpUnderAsync } from '../../kit/path-confine.ts';
import { gate, note, noted } from '../../kit/plan-trace.ts';
import { type WriteOptions, writeFileSafely } from '../../kit/write-file.ts';
import { entriesOrNone } from '../cloud/cloud-entries.ts';
import { hasIcloudPlaceholderAsync, isFlatFileMaterialized, readJsonFile } from '../cloud/sync-state.ts';
import { byName } from '../library-names.ts';

export const IDENTITY_BASENAME = 'library.json';

const IDENTITY_COPY_RE = /^library[ ._(-].*\.json$/i;

export type IdentityRead =
  | { state: 'ready'; id: string; createdAt: string | null; reason: 'ok' }
  | { state: 'absent' | 'deferred' | 'invalid' | 'refused'; id: null; reason: string };

export const identityPath = (root: string): string => path.resolve(root, INTERNAL_PARENT, IDENTITY_BASENAME);

export const isValidLibraryId = (value: unknown): value is string => libraryIdOf(value) !== null;

export const sameLibraryId = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** The file is there, but its bytes are not; reading it through may bring them down. */
export const hasNotArrived = ({ state, reason }: { state: string; reason: string }): boolean =>
  state === 'deferred' && ['not-materialized', 'unreadable', 'missing'].includes(reason);

/** Never fails: every trouble of the file system becomes a state and a reason. */
export async function readIdentity(root: string, file = identityPath(root)): Promise<IdentityRead> {
  if (await hasIcloudPlaceholderAsync(file)) return { state: 'deferred', id: null, reason: 'icloud-placeholder' };
  if (!(await pathExists(file))) return { state: 'absent', id: null, reason: 'no-file' };
  const found = confinedRealFile(file, root);
  if (!found.ok) return { state: found.reason === 'missing' ? 'deferred' : 'refused', id: null, reason: found.reason };
  if (!(await isFlatFileMaterialized(found.safePath)))
    return { state: 'deferred', id: null, reason: 'not-materialized' };

  const stored = await readJsonFile(found.safePath);
  if (stored === undefined) return { state: 'deferred', id: null, reason: 'unreadable' };
  const { id, createdAt } = fieldsOf(stored);
  if (!isValidLibraryId(id)) return { state: 'invalid', id: null, reason: 'no-valid-id' };
  return { state: 'ready', id, createdAt: textOrNull(createdAt), reason: 'ok' };
}

/** The files that a sync client leaves when two computers wrote the identity at once, by name. */
export async function identityCopies(root: string): Promise<string[]> {
  const folder = path.resolve(root, INTERNAL_PARENT);
  const copies = (await entriesOrNone(folder)).filter((entry) => entry.isFile() && IDENTITY_COPY_RE.test(entry.name));
  return copies.sort(byName).map(({ name }) => path.join(folder, name));
}

/** Offers a fresh id. True when an identity file now exists, ours or a faster writer's; the caller reads which. */
export async function mintIdentity(
  realRoot: string,
  now: Date,
  log: LogLine,
  writing: WriteOptions = {},
): Promise<boolean> {
  if (!(await noted('mkdir-parent', () => safeMkdirpUnderAsync(realRoot, [INTERNAL_PARENT])).catch(() => null))) {
    log(`mint deferred — cannot create ${INTERNAL_PARENT}: refused`);
    return false;
  }
  const identity = JSON.stringify({ id: randomUUID(), createdAt: now.toISOString() });
  try {
    await writeFileSafely(identityPath(realRoot), identity, {
      ...writing,
      what: 'writing library.json',
      createOnly: true,
      beforeRename(temporary) {
        gate('link');
        return writing.beforeRename?.(temporary);
      },
    });
    note('link', 'ok');
    return true;
  } catch (error) {
    const beaten = errorCode(error) === 'EEXIST';
    note('link', beaten ? 'exists' : 'error');
    if (beaten) log('mint lost the race — adopting the id already on disk');
    else log(`mint failed, nothing written: ${errorCode(error) ?? errorMessage(error)}`);
    return beaten;
  }
}
